/**
 * Where a repository keeps the file of a coordinate such as "org.lwjgl:lwjgl:3.3.3:natives-linux"
 * or "group:artifact:version@zip". The coordinate may come from a stranger's document: join the
 * path with `safeJoinInside`.
 */
export function mavenPath(coordinate: string): string {
  const { fields, extension = 'jar' } = split(coordinate);
  const [group, artifact, version, ...classifier] = fields;
  if (group === undefined || artifact === undefined || version === undefined) {
    throw new Error(`Invalid Maven coord: ${coordinate}`);
  }
  const file = [artifact, version, ...classifier].join('-');
  return `${group.replaceAll('.', '/')}/${artifact}/${version}/${file}.${extension}`;
}

/** Like `mavenPath`, but a classifier such as "natives-linux" can be added to the coordinate. */
export function mavenToPath(coordinate: string, classifier?: string): string {
  if (!classifier) return mavenPath(coordinate);
  const { fields, extension } = split(coordinate);
  const name = [...fields, classifier].join(':');
  return mavenPath(extension === undefined ? name : `${name}@${extension}`);
}

/** What two versions of one library have in common: "group:artifact". */
export function mavenGroupArtifact(coordinate: string): string {
  return split(coordinate).fields.slice(0, 2).join(':');
}

export function mavenVersion(coordinate: string): string {
  return split(coordinate).fields[2] ?? '';
}

/** The coordinate with another version. A coordinate that has none stays as it is. */
export function withMavenVersion(coordinate: string, version: string): string {
  const { fields, extension } = split(coordinate);
  if (fields.length < 3) return coordinate;
  const name = fields.with(2, version).join(':');
  return extension === undefined ? name : `${name}@${extension}`;
}

export function mavenClassifier(coordinate: string): string | undefined {
  return split(coordinate).fields[3];
}

export function joinRepositoryUrl(base: string, path: string): string {
  return base.endsWith('/') ? base + path : `${base}/${path}`;
}

function split(coordinate: string): { fields: string[]; extension: string | undefined } {
  const [name = '', extension] = coordinate.split('@');
  return { fields: name.split(':'), extension };
}

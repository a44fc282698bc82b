/*
 * Checks how coordinates become repository paths, how they are split and given another version,
 * and how a path is joined to a repository's address.
 */
import { expect, it } from 'vitest';
import {
  joinRepositoryUrl,
  mavenGroupArtifact,
  mavenPath,
  mavenToPath,
  withMavenVersion,
} from './maven.ts';

// The extension is set aside while a classifier is added: 'a.b:c:1@zip' with 'data' becomes
// 'a.b:c:1:data@zip'.
it.each([
  ['org.ow2.asm:asm:9.7', undefined, 'org/ow2/asm/asm/9.7/asm-9.7.jar'],
  [
    'org.lwjgl:lwjgl:3.3.3:natives-osx',
    undefined,
    'org/lwjgl/lwjgl/3.3.3/lwjgl-3.3.3-natives-osx.jar',
  ],
  ['a.b:c:1:d:e', undefined, 'a/b/c/1/c-1-d-e.jar'],
  ['a.b:c:1@zip', undefined, 'a/b/c/1/c-1.zip'],
  ['a.b:c:1@zip', 'data', 'a/b/c/1/c-1-data.zip'],
  ['a.b:c:1', 'natives-linux', 'a/b/c/1/c-1-natives-linux.jar'],
])('%s with the classifier %s lies at %s', (coordinate, classifier, path) => {
  expect(mavenToPath(coordinate, classifier)).toBe(path);
});

// The split at '@' comes first, so '1.0:x' counts as the extension and just two fields remain.
it('refuses a coordinate without a version', () => {
  expect(() => mavenPath('group:artifact@1.0:x')).toThrow(
    'Invalid Maven coord: group:artifact@1.0:x',
  );
});

// With fewer than three fields there is no version to replace.
it.each([
  ['a.b:c:1:natives@zip', 'a.b:c', 'a.b:c:2:natives@zip'],
  ['a.b:c', 'a.b:c', 'a.b:c'],
  ['alone@zip', 'alone', 'alone@zip'],
])('takes %s apart', (coordinate, key, changed) => {
  expect(mavenGroupArtifact(coordinate)).toBe(key);
  expect(withMavenVersion(coordinate, '2')).toBe(changed);
});

it('joins a repository and a path with one slash', () => {
  expect(joinRepositoryUrl('https://maven.example/', 'a/b.jar')).toBe(
    'https://maven.example/a/b.jar',
  );
  expect(joinRepositoryUrl('https://maven.example/x', 'a.jar')).toBe(
    'https://maven.example/x/a.jar',
  );
});

import { isReservedWindowsName, isSafeName } from '../../base/files/names.ts';

const LONGEST_SLUG = 50;

/** Whether a text can be the id of an instance, and so the name of its folder. */
export function isInstanceId(value: unknown): value is string {
  return typeof value === 'string' && isSafeName(value) && !isReservedWindowsName(value);
}

/** "Mój Świat!" becomes "moj-swiat". May be empty. */
export function slugifyInstanceName(name: string): string {
  const slug = name
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, LONGEST_SLUG)
    .replace(/-$/, '');
  return isReservedWindowsName(slug) ? `${slug}-instance` : slug;
}

export function uniqueInstanceId(taken: ReadonlySet<string>, name: string): string {
  const base = slugifyInstanceName(name) || 'instance';
  let id = base;
  for (let n = 2; taken.has(id); n++) id = `${base}-${n}`;
  return id;
}

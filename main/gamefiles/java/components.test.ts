/*
 * Pins down how Java's version names are read and ordered, in both the old and the new style, and
 * which names may serve as a runtime's folder.
 */
import { expect, test } from 'vitest';
import { compareJavaVersions, isComponentName, javaMajorFromVersionName } from './components.ts';

test.each([
  ['1.8.0_51', 8],
  ['8u202', 8],
  ['17.0.8', 17],
  ['21', 21],
  ['snapshot', null],
])('the major version of %s is %s', (name, major) => {
  expect(javaMajorFromVersionName(name)).toBe(major);
});

// Parts compare as numbers: as text, `17.0.10` would come before `17.0.9`. A fourth number
// outweighs the build after the plus sign, and `1.8.0_312` equals `8u312`.
test.each([
  ['17.0.9+9', '17.0.10+7', -1],
  ['17.0.10+7', '17.0.10', 1],
  ['8.0.392+8', '8.0.392+8', 0],
  ['1.8.0_51', '1.8.0_5', 1],
  ['25.0.1+8', '25+36', 1],
  ['17.0.8.1+1', '17.0.8+7', 1],
  ['21.0.2+13-LTS', '21.0.2+9', 1],
  ['8u312', '8u51', 1],
  ['8u312', '8.0.321+7', -1],
  ['1.8.0_312', '8u312', 0],
])('%s against %s gives %i', (a, b, order) => {
  expect(compareJavaVersions(a, b)).toBe(order);
});

// Both kinds of slash are refused, as is a leading dot.
test.each([
  ['java-runtime-gamma', true],
  ['jre_8.1', true],
  ['', false],
  ['.', false],
  ['..', false],
  ['.staging', false],
  ['a/b', false],
  ['a\\b', false],
  [undefined, false],
])('%j as the name of a runtime: %s', (name, accepted) => {
  expect(isComponentName(name)).toBe(accepted);
});

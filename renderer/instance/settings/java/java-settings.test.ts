import { describe, expect, test } from 'vitest';
import { formatJvmArgs, tokenizeJvmArgs } from '../../../../bridge/jvm-args.ts';
import { javaMajorVersion, javaRuntimeDisplayName } from './java-names.ts';
import { formatMemoryAmount, memoryTicks } from './memory.ts';

test.each([
  ['8u51', 8],
  ['8.0.402', 8],
  ['17.0.8', 17],
  ['21', 21],
  ['1.8.0_51', 1],
  ['abc', 0],
  ['', 0],
])('the version %s is of Java %i', (version, major) => {
  expect(javaMajorVersion(version)).toBe(major);
});

test.each([
  ['java-runtime-gamma', 'Gamma'],
  ['jre-legacy', 'Legacy'],
  ['java-runtime-', 'java-runtime-'],
  ['minecraft-java-exe', 'minecraft-java-exe'],
])('the runtime %s is called %s', (component, name) => {
  expect(javaRuntimeDisplayName(component)).toBe(name);
});

describe('arguments typed as one text', () => {
  test.each([
    ['-Dname="two words"\n-Xss4M', ['-Dname=two words', '-Xss4M']],
    [`-Da='say "hi"'   -Db=C:\\Games`, ['-Da=say "hi"', '-Db=C:\\Games']],
    ['"" \n -Xmx2G "-Dopen=to the end', ['-Xmx2G', '-Dopen=to the end']],
  ])('%j', (text, args) => {
    expect(tokenizeJvmArgs(text)).toEqual(args);
  });

  test('stay the same when they are written and read again', () => {
    const args = ['-XX:+UseG1GC', '-Dname=two words'];
    expect(formatJvmArgs(args)).toBe('-XX:+UseG1GC\n"-Dname=two words"');
    expect(tokenizeJvmArgs(formatJvmArgs(args))).toEqual(args);
  });
});

test.each([
  [7680, ['512 MB', '2 GB', '4 GB', '6 GB', '7.5 GB']],
  [16_384, ['512 MB', '4 GB', '8 GB', '12 GB', '16 GB']],
  [512, ['512 MB']],
])('the scale up to %i MB', (maximum, labels) => {
  expect(memoryTicks(512, maximum).map(formatMemoryAmount)).toEqual(labels);
});

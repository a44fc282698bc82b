/*
 * Checks the parts of the Java settings that need no dialog: reading names and versions, splitting
 * arguments, pasting into a list of them, and labelling the memory slider. The list is tested
 * through its callback, which records the arguments after each change.
 */
import { describe, expect, test } from 'vitest';
import { formatJvmArgs, tokenizeJvmArgs } from '../../../../bridge/jvm-args.ts';
import { javaMajorVersion, javaRuntimeDisplayName } from './java-names.ts';
import { JvmArgList } from './jvm-arg-list.svelte.ts';
import { formatMemoryAmount, memoryTicks } from './memory.ts';

// A leading "8u" or "8." gives 8. Otherwise the first digits count, so "1.8.0_51" gives 1 and not
// 8.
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

// "java-runtime-" has nothing after its prefix, so it is returned unchanged, like a name without a
// known prefix.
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
  ])('are split: %j', (text, args) => {
    expect(tokenizeJvmArgs(text)).toEqual(args);
  });

  // Only the argument with a blank is quoted, and reading removes the quotation marks again.
  test('stay the same when they are written and read again', () => {
    const args = ['-XX:+UseG1GC', '-Dname=two words'];
    expect(formatJvmArgs(args)).toBe('-XX:+UseG1GC\n"-Dname=two words"');
    expect(tokenizeJvmArgs(formatJvmArgs(args))).toEqual(args);
  });
});

describe('a text pasted into a row', () => {
  const paste = (text: string) => {
    const changes: string[][] = [];
    const list = new JvmArgList((args) => changes.push(args));
    // Showing arguments doesn't call the callback, so `changes` starts with the paste into the
    // middle row.
    list.show(['-Dfirst', '-Dold', '-Dlast']);
    const last = list.pasteRow(list.rows[1]!.id, text);
    return { list, last, changes };
  };

  test.each([
    ['-Xmx4G -XX:+UseG1GC  -Da=b ', ['-Xmx4G', '-XX:+UseG1GC', '-Da=b']],
    ['-Da=b --add-opens x=y', ['-Da=b', '--add-opens', 'x=y']],
    [
      '--add-opens java.base/java.util=ALL-UNNAMED',
      ['--add-opens', 'java.base/java.util=ALL-UNNAMED'],
    ],
    ['-Dname="two words"', ['-Dname=two words']],
    ['-Dfolder=C:/My pack - Copy', ['-Dfolder=C:/My pack - Copy']],
    ["-javaagent:O'Brien's mods/a.jar", ["-javaagent:O'Brien's mods/a.jar"]],
  ])('is split only if it has several arguments: %s', (text, args) => {
    const { list, last, changes } = paste(text);
    expect(changes).toEqual([['-Dfirst', ...args, '-Dlast']]);
    // "-Dlast" is the final row, so the last pasted one comes just before it.
    expect(list.rows.at(-2)!.id).toBe(last);
  });

  test('can be taken back until something else changes', () => {
    const { list, changes } = paste('-Da -Db');
    expect(list.undoPaste()).toBe(list.rows[1]!.id);
    expect(changes.at(-1)).toEqual(['-Dfirst', '-Dold', '-Dlast']);

    // The edit replaces the array of rows. The paste is then no longer the last change, and
    // undoing does nothing.
    list.setRow(list.pasteRow(list.rows[1]!.id, '-Da -Db'), '-Dc');
    expect(list.undoPaste()).toBeUndefined();
  });
});

test.each([
  [7680, ['512 MB', '2 GB', '4 GB', '6 GB', '7.5 GB']],
  [16_384, ['512 MB', '4 GB', '8 GB', '12 GB', '16 GB']],
  [512, ['512 MB']],
])('the labels of the memory slider up to %i MB', (maximum, labels) => {
  // 7680 MB is 7.5 GB, so the last label is the maximum itself and not a round step. When minimum
  // and maximum are both 512, one label remains.
  expect(memoryTicks(512, maximum).map(formatMemoryAmount)).toEqual(labels);
});

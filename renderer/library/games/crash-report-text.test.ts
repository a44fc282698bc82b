/*
 * Checks that the line naming the faulty mod is found in a report of an old Forge, which has
 * warnings above it and a cause below.
 */
import { expect, test } from 'vitest';
import { parseCrashReport } from './crash-report-text.ts';

test('a report of Forge for 1.12.2 names the mod', () => {
  const text = [
    '---- Minecraft Crash Report ----',
    '',
    'WARNING: coremods are present:',
    '  LanternPlugin (lanterns-1.4.jar)',
    'Contact their authors BEFORE contacting forge',
    '',
    '// Why did you do that?',
    '',
    'Time: 1/3/26 8:14 PM',
    'Description: There was a severe problem during mod loading that has caused the game to fail',
    '',
    'net.minecraftforge.fml.common.LoaderExceptionModCrash: Caught exception from Lanterns (lanterns)',
    'Caused by: java.lang.NullPointerException',
    '\tat com.example.lanterns.LanternMod.init(LanternMod.java:31)',
  ].join('\n');
  // The lines above hold no exception name at their start, and the cause begins with `Caused by`,
  // so only this line matches.
  expect(parseCrashReport(text).error).toBe(
    'net.minecraftforge.fml.common.LoaderExceptionModCrash: Caught exception from Lanterns (lanterns)',
  );
});

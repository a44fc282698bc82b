/*
 * Answers the windows' requests about games by passing them to the game runner, the installer and
 * the crash fixes. Launching and installing can take long, and the page that asked may be replaced
 * meanwhile. Both therefore remember the main page at the start and compare it at the end: if it
 * has changed, the launch or its failure is handed over to the window instead of getting lost with
 * the old page. Another group of requests is answered according to the window that asks.
 */
import { API } from '../../../bridge/api.ts';
import type { LaunchResult } from '../../../bridge/records/game.ts';
import type { QuickplayTarget } from '../../../bridge/records/quickplay.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { serve, serveWindow } from '../../core/bridge.ts';
import { getMainPage, isMainWindowAwake } from '../../core/windows/main-window.ts';
import { canonicalRuntimeComponent } from '../../gamefiles/java/components.ts';
import { applyCrashFix } from '../crash/crash-fixes.ts';
import { getInstallationManager } from '../install/installation-manager.ts';
import { toQuickplayType } from '../quickplay/quickplay-file.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { launchForWindow, leaveToWindow, takeFailedStarts } from './auto-launch.ts';
import { enableDedicatedGpu } from './dedicated-gpu.ts';
import { getDefaultJvmArgs } from './default-jvm-args.ts';
import { getGameRunner } from './game-runner.ts';
import { describeLaunchError } from './launch-error.ts';
import { takeRemovedMods } from './malicious-mods.ts';
import { installOrRepairInstance } from './repair-instance.ts';

const log = createLogger('Game');

/** Serves the requests about games, except those about crash reports and logs. */
export function registerGameRequests(): void {
  const runner = getGameRunner();
  const instances = getInstanceManager();
  serve(API.game, {
    launch: (id) => launch(id),
    launchQuickplay(id, target) {
      // An unknown type is refused before anything starts, with a failed result like that of a
      // launch and not an exception.
      if (toQuickplayType(target.type)) return launch(id, target);
      return { success: false, error: `Invalid quickplay type: ${target.type}` };
    },
    stop: (id) => runner.stop(id),
    stopAll: () => runner.stopAll(),
    getState: (id) => runner.getState(id),
    getRunning: () => runner.getActiveInstances(),
    getLog: (id) => runner.getLogBuffer(id),
    getSession: (id) => runner.getSession(id),
    isRunning: (id) => runner.isRunning(id),
    isInstalled: (id) => runner.isInstalled(id),
    repair: (id) => installOrRepairInstance(id, 'repair'),
    getDefaultJvmArgs,
    getRecommendedJavaComponent,
    applyCrashFix: (id, fixId) =>
      applyCrashFix(id, fixId, {
        getInstance: (instanceId) => instances.getInstance(instanceId),
        enableDedicatedGpu,
      }),
    async install(id, next) {
      // Noted before the installation is awaited, so that anything the player asks for in the
      // meantime counts as later. Without next there is no wish, and the bare result is returned.
      const wish = next && runner.wishes.wait(id);
      const page = getMainPage();
      // If the installation is already under way, its result is awaited instead of starting a
      // second one.
      const installing = next?.isUnderWay
        ? getInstallationManager().getResult(id)
        : installOrRepairInstance(id, 'install');
      // Having no result counts as a failure, so nothing is launched after it.
      const result = (await installing) ?? { success: false };
      if (!wish) return result;
      // Asked after the wait, since it is the wishes made during the installation that matter.
      const isOvertaken = runner.wishes.isOvertaken(wish);
      // A launch into a world or server is dropped if the player has asked for another game since.
      const isWanted = !isOvertaken && (!next.target || runner.wishes.isLast(wish));
      // An unwanted or failed launch is forgotten. Otherwise the page that asked goes on by itself
      // with the answer, and the launch is started from here just if that page has been replaced.
      // It isn't awaited, so the answer doesn't wait for the game.
      if (!result.success || !isWanted) runner.wishes.drop(id);
      else if (getMainPage() !== page) void launchForWindow(id, next.target);
      return { ...result, ...(isOvertaken && { isOvertaken }) };
    },
  });
  serveWindow(API.game, {
    // Only the main window marks crashes as seen: other pages just send a desktop notice.
    takeUnseenCrashes: (window) =>
      isMainWindowAwake(window) ? runner.takeUnseenCrashes() : runner.getFreshCrashes(),
    // Other windows get an empty list and leave the failed starts untouched, so that the main
    // window can still take them.
    takeFailedStarts: (window) => (isMainWindowAwake(window) ? takeFailedStarts() : []),
    takeRemovedMods: (window) => (isMainWindowAwake(window) ? takeRemovedMods() : []),
  });
}

/**
 * Used for both kinds of launch. A failure becomes an answer with a readable message, so the
 * request itself doesn't fail.
 */
async function launch(id: string, target?: QuickplayTarget): Promise<LaunchResult> {
  log.info(`Launching instance: ${id}`);
  const page = getMainPage();
  try {
    await getGameRunner().launch(id, target);
    log.info(`Game launched successfully for instance: ${id}`);
    return { success: true };
  } catch (error) {
    // The message is split off to be sent as error. Whatever else the description holds is passed
    // on under its own names.
    const { message, ...failure } = describeLaunchError(error);
    log.error(`Launch of ${id} failed:`, message);
    const answer = { success: false, error: message, ...failure } as const;
    const instance = getInstanceManager().getInstance(id);
    // The page that asked is gone, so nobody there would see the answer. It is left for the window
    // instead, provided the instance still has a record.
    if (instance && getMainPage() !== page) leaveToWindow(instance, answer);
    return answer;
  }
}

async function getRecommendedJavaComponent(id: string): Promise<string | null> {
  try {
    const version = await getInstanceManager().resolveInstanceVersion(id);
    // Without a resolved version, the empty value itself is the answer. An exception leads to null
    // as well, so the window sees no recommendation in both cases.
    return version && canonicalRuntimeComponent(version.javaVersion.component);
  } catch (error) {
    log.warn(`No Java recommended for ${id}:`, errorMessage(error));
    return null;
  }
}

// Stands in for a Java runtime and for the game in it. It writes down how it was started, then
// does what the file "tiny-game.json" in its working folder says:
//   lines      texts for the standard output; `errors` the same for the error output
//   files      texts by path below the working folder, such as a crash report
//   stayMs     how long the game runs after that
//   exitCode   how it ends
//   curedBy    a file and a text: if the file contains the text, the game runs as usual instead
// It also imitates the tools that loader installers and OptiFine run; see real-tools.ts.
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

const VALUE_OPTIONS = new Set(['-cp', '-classpath', '--class-path', '-p', '--module-path']);

const args = process.argv.slice(2);

function findMainClass() {
  for (let i = 0; i < args.length; i++) {
    if (args[i] === '-jar') return i + 1;
    if (VALUE_OPTIONS.has(args[i])) i++;
    else if (!args[i].startsWith('-')) return i;
  }
  return -1;
}

function write(file, content) {
  mkdirSync(path.dirname(path.resolve(file)), { recursive: true });
  writeFileSync(file, content);
}

function usualGame() {
  const player = args[args.indexOf('--username') + 1];
  const version = args[args.indexOf('--version') + 1];
  return {
    lines: [
      `Setting user: ${player}`,
      `Loading Minecraft ${version}`,
      'Reloading ResourceManager: vanilla',
      'OpenAL initialized on device Tiny Speaker',
      'Sound engine started',
    ].map(toLogEvent),
    stayMs: 120_000,
  };
}

/** Returns a log message in the XML form that the game prints. */
function toLogEvent(message) {
  return [
    `<log4j:Event logger="tiny.Game" timestamp="${Date.now()}" level="INFO" thread="Render thread">`,
    `  <log4j:Message><![CDATA[${message}]]></log4j:Message>`,
    '</log4j:Event>\r\n',
  ].join('\r\n');
}

/** Like the game, notes which world or server it opened. The launcher then offers to reopen it. */
function noteQuickPlay() {
  const valueOf = (option) => (args.includes(option) ? args[args.indexOf(option) + 1] : undefined);
  const world = valueOf('--quickPlaySingleplayer');
  const server = valueOf('--quickPlayMultiplayer');
  const file = valueOf('--quickPlayPath');
  const id = world ?? server;
  if (!file || !id) return;
  const type = world ? 'singleplayer' : 'multiplayer';
  // The game gives this name to every server that isn't in the player's own list.
  const name = world ?? 'Minecraft Server';
  const lastPlayedTime = new Date().toISOString();
  write(file, JSON.stringify([{ type, id, name, lastPlayedTime, gamemode: 'survival' }]));
}

function holds({ file, text }) {
  return existsSync(file) && readFileSync(file, 'utf8').includes(text);
}

async function play() {
  let plan;
  try {
    plan = JSON.parse(readFileSync('tiny-game.json', 'utf8'));
  } catch {
    plan = usualGame();
  }
  if (plan.curedBy && holds(plan.curedBy)) plan = usualGame();
  const run = { args, env: process.env, cwd: process.cwd(), pid: process.pid };
  // Renamed once it is complete: tests read the file as soon as it exists.
  write('tiny-game-run.json.new', JSON.stringify(run, null, 2));
  renameSync('tiny-game-run.json.new', 'tiny-game-run.json');
  // A real Java ends with this code when it is asked to stop.
  process.on('SIGTERM', () => process.exit(143));
  noteQuickPlay();
  for (const line of plan.lines ?? []) console.log(line);
  for (const line of plan.errors ?? []) console.error(line);
  for (const [file, content] of Object.entries(plan.files ?? {})) write(file, content);
  await sleep(plan.stayMs ?? 0);
  process.exitCode = plan.exitCode ?? 0;
}

async function imitateProcessor(rest) {
  const lines = existsSync('processor.properties')
    ? readFileSync('processor.properties', 'utf8').split('\n')
    : [];
  const { error, sleep: ms, exit } = Object.fromEntries(lines.map((line) => line.split('=')));
  process.stderr.write(error ?? '');
  await sleep(Number(ms ?? 0));
  const output = rest[rest.indexOf('--output') + 1];
  write(output, `made by a processor: [${rest.join(', ')}]\n`);
  console.log(`Wrote ${output}`);
  process.exitCode = Number(exit ?? 0);
}

const at = findMainClass();
const rest = args.slice(at + 1);
if (at === -1) {
  console.error('openjdk version "17.0.8" 2023-07-18');
} else if (args[at] === 'optifine.Patcher') {
  const [clientJar, , target] = rest;
  mkdirSync(path.dirname(target), { recursive: true });
  copyFileSync(clientJar, target);
} else if (args[at] === 'standin.Processor') {
  await imitateProcessor(rest);
} else {
  await play();
}

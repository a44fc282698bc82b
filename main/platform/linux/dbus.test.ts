/*
 * Checks the D-Bus code in two ways. The first test writes values of many types into memory and
 * reads them back, without any bus. The others share one message bus, started before them and
 * stopped after them, and are skipped where none is available. In them, one connection plays the
 * program and another the desktop, whose service answers from a handler inside the test. Both ends
 * live in the same process, so blocking the thread holds up both.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { hasMessageBus, MessageBus } from '../../../tests/message-bus.ts';
import { until } from '../../../tests/until.ts';
import { pauseThread } from '../../base/clock.ts';
import type { DBus } from './dbus.ts';
import { Variant, WireReader, WireWriter } from './dbus-wire.ts';
import { linuxFileDialogs } from './file-dialogs.ts';
import { LinuxNotifier } from './notifications.ts';
import { createLinuxTray } from './tray.ts';

test('values of every D-Bus type are read as they were written', () => {
  // Longer than the writer's first buffer of 256 bytes, so the buffer has to grow in the middle of
  // nested values.
  const long = 'x'.repeat(1000);
  // The third element is given only where reading yields another form than writing took: variants
  // lose their wrapper, and a Buffer comes back as a list of numbers.
  const cases: [type: string, written: unknown, read?: unknown][] = [
    ['y', 7],
    ['b', true],
    ['n', -2],
    ['q', 65_535],
    ['i', -70_000],
    ['u', 4_000_000_000],
    ['x', -(2 ** 40)],
    ['t', 2 ** 50],
    ['d', 0.5],
    ['s', 'Grüße'],
    ['o', '/a/b'],
    ['g', 'a{sv}'],
    ['v', new Variant('as', ['x', 'y']), ['x', 'y']],
    ['ay', Buffer.from([1, 2, 3]), [1, 2, 3]],
    ['a{sv}', { a: new Variant('i', 1), long: new Variant('s', long) }, { a: 1, long }],
    ['a(ia{sv}av)', [[1, {}, [new Variant('(is)', [5, 'five'])]]], [[1, {}, [[5, 'five']]]]],
    ['a{us}', new Map([[4, 'four']])],
  ];
  // All types go into one run of bytes, so each value starts where the one before ended, and wrong
  // padding would spoil the values after it.
  const signature = cases.map(([type]) => type).join('');
  const writer = new WireWriter();
  writer.writeAll(
    signature,
    cases.map(([, written]) => written),
  );
  const read = new WireReader(writer.bytes, { isLittle: true }).readAll(signature);
  expect(read).toEqual(cases.map(([, written, expected = written]) => expected));
});

describe.skipIf(!hasMessageBus)('on a message bus', () => {
  let bus: MessageBus;
  const connect = (name?: string): Promise<DBus> => bus.connect(name);

  beforeAll(async () => {
    bus = await MessageBus.start();
  });
  afterAll(() => bus.stop());

  test('a notice is shown as plain text, and its click comes back, however soon', async () => {
    const server = await connect('org.freedesktop.Notifications');
    const shown: unknown[][] = [];
    const click = (): void => {
      server.emitSignal(
        {
          path: '/org/freedesktop/Notifications',
          interface: 'org.freedesktop.Notifications',
          member: 'ActionInvoked',
        },
        'us',
        [42, 'default'],
      );
      // A program that is busy for so long receives the answer and the click together.
      pauseThread(200);
    };
    // A server with body-markup reads tags in the body, hence the escaped text expected below. Any
    // other call counts as a notice and gets the id 42, which the click names again.
    server.serve('/org/freedesktop/Notifications', ({ member, args }) => {
      if (member === 'GetCapabilities') return ['as', [['body-markup']]];
      shown.push(args);
      // A microtask runs after the handler has returned and its answer is sent, so the click
      // follows the answer at once.
      queueMicrotask(click);
      return ['u', [42]];
    });
    const notifier = await LinuxNotifier.start(await connect());
    // Resolves only through the click, so a lost click makes the test time out.
    await new Promise<void>((onClick) => {
      void notifier.show({ title: 'Done', body: 'A & <b>', silent: true, onClick });
    });
    expect(shown[0]!.slice(3, 5)).toEqual(['Done', 'A &amp; &lt;b&gt;']);
  });

  test('a busy program hears signals and calls in their order', async () => {
    const program = await connect();
    const desktop = await connect();
    const heard: string[] = [];
    const click = { path: '/Notice', interface: 'org.example.Notice', member: 'Clicked' };
    // Awaited, so that the bus knows the rule before the signal is sent.
    await program.onSignal(click, () => heard.push('notice'));
    program.serve('/Menu', () => void heard.push('menu'));
    desktop.emitSignal(click, 's', ['default']);
    // Not awaited yet: the thread must pause while the signal and the call are both under way.
    const answered = desktop.call({
      destination: program.name,
      path: '/Menu',
      interface: 'org.example.Menu',
      member: 'Clicked',
    });
    pauseThread(200);
    await answered;
    expect(heard).toEqual(['notice', 'menu']);
  });

  test('a tray icon needs a panel; its menu can be read and clicked', async () => {
    const program = await connect();
    const done: string[] = [];
    const options = {
      iconFile: '/icon.png',
      tooltip: 'Tarnwick',
      menu: [
        { label: 'Show_it', run: () => done.push('show') },
        'separator' as const,
        { label: 'Quit', run: () => done.push('quit') },
      ],
      onClick: () => done.push('click'),
    };
    const tray = await createLinuxTray(program, options);
    expect(tray.isShown).toBe(false);

    const panel = await connect();
    panel.serve('/StatusNotifierWatcher', ({ member }) =>
      member === 'Get' ? ['v', [new Variant('b', true)]] : undefined,
    );
    // The program asks the panel as soon as that has its name.
    await panel.callBus('RequestName', 'su', ['org.kde.StatusNotifierWatcher', 0]);
    await until(() => expect(tray.isShown).toBe(true));

    const menu = {
      destination: program.name,
      path: '/MenuBar',
      interface: 'com.canonical.dbusmenu',
    };
    const [, layout] = await panel.call({
      ...menu,
      member: 'GetLayout',
      signature: 'iias',
      args: [0, -1, []],
    });
    // Ids count from 1 in the menu's order, separators included, so Quit is 3 in the click below.
    // The underscore is doubled because a single one would mark an access key.
    expect(layout).toEqual([
      0,
      { 'children-display': 'submenu' },
      [
        [1, { label: 'Show__it' }, []],
        [2, { type: 'separator' }, []],
        [3, { label: 'Quit' }, []],
      ],
    ]);
    await panel.call({
      ...menu,
      member: 'Event',
      signature: 'isvu',
      args: [3, 'clicked', new Variant('i', 0), 0],
    });
    await panel.call({
      destination: program.name,
      path: '/StatusNotifierItem',
      interface: 'org.kde.StatusNotifierItem',
      member: 'Activate',
      signature: 'ii',
      args: [0, 0],
    });
    expect(done).toEqual(['quit', 'click']);
  });

  test("the desktop's own dialog chooses files", async () => {
    const program = await connect();
    const portal = await connect('org.freedesktop.portal.Desktop');
    portal.serve('/org/freedesktop/portal/desktop', ({ member, args }) => {
      // A mismatch throws inside the handler, which fails the program's call instead of stopping
      // the test right here.
      expect([member, args[1]]).toEqual(['OpenFile', 'Choose a pack']);
      const options = args[2] as Record<string, unknown>;
      expect(options.filters).toEqual([['Packs', [[0, '*.mrpack']]]]);
      // A sender named :1.5 becomes 1_5, and with the token it forms the path at which the program
      // awaits the response.
      const sender = program.name.slice(1).replaceAll('.', '_');
      const request = `/org/freedesktop/portal/desktop/request/${sender}/${String(options.handle_token)}`;
      // Sent before the handler returns, so the response precedes the answer: the program must
      // listen before it calls.
      portal.emitSignal(
        { path: request, interface: 'org.freedesktop.portal.Request', member: 'Response' },
        'ua{sv}',
        [0, { uris: new Variant('as', ['file:///home/a/My%20pack.mrpack']) }],
      );
      return ['o', [request]];
    });
    const chosen = await linuxFileDialogs(program)({
      kind: 'files',
      title: 'Choose a pack',
      folder: '/home/a',
      name: undefined,
      filters: [{ name: 'Packs', extensions: ['mrpack'] }],
      multiple: false,
    });
    expect(chosen).toEqual(['/home/a/My pack.mrpack']);
  });
});

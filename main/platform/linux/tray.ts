/*
 * Puts an icon with a menu into the desktop's panel by serving two objects on D-Bus, one for the
 * icon and one for its menu, and announcing them to the watcher that panels consult. The panel
 * then reads properties and sends clicks as method calls, which the two handlers answer from the
 * options given at the start. Signals about the watcher and its panels lead to a new registration,
 * which keeps `isShown` current for the caller.
 */
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import type { Shell, Tray, TrayMenuItem } from '../platform.ts';
import { Variant } from './dbus-wire.ts';
import type { Answer, DBus, ObjectHandler } from './dbus.ts';

const log = createLogger('Windows/Tray');

const WATCHER = {
  destination: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
} as const;
const ITEM_PATH = '/StatusNotifierItem';
const MENU_PATH = '/MenuBar';
const MENU_INTERFACE = 'com.canonical.dbusmenu';
const PROPERTIES = 'org.freedesktop.DBus.Properties';

type TrayOptions = Parameters<Shell['createTray']>[0];

/**
 * The icon in the desktop's panel, as a StatusNotifierItem. Some desktops show none, such as GNOME
 * without its extension. At login the panel may start after the program: the icon appears then.
 */
export async function createLinuxTray(bus: DBus, options: TrayOptions): Promise<Tray> {
  // Both objects must be served before the registration below, since a panel may read them as soon
  // as it hears of the icon.
  bus.serve(ITEM_PATH, itemHandler(options));
  bus.serve(MENU_PATH, menuHandler(options.menu));
  // The caller gets this very object, so later updates of `isShown` reach it without another call.
  const tray = { isShown: false };
  const update = async (): Promise<void> => {
    tray.isShown = await register(bus);
  };
  // A panel that was started again doesn't know the icon any more.
  await bus.onSignal(
    { interface: 'org.freedesktop.DBus', member: 'NameOwnerChanged' },
    ([name]) => void (name === WATCHER.destination && update()),
  );
  // A panel that comes or goes changes whether the icon can be seen, so each of these signals
  // registers again and asks anew.
  for (const member of ['StatusNotifierHostRegistered', 'StatusNotifierHostUnregistered']) {
    await bus.onSignal({ interface: WATCHER.destination, member }, () => void update());
  }
  await update();
  // Without the connection nobody can reach the icon's objects, so it no longer counts as shown.
  void bus.ended.then(() => (tray.isShown = false));
  return tray;
}

/** Registers the icon, and returns whether a panel can show it. Never fails. */
async function register(bus: DBus): Promise<boolean> {
  try {
    await bus.call({
      ...WATCHER,
      interface: WATCHER.destination,
      member: 'RegisterStatusNotifierItem',
      signature: 's',
      args: [bus.name],
    });
    // The watcher can accept an icon while no panel is there to draw it, so a successful
    // registration alone isn't enough.
    const [hasPanel] = await bus.call({
      ...WATCHER,
      interface: PROPERTIES,
      member: 'Get',
      signature: 'ss',
      args: [WATCHER.destination, 'IsStatusNotifierHostRegistered'],
    });
    return hasPanel === true;
  } catch (error) {
    log.debug('No panel for tray icons:', errorMessage(error));
    return false;
  }
}

function itemHandler({ iconFile, tooltip, onClick }: TrayOptions): ObjectHandler {
  const properties = {
    Category: new Variant('s', 'ApplicationStatus'),
    Id: new Variant('s', 'tarnwick'),
    Title: new Variant('s', tooltip),
    Status: new Variant('s', 'Active'),
    // Panels accept the path of a file here, not only an icon's name from the theme.
    IconName: new Variant('s', iconFile),
    ToolTip: new Variant('(sa(iiay)ss)', ['', [], tooltip, '']),
    ItemIsMenu: new Variant('b', false),
    Menu: new Variant('o', MENU_PATH),
  };
  return ({ interface: name, member, args }) => {
    if (name === PROPERTIES) return answerProperties(properties, member, args);
    // Either kind of click does the same. Other calls, such as scrolling over the icon, get an
    // empty answer rather than an error.
    if (member === 'Activate' || member === 'SecondaryActivate') onClick();
    return undefined;
  };
}

/** The menu's entries are numbered from 1; 0 is the menu itself. */
function menuHandler(menu: TrayMenuItem[]): ObjectHandler {
  // Entry 1 is `menu[0]`. For 0 the lookup at -1 finds nothing, which yields the properties of the
  // menu itself; a number past the end gets the same.
  const propertiesOf = (id: number): Record<string, Variant> => {
    const item = menu[id - 1];
    if (item === undefined) return { 'children-display': new Variant('s', 'submenu') };
    return item === 'separator'
      ? { type: new Variant('s', 'separator') }
      : // A single underscore would make the next letter a shortcut key.
        { label: new Variant('s', item.label.replaceAll('_', '__')) };
  };
  // Built once, as the menu never changes afterwards. Each child has its number, its properties
  // and an empty list, because there are no nested menus.
  const children = menu.map(
    (_, at) => new Variant('(ia{sv}av)', [at + 1, propertiesOf(at + 1), []]),
  );
  const click = (id: unknown, event: unknown): void => {
    const item = menu[(id as number) - 1];
    // Panels also report events such as hovering, which must not run anything. Separators and
    // unknown numbers are skipped.
    if (event === 'clicked' && item && item !== 'separator') item.run();
  };
  const properties = {
    Version: new Variant('u', 3),
    Status: new Variant('s', 'normal'),
    TextDirection: new Variant('s', 'ltr'),
    IconThemePath: new Variant('as', []),
  };

  return ({ interface: name, member, args }): Answer => {
    if (name === PROPERTIES) return answerProperties(properties, member, args);
    switch (member) {
      case 'GetLayout': {
        const parent = args[0] as number;
        // The leading 1 is the layout's revision, constant because the layout is fixed. Only the
        // menu itself, number 0, has children to list.
        return ['u(ia{sv}av)', [1, [parent, propertiesOf(parent), parent === 0 ? children : []]]];
      }
      case 'GetGroupProperties': {
        const asked = args[0] as number[];
        // An empty list asks for all entries: with three of them, the numbers are 1, 2 and 3.
        const ids = asked.length > 0 ? asked : menu.map((_, at) => at + 1);
        return ['a(ia{sv})', [ids.map((id) => [id, propertiesOf(id)])]];
      }
      case 'GetProperty':
        // The answer has to be a variant, so a property that the entry lacks is given as an empty
        // string.
        return ['v', [propertiesOf(args[0] as number)[args[1] as string] ?? new Variant('s', '')]];
      case 'Event':
        click(args[0], args[1]);
        return undefined;
      case 'EventGroup':
        for (const [id, event] of args[0] as unknown[][]) click(id, event);
        return ['ai', [[]]];
      case 'AboutToShow':
        // False tells the panel that the layout it has already read is still valid.
        return ['b', [false]];
      case 'AboutToShowGroup':
        return ['aiai', [[], []]];
      default:
        throw new Error(`${MENU_INTERFACE} has no ${member}`);
    }
  };
}

/**
 * Answers the standard D-Bus calls for reading properties, for the icon and the menu alike. `args`
 * holds the interface's name and, for `Get`, the property's name; the interface isn't compared. An
 * unknown property or an attempt to set one throws.
 */
function answerProperties(
  properties: Record<string, Variant>,
  member: string,
  args: unknown[],
): Answer {
  if (member === 'GetAll') return ['a{sv}', [properties]];
  const value = properties[args[1] as string];
  if (member !== 'Get' || !value) throw new Error(`There is no ${String(args[1])}`);
  return ['v', [value]];
}

/*
 * Checks key labels and conflicts directly, then the whole controls section with real events on
 * the page. Each section test starts with fresh edits and the bindings of `VIEW`. Presses are sent
 * to the body, and their effect is read from `edits.keybindChanges` or from the buttons, whose
 * text joins a binding's name and its key. `send` also tells whether an event got through to the
 * page.
 */
import { flushSync } from 'svelte';
import { SvelteSet } from 'svelte/reactivity';
import { beforeEach, describe, expect, test } from 'vitest';
import type { KeybindView } from '../../../../bridge/records/keybinds.ts';
import { fakeApi } from '../../../base/testing/fake-api.ts';
import { sampleInstance } from '../../../base/testing/sample-records.ts';
import { findButton, press, show } from '../../../base/testing/shown-components.ts';
import { InstanceEdits } from '../instance-edits.svelte.ts';
import ControlsSection from '../sections/ControlsSection.svelte';
import { keybindLabel } from './key-names.ts';
import { findKeybindConflicts } from './keybind-conflicts.ts';

/**
 * Without a fourth argument the binding is at its default.
 */
const binding = (id: string, category: string, defaultKey: string, currentKey = defaultKey) => ({
  id,
  category,
  defaultKey,
  currentKey,
});

/**
 * Only `key.sneak` is away from its default. `keys` lists just M, F1 and Space, so other keyboard
 * keys have no name here.
 */
const VIEW: KeybindView = {
  supported: true,
  basedOn: '1.21.4',
  categories: ['movement', 'misc'],
  bindings: [
    binding('key.jump', 'movement', 'key.keyboard.space'),
    binding('key.sneak', 'movement', 'key.keyboard.left.shift', 'key.keyboard.c'),
    binding('key.chat', 'misc', 'key.keyboard.t'),
  ],
  foreign: [{ id: 'key.minimap', currentKey: 'key.keyboard.m' }],
  keys: [
    { name: 'key.keyboard.m', code: 77, type: 'KEYSYM' },
    { name: 'key.keyboard.f1', code: 290, type: 'KEYSYM' },
    { name: 'key.keyboard.space', code: 32, type: 'KEYSYM' },
  ],
  labels: {
    'key.jump': 'Jump',
    'key.sneak': 'Sneak',
    'key.chat': 'Open Chat',
    'key.mouse': 'Button %1$s',
    'key.keyboard.unknown': 'Not Bound',
  },
};

test.each([
  ['key.keyboard.unknown', 'Not Bound'],
  ['key.mouse.4', 'Button 4'],
  ['key.keyboard.left.shift', 'LEFT SHIFT'],
  ['key.keyboard.o:CONTROL', 'CONTROL + O'],
  ['scancode.12', 'scancode.12'],
])('the key %s reads %s', (key, label) => {
  expect(keybindLabel(key, VIEW.labels)).toBe(label);
});

test('bindings conflict when one of them was moved onto the key', () => {
  const entries = [
    { id: 'a', key: 'x', atDefault: true },
    { id: 'b', key: 'x', atDefault: true },
    { id: 'moved', key: 'x', atDefault: false },
    { id: 'off', key: 'key.keyboard.unknown', atDefault: false },
    { id: 'off too', key: 'key.keyboard.unknown', atDefault: false },
  ];
  // `a` and `b` share their default key and don't conflict with each other, only with `moved`. The
  // two unbound entries are missing altogether.
  expect(Object.fromEntries(findKeybindConflicts(entries))).toEqual({
    a: ['moved'],
    b: ['moved'],
    moved: ['a', 'b'],
  });
  expect(findKeybindConflicts(entries.slice(0, 2)).size).toBe(0);
});

describe('the controls of an instance', () => {
  // A reactive set, so that the section notices through the `isRunning` getter when the game
  // starts or ends.
  const running = new SvelteSet<string>();
  let edits: InstanceEdits;

  beforeEach(async () => {
    fakeApi.answer({ instances: { getKeybinds: () => VIEW } });
    edits = new InstanceEdits(sampleInstance());
    running.clear();
    show(ControlsSection, {
      edits,
      instanceId: 'meadow',
      get isRunning() {
        return running.size > 0;
      },
    });
    await fakeApi.settled();
    flushSync();
  });

  /** Returns whether other listeners on the page could react to it. */
  function send(event: Event): boolean {
    let isSeen = false;
    const see = () => (isSeen = true);
    document.body.addEventListener(event.type, see, { once: true });
    document.body.dispatchEvent(event);
    // An event that was kept from the page never triggers the `once` listener, which would then
    // stay and react to a later event.
    document.body.removeEventListener(event.type, see);
    flushSync();
    return isSeen;
  }
  const key = (type: 'keydown' | 'keyup', code: string, repeat = false) =>
    send(new KeyboardEvent(type, { code, repeat, bubbles: true, cancelable: true }));
  // The pointer events are plain mouse events as well, since only their type and `button` are
  // read.
  const mouse = (type: string, button: number) =>
    send(new MouseEvent(type, { button, bubbles: true, cancelable: true }));

  test('a waiting binding takes the next key, with its repetitions and its release', () => {
    press('Jump: SPACE');
    // The key that pressed the button is still held.
    expect(key('keydown', 'Space', true)).toBe(false);
    // This key has no name in the game: the press is kept from the page, but the binding goes on
    // waiting, so F1 can still be taken next.
    expect(key('keydown', 'Lang1')).toBe(false);
    expect(key('keydown', 'F1')).toBe(false);
    expect(edits.keybindChanges).toEqual({ 'key.jump': 'key.keyboard.f1' });
    // The binding no longer waits, yet repeats and the release belong to the taken press and stay
    // hidden too. The next new press reaches the page.
    expect(key('keydown', 'F1', true)).toBe(false);
    expect(key('keyup', 'F1')).toBe(false);
    expect(key('keydown', 'F1')).toBe(true);
  });

  test('a waiting binding takes a press of the mouse with its click, wherever it is', () => {
    press('Jump: SPACE');
    const events = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'];
    // Taking `pointerdown` also hides the four events after it. Otherwise the closing click could
    // activate whatever lies under the pointer.
    expect(events.map((type) => mouse(type, 0))).toEqual(events.map(() => false));
    expect(edits.keybindChanges).toEqual({ 'key.jump': 'key.mouse.left' });
    // The same sequence passes through untouched once no binding waits.
    expect(events.map((type) => mouse(type, 0))).toEqual(events.map(() => true));
  });

  test('are loaded again when the game ends, and unsaved changes stay', async () => {
    press('Jump: SPACE');
    key('keydown', 'F1');
    running.add('meadow');
    flushSync();
    await fakeApi.settled();
    // Stands for a game that stored M for every binding while it ran. The chat binding must show
    // it, but Jump keeps the unsaved F1.
    const bindings = VIEW.bindings.map((each) => ({ ...each, currentKey: 'key.keyboard.m' }));
    fakeApi.answer({ instances: { getKeybinds: () => ({ ...VIEW, bindings }) } });
    running.clear();
    flushSync();
    await fakeApi.settled();
    flushSync();
    expect(findButton('Open Chat: M')).toBeDefined();
    expect(findButton('Jump: F1')).toBeDefined();
  });

  test('Escape removes the key of a binding, and its old key again counts as no change', () => {
    press('Jump: SPACE');
    key('keydown', 'Escape');
    expect(findButton('Jump: Not Bound')).toBeDefined();
    press('Jump: Not Bound');
    key('keydown', 'Space');
    // Space is the stored key of Jump, so choosing it drops the entry instead of storing an equal
    // value.
    expect(edits.keybindChanges).toEqual({});
  });

  test('a key of a mod is a conflict that names the mod’s binding', () => {
    press('Jump: SPACE');
    key('keydown', 'KeyM');
    // The mod's binding counts as being at its default, and Jump was moved onto M, so the two
    // conflict. It has no label, which is why its id is shown.
    expect(findButton('Jump: M')?.title).toBe('Conflicts with key.minimap');
  });

  test('"Reset all" brings back the game’s own keys', () => {
    press('Open Chat: T');
    key('keydown', 'F1');
    press('Reset all');
    // Chat's stored key is already its default, so its pending F1 simply disappears. Sneak is
    // stored as C and needs a change to return to left shift, hence one unsaved change.
    expect(edits.keybindChanges).toEqual({ 'key.sneak': 'key.keyboard.left.shift' });
    expect(document.body.textContent).toContain('Unsaved changes: 1');
    expect(findButton('Reset all')?.disabled).toBe(true);
  });
});

/*
 * Follows a project's text from its source to the page, and from a link in it to the browser. The
 * first tables feed strings to the converter and the sanitizer and compare the HTML. The later
 * ones check which web address a link leads to, and which page a project has. In between, one test
 * mounts the component and presses links in it: a press only puts an address into the shared link
 * store, and `confirm` then hands it to the back end.
 */
import { afterEach, describe, expect, test } from 'vitest';
import { until } from '../../../tests/until.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { show } from '../../base/testing/shown-components.ts';
import { externalLinkStore } from '../external-link-store.svelte.ts';
import { externalLinkTarget } from './external-links.ts';
import { projectWebUrl } from './project-pages.ts';
import { renderMarkdown, sanitizeHtml } from './render-markdown.ts';
import RichText from './RichText.svelte';

// The store is shared by the whole module, so a question left open by one test would still be
// there in the next.
afterEach(() => externalLinkStore.cancel());

// Each row holds a text and then the pieces its HTML must contain, in any order. Whole results
// aren't compared, so other attributes or line breaks in the output don't matter.
test.each([
  ['**bold** and [a link](https://a.example)', '<strong>bold</strong>', 'href="https://a.example"'],
  ['- [x] done', '☑', 'done'],
  ['| a |\n|---|\n| b |', '<td>b</td>', '<th>a</th>'],
  ['![](https://a.example/b.png)', '<img', 'src="https://a.example/b.png"'],
])('%j keeps its formatting', async (text, ...parts) => {
  const html = await renderMarkdown(text);
  for (const part of parts) expect(html).toContain(part);
});

test('single line breaks are kept only with the option "breaks"', async () => {
  expect(await renderMarkdown('a\nb')).not.toContain('<br>');
  expect(await renderMarkdown('a\nb', { breaks: true })).toContain('<br>');
});

test.each([
  ['<script>alert(1)</script>a', 'a'],
  ['a<style>* { display: none }</style>', 'a'],
  ['<img src="x" onerror="alert(1)">', '<img src="x" alt="">'],
  ['<a href="javascript:alert(1)">a</a>', '<a>a</a>'],
  ['<form action="https://a.example"><input name="b"><button>c</button></form>', 'c'],
  ['<p id="app" class="fixed" popover="auto" data-autofocus="">a</p>', '<p>a</p>'],
  ['<svg><a xlink:href="javascript:alert(1)">a</a></svg>', '<svg><a>a</a></svg>'],
  ['<video autoplay src="https://a.example"></video>', '<video src="https://a.example"></video>'],
])('%s is sanitized to %s', async (html, clean) => {
  expect(await sanitizeHtml(html)).toBe(clean);
  // The same input must also survive the Markdown converter unchanged. Text that it takes for
  // inline content gets a paragraph around it, so "<p>…</p>" and its newline are cut off before
  // comparing.
  expect((await renderMarkdown(html)).replace(/^<p>(.*)<\/p>\n$/, '$1').trim()).toBe(clean);
});

/**
 * Encoded twice, because the address is a parameter within an address: ":" becomes "%3A" and then
 * "%253A".
 */
const twice = encodeURIComponent(encodeURIComponent('https://a.example/?b=c d'));
/**
 * Starts from a colon that is encoded once and encodes it five times more. Each pass turns "%"
 * into "%25", which gives "%25252525253A". The row that uses it expects no target, so decoding has
 * to stop somewhere between two and six rounds.
 */
const sixTimes = Array.from({ length: 5 }).reduce<string>(encodeURIComponent, '%3A');

describe('a link', () => {
  test.each([
    ['https://a.example/b', 'https://a.example/b'],
    ['HTTPS://a.example', 'https://a.example/'],
    [`/linkout?remoteUrl=${twice}`, 'https://a.example/?b=c d'],
    [`https://www.curseforge.com/linkout?remoteUrl=${twice}`, 'https://a.example/?b=c d'],
    [`/linkout?remoteUrl=https${sixTimes}//a.example`, null],
    ['/linkout?remoteUrl=javascript:alert(1)', null],
    ['/linkout?remoteUrl=https%3A%2F%2Fa.example%2F%25E0%25A4', null],
    ['/linkout', null],
    ['#top', null],
    ['', null],
    ['/mod/other', null],
    ['mailto:a@a.example', null],
    ['http://', null],
  ])('to %j leads to %j', (href, target) => {
    const link = Object.assign(document.createElement('a'), { href });
    expect(externalLinkTarget(link)).toBe(target);
  });

  test('asks before it is followed, however it is pressed, and never leads the page away', async () => {
    const text = `<a href="https://a.example">a</a>
      <map><area href="https://b.example"></map>
      <svg><a xlink:href="https://c.example"><circle/></a></svg>
      <a href="mailto:d@d.example">d</a>`;
    show(RichText, { text, format: 'html' as const });
    // The text is converted asynchronously, so the links don't exist right after mounting.
    await until(() => expect(document.querySelector('circle')).not.toBeNull());

    // Dispatching is synchronous, so the outcome can be read at once. The event must be
    // cancelable, or `defaultPrevented` would stay false whatever the handler did. Cancelling
    // first keeps the address of the previous press out of the result.
    const press = (selector: string, type: string, button: number) => {
      externalLinkStore.cancel();
      const event = new MouseEvent(type, { bubbles: true, cancelable: true, button });
      document.querySelector(selector)!.dispatchEvent(event);
      return [event.defaultPrevented, externalLinkStore.url];
    };
    expect(press('a', 'click', 0)).toEqual([true, 'https://a.example/']);
    expect(press('a', 'auxclick', 1)).toEqual([true, 'https://a.example/']);
    // Button 2 is the right one: its press must stay untouched, whereas the middle button would
    // open a new window and is held back.
    expect(press('a', 'auxclick', 2)).toEqual([false, null]);
    expect(press('area', 'click', 0)).toEqual([true, 'https://b.example/']);
    // The press lands on a shape inside the SVG link, so the link has to be found from a
    // descendant.
    expect(press('circle', 'click', 0)).toEqual([true, 'https://c.example/']);
    // An address that isn't a web page is stopped as well, but nobody is asked about it.
    expect(press('[href^=mailto]', 'click', 0)).toEqual([true, null]);

    press('area', 'click', 0);
    // Confirming twice, as a double click would, must open the address only once.
    externalLinkStore.confirm();
    externalLinkStore.confirm();
    expect(fakeApi.calls('system.openExternal')).toEqual([['https://b.example/']]);
  });
});

// On Modrinth a world has no section of its own here and falls back to "/project/". Files known
// only locally, other sources and an empty id have no page, hence null.
test.each([
  ['modrinth', 'AbC', 'mod', 'https://modrinth.com/mod/AbC'],
  ['modrinth', 'AbC', 'world', 'https://modrinth.com/project/AbC'],
  ['curseforge', '123', 'modpack', 'https://www.curseforge.com/projects/123'],
  ['modrinth', 'local:mods/a.jar', 'mod', null],
  ['local', 'a', 'mod', null],
  ['tarnpack', 'a', 'modpack', null],
  ['modrinth', '', 'mod', null],
] as const)('on %s, the page of project "%s" of type %s is %s', (source, id, type, address) => {
  expect(projectWebUrl(source, id, type)).toBe(address);
});

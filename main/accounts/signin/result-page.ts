/*
 * Builds the whole HTML document that ends a sign-in in the browser, as one string that needs no
 * other files. The two exported functions choose words, icon, colour and script, and `page` puts
 * them into a shared template. `page` escapes nothing, so text from outside must be escaped before
 * it gets there.
 */
import { escapeMarkup } from '../../base/markup.ts';

/** What the browser shows once it has come back from the sign-in. */
export function successPage(): string {
  // Browsers may ignore `window.close()` for a window that no script opened, so the text also asks
  // the player to close it.
  return page({
    title: 'Login Successful',
    text: 'You can close this window and return to the launcher.',
    icon: '<path d="M15 25l7 7 12-15"/>',
    color: '#4ade80',
    style: '.card{animation:float 6s ease-in-out infinite}',
    script: 'setTimeout(() => window.close(), 3000);',
  });
}

/** The text can come from the redirect's address, so it is escaped. */
export function failurePage(text: string): string {
  return page({
    title: 'Login Failed',
    text: escapeMarkup(text),
    icon: '<path d="M17 17l14 14M31 17L17 31"/>',
    color: '#f87171',
    style: '',
    script: '',
  });
}

interface PageParts {
  title: string;
  text: string;
  /**
   * Drawn in a 48 by 48 box, inside a circle of radius 21 around (24, 24). The tick, for example,
   * runs from (15, 25) through (22, 32) to (34, 17).
   */
  icon: string;
  color: string;
  /**
   * Comes last in the style sheet, yet the reduced-motion rule still stops a card animation
   * because it is `!important`.
   */
  style: string;
  script: string;
}

/** The page removes the query from its address, or the browser's history would keep the code. */
function page({ title, text, icon, color, style, script }: PageParts): string {
  // `replaceState` changes the address without loading the page again. It runs after 500 ms, well
  // before the success page tries to close at 3000 ms.
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>
body{margin:0;min-height:100vh;display:grid;place-items:center;background:#0b0d14;color:#e8eaf2;
font:16px/1.5 system-ui,sans-serif}
body::before{content:"";position:fixed;inset:0;opacity:.35;background-size:260px 260px;
background-image:radial-gradient(1px 1px at 24px 40px,#fff,transparent),
radial-gradient(1px 1px at 120px 90px,#cdd5ff,transparent),
radial-gradient(1.5px 1.5px at 200px 30px,#fff,transparent),
radial-gradient(1px 1px at 70px 190px,#fff,transparent),
radial-gradient(1.5px 1.5px at 170px 220px,#cdd5ff,transparent)}
.card{position:relative;max-width:360px;margin:24px;padding:40px 32px;text-align:center;
background:#151926;border:1px solid #262c3f;border-radius:16px;overflow-wrap:anywhere}
h1{margin:16px 0 8px;font-size:22px}
p{margin:0;color:#a7aec4}
svg{width:64px;height:64px;fill:none;stroke:${color};stroke-width:3;stroke-linecap:round;
stroke-linejoin:round}
@keyframes float{50%{transform:translateY(-8px)}}
@media (prefers-reduced-motion:reduce){.card{animation:none!important}}
${style}
</style>
</head>
<body>
<main class="card">
<svg viewBox="0 0 48 48" aria-hidden="true"><circle cx="24" cy="24" r="21"/>${icon}</svg>
<h1>${title}</h1>
<p>${text}</p>
</main>
<script>
setTimeout(() => {
  if (location.search) history.replaceState(null, '', location.pathname);
}, 500);
${script}
</script>
</body>
</html>
`;
}

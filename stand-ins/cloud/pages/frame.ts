/** The look that every page of the local cloud shares. Nothing is loaded from elsewhere. */
const STYLE = `
:root { color-scheme: light dark; --paper: #f6f6f4; --card: #ffffff; --ink: #17181a; --quiet: #6a6d73;
  --line: #e3e3df; --accent: #17181a; --on-accent: #ffffff; --error: #c0362c; --focus: #3b6ef5; }
@media (prefers-color-scheme: dark) { :root { --paper: #111214; --card: #1a1b1e; --ink: #f1f1ef; --quiet: #9a9da4;
  --line: #2c2e33; --accent: #f1f1ef; --on-accent: #17181a; --error: #ff8a7f; --focus: #7ea2ff; } }
* { box-sizing: border-box; margin: 0; }
body { min-height: 100vh; display: grid; place-items: center; padding: 24px; background: var(--paper); color: var(--ink);
  font: 15px/1.5 ui-sans-serif, system-ui, -apple-system, "Segoe UI", sans-serif; -webkit-font-smoothing: antialiased; }
main { width: 100%; max-width: 392px; padding: 32px; background: var(--card); border: 1px solid var(--line);
  border-radius: 16px; box-shadow: 0 1px 2px rgb(0 0 0 / .04), 0 12px 32px -12px rgb(0 0 0 / .12); }
.brand { display: flex; align-items: center; gap: 9px; margin-bottom: 28px; font-weight: 600; letter-spacing: -.01em; }
.brand svg { width: 22px; height: 22px; }
h1 { font-size: 21px; line-height: 1.3; font-weight: 600; letter-spacing: -.015em; text-wrap: balance; }
p { margin-top: 8px; color: var(--quiet); text-wrap: pretty; }
p strong { color: var(--ink); font-weight: 550; overflow-wrap: anywhere; }
form, .actions { margin-top: 24px; display: grid; gap: 16px; }
label { display: grid; gap: 6px; font-size: 13px; font-weight: 550; }
label small { font-weight: 400; color: var(--quiet); font-size: inherit; }
input { width: 100%; height: 42px; padding: 0 12px; font: inherit; font-weight: 400; font-size: 15px; color: inherit; background: transparent;
  border: 1px solid var(--line); border-radius: 9px; }
input::placeholder { color: var(--quiet); opacity: .7; }
button { height: 42px; padding: 0 16px; font: inherit; font-weight: 550; border-radius: 9px; border: 1px solid var(--line);
  background: transparent; color: inherit; cursor: pointer; transition: opacity .12s, background .12s; }
button.main { background: var(--accent); color: var(--on-accent); border-color: var(--accent); }
button:hover { opacity: .88; } button:disabled { opacity: .5; cursor: default; }
:is(input, button):focus-visible { outline: 2px solid var(--focus); outline-offset: 2px; }
.pair { display: grid; grid-template-columns: 1fr 1fr; gap: 10px; }
.error { color: var(--error); font-size: 13px; margin: 0; } .error:empty { display: none; }
[hidden] { display: none !important; }
@media (max-width: 440px) { main { padding: 24px; } }
`;

/**
 * The square takes the colour of the surrounding text and the line that of the card, so the mark
 * turns over with the dark scheme without a second drawing. It is hidden from screen readers since
 * the name stands in words beside it.
 */
const MARK = `<svg viewBox="0 0 22 22" aria-hidden="true"><rect width="22" height="22" rx="6" fill="currentColor"/>
<path d="M6.5 8.2h9M6.5 8.2v3.3a4.5 4.5 0 0 0 9 0V8.2" fill="none" stroke="var(--card)" stroke-width="1.9" stroke-linecap="round" stroke-linejoin="round"/></svg>`;

/**
 * Must have an entry for every sign in the pattern of escapeHtml. One that is only in the pattern
 * would come out as the word `undefined`.
 */
const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

/**
 * Replaces everything in one pass, so the `&` of an entity just written isn't escaped again: `<b>`
 * becomes `&lt;b&gt;`. Both kinds of quotes are covered, which lets the result stand inside a
 * quoted attribute as well as between tags. Call it once per value, since a second call would turn
 * `&lt;` into `&amp;lt;` and readers would see the entity.
 */
export const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (sign) => ENTITIES[sign]!);

/** A value inside a script, where `</script>` must not end it. */
export const scriptValue = (value: unknown) => JSON.stringify(value).replaceAll('<', '\\u003c');

/**
 * Escapes the title itself, so callers hand it over raw. Body and script go in as they are, and
 * whoever builds them has to pass foreign values through escapeHtml or scriptValue first. The
 * script stands after `main` because it looks up elements as soon as it runs, and these must exist
 * by then. An empty script leaves out the tag altogether, as `script &&` then yields the empty
 * string.
 */
export const frame = (title: string, body: string, script = '') => `<!doctype html>
<html lang="en"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(title)} · Brimlet</title><style>${STYLE}</style></head>
<body><main><div class="brand">${MARK}Brimlet</div>${body}</main>${script && `<script>${script}</script>`}</body></html>`;

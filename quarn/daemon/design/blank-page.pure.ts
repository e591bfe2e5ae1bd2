/**
 * Builds a complete starter page around an escaped title. The ampersand is replaced first, or it
 * would escape the entities made for the angle brackets again. Quotes stay, since the title goes
 * into text and not into an attribute. Without a brand the stylesheet link is left out and the
 * fallbacks inside var() apply.
 */
const escapeText = (text: string) => text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;');

/** The document that a new page starts as. It takes the look of the app's brand where there is one. */
export function blankPage(title: string, hasBrand: boolean): string {
  const shown = escapeText(title);
  return `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width, initial-scale=1" />
    <title>${shown}</title>
${hasBrand ? '    <link rel="stylesheet" href="/design/tokens.css" />\n' : ''}    <style>
      body {
        margin: 0;
        min-height: 100vh;
        font-family: var(--bm-font-body, system-ui, -apple-system, sans-serif);
        color: var(--bm-color-text, #1a1a1a);
        background: var(--bm-color-background, #ffffff);
      }
      main { padding: 64px; }
      h1 { margin: 0 0 12px; font-family: var(--bm-font-heading, inherit); font-size: 32px; }
      p { margin: 0; color: #6b7280; }
    </style>
  </head>
  <body>
    <main>
      <h1>${shown}</h1>
      <p>A blank page. Ask the Designer for a screen, or draw it here.</p>
    </main>
  </body>
</html>
`;
}

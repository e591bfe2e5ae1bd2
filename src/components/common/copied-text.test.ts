// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test } from 'vitest';
import { copyWithoutLook } from './copied-text';

let stop: () => void;
// Each test gets its own handler and takes it away again; one left behind would answer the next
// test's copying too.
beforeEach(() => {
  stop = copyWithoutLook();
});
afterEach(() => stop());

/**
 * It isn't emptied between tests, so it may only be read after a copy that was answered.
 */
const clipboard = new Map<string, string>();

/** Copies from `[` to `]`; `null` where the browser is left to it. */
function copied(html: string): string | null {
  document.body.innerHTML = html;
  const range = document.createRange();
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    // `]` is looked for with `[` already gone, so that both places fit the text without marks: `b
    // [c] d` gives 2 and 3. A text without a mark gives -1 and leaves that end of the range alone.
    const [from, to] = [text.data.indexOf('['), text.data.replace('[', '').indexOf(']')];
    // Before the range is set: writing `data` would move an end that already lies in this text
    // back to its start.
    text.data = text.data.replace(/[[\]]/g, '');
    if (from >= 0) range.setStart(text, from);
    if (to >= 0) range.setEnd(text, to);
  }
  getSelection()!.removeAllRanges();
  getSelection()!.addRange(range);
  const clipboardData = { setData: (type: string, text: string) => clipboard.set(type, text) };
  // The handler finds `clipboardData` on the event as it would in a browser, but what it sets
  // lands in the map above.
  const event = Object.assign(new Event('copy', { bubbles: true, cancelable: true }), { clipboardData });
  // `dispatchEvent` answers `false` once a handler called `preventDefault`, so `true` means that
  // the browser does the copying. The event bubbles up from where the selection starts.
  const isLeft = range.startContainer.parentElement!.dispatchEvent(event);
  return isLeft ? null : clipboard.get('text/html')!;
}

// Each row is a page with its selection marked, and the HTML that should be copied. Where `]`
// stands before a block's first letter, as in `<p>]c</p>`, nothing of that block may come along,
// not even an empty paragraph.
test.each([
  [
    '<h2 class="a" style="color: white">[Plan</h2><p id="b">By <b>May</b> <span class="c">1</span>]</p>',
    '<h2>Plan</h2><p>By <b>May</b> 1</p>',
  ],
  ['<ul><li>a</li><li>b[c</li><li>d]e</li></ul>', '<ul><li>c</li><li>d</li></ul>'],
  ['<ol start="3"><li>One [<b>word</b> of] it</li></ol>', '<b>word</b> of'],
  ['<p><a href="https://a.test/x"><em>a [b] c</em></a></p>', '<a href="https://a.test/x"><em>b</em></a>'],
  ['<p>[See <a href="/out/plan.md">the plan</a>]</p>', 'See the plan'],
  [
    '<pre><div style="user-select: none">sh<button>Copy</button></div><code><span>[a</span>\n  b\n</code></pre><p>]c</p>',
    '<pre><code>a\n  b</code></pre>',
  ],
  [
    '<table><tbody><tr><td>[a</td><td></td></tr><tr><td>]b</td></tr></tbody></table>',
    '<table cellpadding="6"><tbody><tr><td>a</td><td></td></tr></tbody></table>',
  ],
  [
    '<table><tbody><tr><td>1</td><td>[a</td></tr><tr><td>2</td><td>b]</td></tr></tbody></table>',
    '<table cellpadding="6"><tbody><tr><td></td><td>a</td></tr><tr><td>2</td><td>b</td></tr></tbody></table>',
  ],
  [
    '<table><tbody><tr><td>1</td><td>[a</td></tr><tr><td>]2</td><td>b</td></tr></tbody></table>',
    '<table cellpadding="6"><tbody><tr><td>a</td></tr></tbody></table>',
  ],
  ['<div style="white-space: pre-wrap">[a\n  b]</div>', 'a<br>&nbsp; b'],
  ['<p>[a</p><img alt="" src="data:,"><p>b]</p>', '<p>a</p><p>b</p>'],
  [
    '<ol style="list-style-type: none"><li>[One</li><li>Two]</li></ol>',
    '<div><div>One</div><div>Two</div></div>',
  ],
  ['<p>[Run</p><textarea>npm ci</textarea><p>now]</p>', null],
  ['<p>[Key</p><input value="SMTP"><input type="password" value="rain"><p>set]</p>', '<p>Key</p><p>set</p>'],
  ['<p>[Key</p><textarea class="bm-masked">rain\nfall</textarea><p>set]</p>', '<p>Key</p><p>set</p>'],
  [
    '<p>[a</p><details><summary>Log</summary><pre>x</pre></details><p>b]</p>',
    '<p>a</p><div>Log</div><p>b</p>',
  ],
  ['<div contenteditable="true"><p>[a]</p></div>', null],
])('of %j its structure is copied', (page, html) => {
  expect(copied(page)).toBe(html);
});

test('as plain text, a price and a command have ordinary spaces', () => {
  // The answer is the HTML, which isn't asked about here; the plain text is read from the map that
  // the same copy filled.
  copied('<p>[12\u00a0€]</p>');
  expect(clipboard.get('text/plain')).toBe('12 €');
});

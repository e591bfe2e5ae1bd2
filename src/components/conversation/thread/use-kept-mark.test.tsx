// @vitest-environment jsdom
import { render, screen, waitFor } from '@testing-library/react';
import { useRef } from 'react';
import { expect, test } from 'vitest';
import { useKeptMark } from './use-kept-mark';

/**
 * Draws one text at either of two places in a single article. Handing the same words from `answer`
 * to `note` makes new nodes for them, while the article, which the hook takes as the row, stays
 * connected.
 */
function Talk({ note, answer }: { note?: string; answer?: string }) {
  const log = useRef<HTMLDivElement>(null);
  useKeptMark(log);
  const text = (html: string) => (
    // biome-ignore lint/security/noDangerouslySetInnerHtml: as texts are drawn
    <div className="markdown-body" dangerouslySetInnerHTML={{ __html: html }} />
  );
  return (
    <div ref={log}>
      <article>
        {answer ? <div>{text(answer)}</div> : null}
        {note ? <section>{text(note)}</section> : null}
      </article>
    </div>
  );
}

test('what somebody has marked stays marked when the words move, and goes with them', async () => {
  const words = '<p>The <b>soup</b> is ready.</p>';
  const { rerender } = render(<Talk answer={words} />);
  const marked = screen.getByText('soup').firstChild!;
  // Drawn from its end, which holds while one goes on.
  getSelection()!.setBaseAndExtent(marked.parentNode!.nextSibling!, 3, marked, 1);
  // The hook reads the selection on this event, so the mark is known before the words move: up to
  // its end the text is "The soup is", 11 letters, of which the last 6 are marked.
  document.dispatchEvent(new Event('selectionchange'));
  rerender(<Talk answer="<p>All is done.</p>" note={words} />);
  // Mutation observers report after the change, not during it, hence the wait.
  await waitFor(() => expect(String(getSelection())).toBe('oup is'));
  // An anchor behind "soup" shows that the mark was set again from its end to its beginning.
  expect(getSelection()!.anchorNode).toBe(screen.getByText('soup').nextSibling);
  rerender(<Talk answer="<p>All is done.</p>" />);
  expect(String(getSelection())).toBe('');
});

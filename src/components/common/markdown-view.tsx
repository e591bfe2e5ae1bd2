'use client';

import './markdown.css';
import { createContext, type MouseEvent, use, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { cn } from '@/src/components/kit';
import { addCodeHeaders, copyPressedCode } from './code-headers';
import { drawPictures } from './markdown-pictures';
import { isTangled, leadsOutside, OWN_NAMES, pathOfLink } from './markdown-text.pure';
import { openExternalUrl } from './open-links';

/** Texts that were shown before: a list that scrolls back draws them at once. */
const known = new Map<string, string>();
const MOST_KNOWN = 300;

const load = () => import('./markdown');
/** For whoever is about to show texts, which then stand there at once. */
export const prepareMarkdown = () => void load().catch(() => {});
// It is large and comes after the page, but before the first text.
globalThis.requestIdleCallback?.(prepareMarkdown);

async function render(content: string): Promise<string> {
  const { processMarkdown } = await load();
  const html = await processMarkdown(content);
  if (known.size >= MOST_KNOWN) known.delete(known.keys().next().value!);
  known.set(content, html);
  return html;
}

type Rendered = { html: string } | { text: string } | null;

/**
 * Opens the files that texts link to. Agents link to them as readily as to pages ("[the report](out/report.md)"); where
 * nothing opens them, such a link only shows.
 */
export const LinkedFiles = createContext<((path: string) => void) | null>(null);

/** Markdown of people and agents, with code that can be copied. */
export function MarkdownView({
  content,
  isAssistantContent = false,
  compact = false,
  path,
  className,
}: {
  content: string;
  isAssistantContent?: boolean;
  compact?: boolean;
  /** The file that it is the text of. */
  path?: string;
  className?: string;
}) {
  const root = useRef<HTMLDivElement>(null);
  const openFile = use(LinkedFiles);
  const [rendered, setRendered] = useState<Rendered>(() => readKnown(content));

  useEffect(() => {
    const ready = readKnown(content);
    if (ready) return setRendered(ready);
    let overtaken = false;
    render(content).then(
      (html) => overtaken || setRendered({ html }),
      (error) => {
        console.error('Error processing markdown:', error);
        if (!overtaken) setRendered({ text: content });
      },
    );
    return () => {
      overtaken = true;
    };
  }, [content]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: new content brings new blocks
  useLayoutEffect(() => {
    if (root.current) addCodeHeaders(root.current);
    if (root.current && path !== undefined) return drawPictures(root.current, path);
  }, [rendered, path]);

  const onClick = (event: MouseEvent) => {
    if (copyPressedCode(event.target)) return;
    const address = (event.target as Element).closest('a')?.getAttribute('href');
    if (!address) return;
    if (address.startsWith('#')) {
      event.preventDefault();
      return goTo(root.current!, address.slice(1));
    }
    // Followed as it stands, a link would lead this window away.
    event.preventDefault();
    if (leadsOutside(address)) openExternalUrl(address);
    else openFile?.(pathOfLink(address));
  };

  if (!rendered) {
    return (
      <div aria-hidden="true" className="animate-pulse space-y-2 py-1">
        <div className="h-3.5 w-3/4 rounded-sm bg-secondary" />
        <div className="h-3.5 w-1/2 rounded-sm bg-secondary" />
      </div>
    );
  }
  const look = cn(
    'markdown-body',
    isAssistantContent ? 'markdown-body-assistant' : 'markdown-body-user',
    compact && 'markdown-body-compact',
    className,
  );
  if ('text' in rendered) return <div className={cn(look, 'whitespace-pre-wrap')}>{rendered.text}</div>;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: hears the links and buttons inside it
    // biome-ignore lint/a11y/useKeyWithClickEvents: which the keyboard presses themselves
    <div
      ref={root}
      className={look}
      onClick={onClick}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: sanitised in `processMarkdown`
      dangerouslySetInnerHTML={{ __html: rendered.html }}
    />
  );
}

/** A text's footnotes and the way back from them. Other texts of the page number theirs as well. */
function goTo(text: HTMLElement, name: string): void {
  const place = [...text.querySelectorAll<HTMLElement>('[id]')].find(({ id }) => id === OWN_NAMES + name);
  if (place && place.tabIndex < 0) place.tabIndex = -1;
  place?.focus();
}

function readKnown(content: string): Rendered {
  if (!content) return { html: '' };
  const html = known.get(content);
  if (html !== undefined) return { html };
  return isTangled(content) ? { text: content } : null;
}

'use client';

import { ExternalLink } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import type { LinkCard } from '@/common/cards/link-card';
import { openExternalUrl } from '@/src/components/common/open-links';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { extractLinks } from './link-extraction.pure';

/** What pages say of themselves. Rows leave and come back while one scrolls; their cards must not change height then. */
const known = new Map<string, LinkCard | null>();
/**
 * Ceiling for the cards kept in memory. Map keeps the order of insertion, and reading an entry
 * doesn't move it, so what gives way is the answer stored first, not the one least used.
 */
const MOST = 500;

/** Cards for the first links of a message. */
export function MessageLinkPreviews({ content }: { content: string }) {
  // The text is scanned again only when it changes, not on each render of the row.
  const links = useMemo(() => extractLinks(content), [content]);
  if (links.length === 0) return null;
  // The extraction has already dropped duplicates, so a link can serve as key. A different link
  // also mounts a new preview, which matters because the card's first state is read at mount only.
  return links.map((link) => <LinkPreview key={link} link={link} />);
}

function LinkPreview({ link }: { link: string }) {
  const call = useQuarnAction();
  // A card fetched earlier is there on the first render, so a row that scrolls back has its full
  // height at once.
  const [card, setCard] = useState(() => known.get(link) ?? null);
  const [noImage, setNoImage] = useState(false);

  useEffect(() => {
    // Asks has() and not get(): a stored null means that the page was asked and has no card, and
    // that answer counts as well.
    if (known.has(link)) return;
    let gone = false;
    void call({ path: '/unfurl', query: { url: link } }).then(({ ok, data }) => {
      // A failed call leaves no entry, so the next mount of this link asks again.
      if (!ok) return;
      const { card: found } = data;
      if (known.size >= MOST) known.delete(known.keys().next().value!);
      // Stored even when the row has left meanwhile; only the state update is skipped then, and
      // the next mount finds the answer.
      known.set(link, found);
      if (!gone) setCard(found);
    });
    return () => {
      gone = true;
    };
  }, [link, call]);

  if (!card) return null;
  // Only absolute http or https pictures are drawn. After a load error the picture is left out and
  // the text takes the whole width.
  const image = !noImage && /^https?:\/\//i.test(card.image ?? '') ? card.image! : null;
  return (
    <button
      type="button"
      title={card.url}
      onClick={() => openExternalUrl(card.url)}
      className="bm-focus mt-2 flex w-full max-w-[420px] items-start gap-3 rounded-lg border bg-surface p-3 text-left hover:border-input hover:bg-raised"
    >
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-1.5 text-faint text-xs">
          <ExternalLink aria-hidden="true" className="size-3 shrink-0" />
          <span className="truncate">{card.site || siteOf(card.url)}</span>
        </span>
        {card.title ? <span className="mt-1 line-clamp-2 font-medium">{card.title}</span> : null}
        {card.description ? (
          <span className="mt-0.5 line-clamp-2 text-muted-foreground text-xs">{card.description}</span>
        ) : null}
      </span>
      {image ? (
        // biome-ignore lint/performance/noImgElement: a picture of another site
        <img
          src={image}
          alt=""
          loading="lazy"
          referrerPolicy="no-referrer"
          onError={() => setNoImage(true)}
          className="size-16 shrink-0 rounded-md object-cover"
        />
      ) : null}
    </button>
  );
}

const siteOf = (url: string) => URL.parse(url)?.hostname.replace(/^www\./, '') || url;

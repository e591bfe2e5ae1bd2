'use client';

import { isOpenable } from '@/common/mentions/mention-tokens.pure';
import { openInlineMention } from '@/src/components/common/open-links';
import { type MentionFace, mentionAccent, mentionPicture } from './mention-look';

/** A mention among words. Files, folders, tabs and applications open at a press. */
export function InlineMentionChip({
  mention,
  onOpen,
}: {
  mention: MentionFace;
  /** In place of opening it on this computer. */
  onOpen?: () => void;
}) {
  const accent = mentionAccent(mention);
  // Shared by the plain span and the button below, so a mention keeps one look whether or not it
  // can be pressed. The text takes 55% of the accent and the rest from the page's own text colour,
  // which keeps it legible in either theme.
  const look = {
    className:
      'bm-focus mx-px inline-flex max-w-64 items-center gap-1 rounded-sm px-1.5 py-px align-bottom font-medium text-[0.94em]',
    style: {
      color: `color-mix(in oklab, ${accent} 55%, var(--bm-text))`,
      backgroundColor: `color-mix(in oklab, ${accent} 12%, transparent)`,
    },
  };
  const content = (
    <>
      {mentionPicture(mention)}
      <span className="truncate">{mention.label}</span>
    </>
  );
  if (!isOpenable(mention)) return <span {...look}>{content}</span>;
  // `onOpen` replaces the default wholly: when it is given, `openInlineMention` isn't called at
  // all.
  const open = onOpen ?? (() => openInlineMention(mention.type, mention.value));
  return (
    <button type="button" onClick={open} title={`Open ${mention.label}`} {...look}>
      {content}
    </button>
  );
}

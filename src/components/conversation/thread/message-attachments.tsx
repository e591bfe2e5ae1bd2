'use client';

import {
  isImageMention,
  isOpenable,
  isRemoteValue,
  mentionValueProper,
} from '@/common/mentions/mention-tokens.pure';
import type { MessageMention } from '@/common/records/mention';
import { openExternalUrl, openInlineMention } from '@/src/components/common/open-links';
import { mentionPicture } from '@/src/components/composer/mention/mention-look';
import { openArtifact } from '@/src/components/files/artifact-open';
import { LocalThumbnail } from '@/src/components/files/local-thumbnail';

/** What was sent along with a message and found no place in its words: pictures as pictures, the rest as chips. */
export function MessageAttachments({
  mentions,
  compact = false,
  onOpenFile,
}: {
  mentions: readonly MessageMention[];
  compact?: boolean;
  /**
   * When given, it takes over every press, on pictures and remote addresses too.
   */
  onOpenFile?: (mention: MessageMention) => void;
}) {
  if (mentions.length === 0) return null;
  // Returns the handler for one mention. The caller's own way of opening comes first, then the
  // external opener for remote values, then the inline one, which also needs the type.
  const open = (mention: MessageMention) => () => {
    if (onOpenFile) onOpenFile(mention);
    else if (isRemoteValue(mention.value)) openExternalUrl(mention.value);
    else openInlineMention(mention.type, mention.value);
  };
  return (
    <div className="mt-2 flex flex-wrap items-center gap-1.5">
      {mentions.map((mention) => {
        // The type is part of the key, so two mentions of different types with the same value stay
        // apart.
        const key = `${mention.type}:${mention.value}`;
        // Built before the case is chosen because it serves twice: as the result itself, and as
        // what a thumbnail falls back to.
        const chip = <Attachment key={key} mention={mention} onOpen={open(mention)} />;
        // Only local pictures outside the compact form become thumbnails. A remote picture stays a
        // chip, and compact turns everything into chips.
        if (!compact && isImageMention(mention) && !isRemoteValue(mention.value)) {
          // Whoever presses a picture wants to see it, and not where it lies.
          const look = onOpenFile
            ? open(mention)
            : () => void openArtifact({ href: mention.value, local: true });
          const { value: path, label } = mention;
          return <LocalThumbnail key={key} path={path} alt={label} onOpen={look} fallback={chip} />;
        }
        return chip;
      })}
    </div>
  );
}

function Attachment({ mention, onOpen }: { mention: MessageMention; onOpen: () => void }) {
  // Shared by both forms below, so a chip reads the same whether or not it can be pressed. A
  // mention without a label shows its value instead.
  const content = (
    <>
      {mentionPicture(mention)}
      <span className="truncate">{mention.label || mentionValueProper(mention.value)}</span>
      {/* Gives way before the name does. */}
      {mention.note?.trim() ? (
        <span className="shrink-[999] truncate text-faint">{mention.note.trim()}</span>
      ) : null}
    </>
  );
  const look =
    'inline-flex h-7 min-w-0 max-w-72 items-center gap-1.5 rounded-md border bg-surface px-2 text-xs';
  // What can't be opened becomes a plain span, which takes no keyboard focus and promises no
  // action; onOpen is then unused.
  if (!isOpenable(mention)) return <span className={look}>{content}</span>;
  return (
    <button
      type="button"
      title={mentionValueProper(mention.value)}
      onClick={onOpen}
      className={`bm-focus ${look} hover:border-input hover:bg-raised`}
    >
      {content}
    </button>
  );
}

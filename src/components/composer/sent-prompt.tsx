'use client';

import type { ReactNode } from 'react';
import { isRecord } from '@/common/daemon/json.pure';
import {
  type ContextTag,
  parseSystemContext,
  readMentionElements,
} from '@/common/mentions/context-block.pure';
import { textPieces } from '@/common/mentions/mention-tokens.pure';
import { cachedAppIcon } from '@/src/components/common/app-icon-cache';
import { cn } from '@/src/components/kit';
import { contextTagIcon, contextTagKind } from './context-tag-look';
import { InlineMentionChip } from './mention/mention-chip';

/** A request that an agent was sent, as its writer sees it: the words with their mentions, and what was pointed at. */
export function SentPrompt({
  content,
  icons,
  isShort = false,
}: {
  content: string;
  /** Of the mentioned applications, by name, as the task's record keeps them. */
  icons?: unknown;
  /** Something else tells the most of it: three lines are enough, and pointing at them shows the rest. */
  isShort?: boolean;
}) {
  const { tags, userText } = parseSystemContext(content);
  const iconOf = (name: string) => {
    const kept = isRecord(icons) && Object.hasOwn(icons, name) ? icons[name] : undefined;
    return typeof kept === 'string' ? kept : cachedAppIcon(name);
  };
  const pieces = textPieces(readMentionElements(userText)).map(({ text, mention }, at): ReactNode => {
    if (!mention) return text;
    // biome-ignore lint/suspicious/noArrayIndexKey: a sent text doesn't change
    return <InlineMentionChip key={at} mention={{ ...mention, icon: iconOf(mention.label) }} />;
  });
  return (
    <>
      {userText ? (
        <p
          title={isShort ? userText : undefined}
          className={cn('whitespace-pre-wrap break-words text-start text-base', isShort && 'line-clamp-3')}
        >
          {pieces}
        </p>
      ) : null}
      <SentTags tags={tags.map((tag) => ({ ...tag, icon: iconOf(tag.label) }))} />
    </>
  );
}

/** What the sender pointed at beside the words. */
export function SentTags({ tags }: { tags: readonly ContextTag[] }) {
  if (tags.length === 0) return null;
  return (
    <ul className="space-y-0.5 text-muted-foreground text-xs">
      {tags.map((tag) => (
        <li key={`${tag.type} ${tag.value}`} title={tag.value} className="flex items-center gap-1.5">
          {contextTagIcon(tag)}
          <span className="truncate">
            {contextTagKind(tag.type)}: {tag.label}
          </span>
        </li>
      ))}
    </ul>
  );
}

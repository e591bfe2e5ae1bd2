'use client';

import type { ReactNode } from 'react';
import { isRecord } from '@/common/daemon/json.pure';
import {
  type ContextTag,
  type ContextTagType,
  parseSystemContext,
  readMentionElements,
} from '@/common/mentions/context-block.pure';
import { textPieces } from '@/common/mentions/mention-tokens.pure';
import { getAppIcon } from '@/src/components/common/app-icon-cache';
import { InlineMentionChip } from '@/src/components/mention/mention-chip';
import { mentionIcon } from '@/src/components/mention/mention-look';

/**
 * The first entry is the word shown before the tag's label, the second the mention type that
 * `mentionIcon` is asked to draw. The Record type makes the compiler demand an entry for each new
 * `ContextTagType`.
 */
const TAGS: Readonly<Record<ContextTagType, [label: string, looksLike: string]>> = {
  folder: ['Folder', 'folder'],
  main_directory: ['Main folder', 'folder'],
  screen: ['Screen', 'application'],
  window: ['Window', 'application'],
  application: ['App', 'application'],
  executable: ['Tool', 'executable'],
  browser_tab: ['Browser tab', 'browser_tab'],
  skill: ['Skill', 'skill'],
};

/** A request that an agent was sent, as its writer sees it: the words with their mentions, and what was pointed at. */
export function SentPrompt({
  content,
  icons,
}: {
  content: string;
  /** Of the mentioned applications, by name, as the task's record keeps them. */
  icons?: unknown;
}) {
  // Splits what was pointed at from what was written; either may be empty, and its part of the
  // output is then left out.
  const { tags, userText } = parseSystemContext(content);
  const iconOf = (name: string) => {
    // `icons` comes as unknown data, so it is checked first. `Object.hasOwn` keeps a mention named
    // "constructor" from finding an inherited property instead of an icon.
    const kept = isRecord(icons) && Object.hasOwn(icons, name) ? icons[name] : undefined;
    // The icon kept with the task goes before the one in this app's cache, which fills in for
    // names the record lacks.
    return typeof kept === 'string' ? kept : getAppIcon(name);
  };
  // Text between mentions stays a plain string and needs no key; a mention becomes a chip with its
  // icon looked up by label.
  const pieces = textPieces(readMentionElements(userText)).map(({ text, mention }, at): ReactNode => {
    if (!mention) return text;
    // biome-ignore lint/suspicious/noArrayIndexKey: a sent text doesn't change
    return <InlineMentionChip key={at} mention={{ ...mention, icon: iconOf(mention.label) }} />;
  });
  return (
    <>
      {userText ? <p className="whitespace-pre-wrap break-words text-base">{pieces}</p> : null}
      {tags.length > 0 ? (
        <ul className="space-y-0.5 text-muted-foreground text-xs">
          {tags.map((tag) => (
            <Tag key={`${tag.type} ${tag.value}`} {...tag} icon={iconOf(tag.label)} />
          ))}
        </ul>
      ) : null}
    </>
  );
}

function Tag({ type, label, value, icon }: ContextTag) {
  // The tag's own type picks the word, while `looksLike` picks the icon: a `screen` tag reads
  // "Screen" and is drawn as an application.
  const [name, looksLike] = TAGS[type];
  return (
    <li title={value} className="flex items-center gap-1.5">
      {mentionIcon({ type: looksLike, label, value, icon })}
      <span className="truncate">
        {name}: {label}
      </span>
    </li>
  );
}

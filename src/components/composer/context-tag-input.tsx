'use client';

import { AppWindow, FolderOpen, Globe, type LucideIcon, Plus, X, Zap } from 'lucide-react';
import { useState } from 'react';
import { fileNameOf } from '@/common/files/path-text.pure';
import type { ContextTag, ContextTagType } from '@/common/mentions/context-block.pure';
import { cachedAppIcon, saveAppIcon } from '@/src/components/common/app-icon-cache';
import { cn, IconButton, Popover, PopoverContent, PopoverTrigger } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { ContextPicker, type ContextSource } from './context-pickers';
import { contextTagIcon, contextTagKind } from './context-tag-look';
import { usePromptInput } from './prompt-input';

/** What the next message points at beside its words. */
export function ContextTags({
  tags,
  onTagsChange,
  className,
}: {
  tags: readonly ContextTag[];
  onTagsChange: (tags: readonly ContextTag[]) => void;
  className?: string;
}) {
  const { focusField } = usePromptInput();
  // This check stands below the hook, which has to run on each render, with or without tags. An
  // empty list draws nothing, not even the list element.
  if (tags.length === 0) return null;
  return (
    <ul aria-label="Context" className={cn('flex flex-wrap gap-1.5', className)}>
      {tags.map((tag) => (
        <li
          key={`${tag.type} ${tag.value}`}
          title={`${contextTagKind(tag.type)}: ${tag.value}`}
          className="flex h-7 items-center gap-1.5 rounded-md border bg-muted pr-1 pl-2 text-xs"
        >
          {contextTagIcon(tag)}
          <span className="max-w-35 truncate">{tag.label}</span>
          <button
            type="button"
            aria-label={`Remove ${tag.label}`}
            onClick={() => {
              // Compares the objects themselves, so `tag` must come from the same `tags` array
              // that is filtered here; a new array goes to the owner and the old one stays as it
              // was.
              onTagsChange(tags.filter((other) => other !== tag));
              // This button goes with it.
              focusField.current?.();
            }}
            className="bm-focus grid size-4.5 place-items-center rounded-full text-muted-foreground hover:text-foreground"
          >
            <X aria-hidden="true" className="size-3" />
          </button>
        </li>
      ))}
    </ul>
  );
}

/**
 * The first entry of a row is both the picker that opens and the React key, so it has to differ
 * from row to row. Folders have no row because they open a dialog of the desktop and not a picker.
 */
const SOURCES: readonly [source: ContextSource, label: string, icon: LucideIcon][] = [
  ['apps', 'App & Tool', AppWindow],
  ['browserTabs', 'Browser Tab', Globe],
  ['skills', 'Agent Skill', Zap],
];

/** Adds to those tags: a folder, a program, a browser tab or a skill, each once. */
export function AddContext({
  tags,
  onTagsChange,
  projectId,
}: {
  tags: readonly ContextTag[];
  onTagsChange: (tags: readonly ContextTag[]) => void;
  projectId?: string;
}) {
  const [open, setOpen] = useState(false);
  // Null shows the list of sources; a value swaps it for that source's picker in the same popover
  // and makes it wider.
  const [source, setSource] = useState<ContextSource | null>(null);
  const { focusField } = usePromptInput();
  // The source is cleared on opening, not on closing: `add` and `addFolder` close through
  // `setOpen` and don't come past here, so the last picker would otherwise still be there the next
  // time.
  const turn = (next: boolean) => {
    setOpen(next);
    if (next) setSource(null);
  };
  const add = (tag: ContextTag) => {
    setOpen(false);
    // Kept under the label, where `contextTagIcon` looks for tags that carry no icon. An icon
    // already cached for that label stays. This comes before the check for duplicates, so picking
    // a tag again can still fill the cache.
    if (tag.icon && !cachedAppIcon(tag.label)) saveAppIcon(tag.label, tag.icon);
    // Type and value together make a tag the same, as they do in the key of `ContextTags`; the
    // label doesn't count. Picking the folder `/a/b` twice calls `onTagsChange` once, while a
    // skill with the value `/a/b` would still be added.
    if (!tags.some(({ type, value }) => type === tag.type && value === tag.value))
      onTagsChange([...tags, tag]);
  };
  const addFolder = async () => {
    setOpen(false);
    const desktop = desktopApi();
    // A missing desktop, a failed dialog and an answer of null all end as `{}`, so that `path` is
    // undefined and the next line stops before anything is approved or added.
    const { path, name } = (await desktop?.selectFolder().catch(() => null)) ?? {};
    if (!path) return;
    // Its files can be mentioned from now on.
    await desktop?.collabApproveDirectory(path).catch(() => {});
    // Also reached when the approval failed, since its error is swallowed. An empty name falls
    // back to one taken from the path.
    add({ type: 'folder', label: name || fileNameOf(path), value: path });
  };
  return (
    <Popover open={open} onOpenChange={turn}>
      <PopoverTrigger asChild>
        <IconButton size="tool" label="Add context">
          <Plus aria-hidden="true" />
        </IconButton>
      </PopoverTrigger>
      <PopoverContent
        side="top"
        aria-label="Add context"
        className={source ? 'w-80 p-0' : 'w-48 p-1'}
        onCloseAutoFocus={() => {
          // Whoever pressed something else on the page is there.
          if (document.activeElement === document.body) focusField.current?.();
        }}
      >
        {source ? (
          <ContextPicker
            source={source}
            projectId={projectId}
            onPick={({ type, ...item }) => add({ type: type as ContextTagType, ...item })}
          />
        ) : (
          <>
            <Entry label="Select Folder" icon={FolderOpen} onClick={addFolder} />
            {SOURCES.map(([name, label, icon]) => (
              <Entry key={name} label={label} icon={icon} onClick={() => setSource(name)} />
            ))}
          </>
        )}
      </PopoverContent>
    </Popover>
  );
}

const Entry = ({
  label,
  icon: Icon,
  onClick,
}: {
  label: string;
  icon: LucideIcon;
  /**
   * `unknown` lets `addFolder` be passed although it returns a promise; nobody waits for it.
   */
  onClick: () => unknown;
}) => (
  <button
    type="button"
    onClick={onClick}
    className="flex w-full items-center gap-2 rounded-sm px-2 py-1.5 text-left text-sm outline-none hover:bg-accent focus-visible:bg-accent"
  >
    <Icon aria-hidden="true" className="size-4 text-muted-foreground" />
    {label}
  </button>
);

/*
 * Gives a context tag its readable kind and its picture, both by looking up the tag's type in one
 * table.
 */
import type { ContextTag, ContextTagType } from '@/common/mentions/context-block.pure';
import { cachedAppIcon } from '@/src/components/common/app-icon-cache';
import { mentionPicture } from './mention/mention-look';

/**
 * The second entry is the type handed to `mentionPicture`, so a `main_directory` is drawn like a
 * `folder`.
 */
const LOOKS: Readonly<Record<ContextTagType, [name: string, like: string]>> = {
  folder: ['Folder', 'folder'],
  main_directory: ['Main folder', 'folder'],
  screen: ['Screen', 'application'],
  window: ['Window', 'application'],
  application: ['App', 'application'],
  executable: ['Tool', 'executable'],
  browser_tab: ['Browser tab', 'browser_tab'],
  skill: ['Skill', 'skill'],
};

/** "Folder", "App": what kind of thing a tag points at. */
export const contextTagKind = (type: ContextTagType) => LOOKS[type][0];

/**
 * The cache is asked only when the tag's own icon is undefined.
 */
export const contextTagIcon = ({ type, label, value, icon = cachedAppIcon(label) }: ContextTag) =>
  mentionPicture({ type: LOOKS[type][1], label, value, icon });

/*
 * Picks an icon and a colour for a file from the ending of its name. FAMILIES groups the
 * extensions by kind, and BY_EXTENSION flattens these groups once, when the module loads, so that
 * each later lookup is a single map read. getFileIcon sends folders to FolderGlyph and files
 * through getFileExtensionIcon, which falls back to a plain grey file for an ending that no family
 * lists.
 */
import {
  Database,
  File,
  FileArchive,
  FileBraces,
  FileCode,
  FileHeadphone,
  FileImage,
  FilePlay,
  FileSpreadsheet,
  FileText,
  Folder,
  FolderOpen,
  Globe,
  type LucideIcon,
  Presentation,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { extensionOf } from '@/common/files/extensions.pure';

/** Hues that stay readable on light and dark ground. */
const HUE = {
  blue: 'light-dark(oklch(0.55 0.16 255), oklch(0.74 0.12 255))',
  red: 'light-dark(oklch(0.57 0.17 25), oklch(0.75 0.13 22))',
  green: 'light-dark(oklch(0.54 0.13 152), oklch(0.76 0.13 152))',
  violet: 'light-dark(oklch(0.54 0.17 295), oklch(0.76 0.12 295))',
  orange: 'light-dark(oklch(0.58 0.13 55), oklch(0.79 0.12 65))',
  pink: 'light-dark(oklch(0.57 0.17 350), oklch(0.77 0.12 350))',
  cyan: 'light-dark(oklch(0.54 0.1 215), oklch(0.77 0.1 210))',
  grey: 'var(--bm-text-tertiary)',
};

/**
 * Extensions are written in one string, parted by exactly one space, and must have the form that
 * extensionOf returns, or they are never found. An extension listed in two rows would take the
 * icon of the later row, as the map keeps the last entry for a key.
 */
const FAMILIES: [icon: LucideIcon, color: string, extensions: string][] = [
  [FileImage, HUE.blue, 'png jpg jpeg gif webp svg bmp ico avif heic heif tif tiff'],
  [FileText, HUE.red, 'pdf'],
  [FileSpreadsheet, HUE.green, 'csv tsv xlsx xls ods numbers'],
  [Presentation, HUE.orange, 'ppt pptx key odp'],
  [FileText, HUE.blue, 'doc docx odt rtf pages'],
  [FileText, HUE.violet, 'md markdown mdx'],
  [FileText, HUE.grey, 'txt log'],
  [Globe, HUE.orange, 'html htm'],
  [FileBraces, HUE.orange, 'json yaml yml toml xml'],
  [Database, HUE.cyan, 'sql sqlite db'],
  [
    FileCode,
    HUE.cyan,
    'ts tsx js jsx mjs cjs py go rs rb java kt swift c cpp h hpp cs php sh bash zsh css scss vue svelte',
  ],
  [FilePlay, HUE.pink, 'mp4 webm mov avi mkv m4v'],
  [FileHeadphone, HUE.violet, 'mp3 wav ogg flac m4a aac'],
  [FileArchive, HUE.grey, 'zip gz tar dmg rar 7z'],
];

/**
 * One entry per extension: the row 'csv tsv xlsx …' becomes csv, tsv, xlsx and so on, each with
 * the spreadsheet icon and green.
 */
const BY_EXTENSION = new Map(
  FAMILIES.flatMap(([icon, color, extensions]) =>
    extensions.split(' ').map((extension) => [extension, { icon, color }] as const),
  ),
);

/** The mark of a file by its name, or of a folder. */
export function getFileIcon(name: string, isFolder = false, isOpen = false, size = 16): ReactNode {
  // Asked before the name is looked at, so a folder called "backup.zip" still looks like a folder.
  if (isFolder) return <FolderGlyph size={size} open={isOpen} />;
  const { icon: Icon, color } = getFileExtensionIcon(name);
  return <Icon aria-hidden="true" size={size} strokeWidth={1.75} color={color} className="shrink-0" />;
}

/** The same mark for a place that draws it itself: its sign, its colour, and a ground to stand on. */
function getFileExtensionIcon(name: string): { icon: LucideIcon; color: string; bgColor: string } {
  const { icon, color } = BY_EXTENSION.get(extensionOf(name)) ?? { icon: File, color: HUE.grey };
  // The colour goes in as CSS text, so a light-dark() pair or a variable is resolved by the
  // browser and the ground follows the theme.
  return { icon, color, bgColor: `color-mix(in oklab, ${color} 14%, transparent)` };
}

/** Folders look alike wherever they are shown. */
export function FolderGlyph({ size = 16, open = false }: { size?: number; open?: boolean }) {
  const Icon = open ? FolderOpen : Folder;
  return (
    <Icon
      aria-hidden="true"
      size={size}
      strokeWidth={1.5}
      color={HUE.blue}
      fill="light-dark(oklch(0.86 0.07 240), oklch(0.5 0.08 245))"
      className="shrink-0"
    />
  );
}

/*
 * Draws the icon of an application from its name. A picture known for the name comes first, then a
 * built-in drawing for its kind, and otherwise nothing is drawn. The drawings are made once when
 * the module loads and are shared by every icon shown, so the small path helpers must be defined
 * before the table that calls them. Each drawing uses a 32 by 32 grid and is scaled to the size
 * asked for.
 */
import type { ReactNode } from 'react';
import { cn } from '@/src/components/kit';
import { getResolvedIconDataUrl, getResolvedIconKey } from './resolved-apps';

/**
 * An outline in the 32 by 32 grid, with round ends and joins. The width is in grid units: 2 is
 * drawn as 1 pixel in an icon of 16 pixels.
 */
const line = (d: string, color = '#fff', width = 2) => (
  <path d={d} fill="none" stroke={color} strokeWidth={width} strokeLinecap="round" strokeLinejoin="round" />
);
/**
 * A filled shape without an outline, white unless told otherwise.
 */
const fill = (d: string, color = '#fff') => <path d={d} fill={color} />;

/**
 * A sheet with its top right corner cut, shared by the PDF and document drawings. From 10,7 it
 * runs right to 18,7, slants to 23,12, goes down to 23,25, back to 10,25 and closes.
 */
const PAGE = 'M10 7h8l5 5v13H10z';

/** A drawing per kind of application, on a tile of its colour. */
const ICONS: Record<string, [tile: string, drawing: ReactNode]> = {
  preview: [
    '#3b82c4',
    <>
      {line('M6 16c5-8 15-8 20 0-5 8-15 8-20 0z')}
      <circle cx="16" cy="16" r="3.2" fill="#fff" />
    </>,
  ],
  numbers: [
    '#2f9e58',
    <>
      {fill('M8 17h4v7H8z')}
      {fill('M14 12h4v12h-4z')}
      {fill('M20 8h4v16h-4z')}
    </>,
  ],
  pages: ['#e08a1e', line('M19 7 9 20l-1 5 4-3L23 10z')],
  keynote: ['#2b7bd6', line('M6 10h20M16 10v11M11 25h10')],
  'vs-code': ['#2a7fc9', line('M21 7 8 18.5 6 17v-2l2-1.5L21 25l4-2V9z')],
  cursor: ['#7357d8', fill('m10 7 14 9-6 1.5-3 6z')],
  iterm2: [
    '#24292f',
    <>
      {line('m8 11 4 5-4 5', '#3ddc84')}
      {line('M15 21h8', '#3ddc84')}
    </>,
  ],
  terminal: [
    '#24292f',
    <>
      {line('m8 11 4 5-4 5')}
      {line('M15 21h8')}
    </>,
  ],
  finder: [
    '#2f8fe0',
    <>
      {line('M12 11v3M20 11v3')}
      {line('M10 20c4 3 8 3 12 0')}
    </>,
  ],
  safari: [
    '#2f8fe0',
    <>
      <circle cx="16" cy="16" r="9" fill="#fff" />
      {fill('m21 11-3.5 6.5-3-3z', '#e5484d')}
      {fill('m11 21 3.5-6.5 3 3z', '#9aa4b0')}
    </>,
  ],
  chrome: [
    '#fff',
    <>
      {fill('M16 16 8.2 11.5A9 9 0 0 1 23.8 11.5z', '#e5484d')}
      {fill('M16 16V25A9 9 0 0 1 8.2 11.5z', '#30a46c')}
      {fill('M16 16l7.8-4.5A9 9 0 0 1 16 25z', '#ffc53d')}
      <circle cx="16" cy="16" r="4.4" fill="#3e7bfa" stroke="#fff" strokeWidth="1.5" />
    </>,
  ],
  xcode: [
    '#2b7bd6',
    <>
      <rect x="6" y="6" width="20" height="20" rx="4" fill="#fff" fillOpacity="0.25" />
      {line('m11 21 10-10M11 11l10 10')}
    </>,
  ],
  figma: [
    '#26221f',
    <>
      <circle cx="12.5" cy="10" r="3.5" fill="#f24e1e" />
      <circle cx="19.5" cy="10" r="3.5" fill="#ff7262" />
      <circle cx="12.5" cy="17" r="3.5" fill="#a259ff" />
      <circle cx="19.5" cy="17" r="3.5" fill="#1abcfe" />
      <circle cx="12.5" cy="24" r="3.5" fill="#0acf83" />
    </>,
  ],
  browser: [
    '#4b6bd6',
    line('M16 7a9 9 0 1 0 0 18 9 9 0 0 0 0-18zM7 16h18M16 7c-6 6-6 12 0 18M16 7c6 6 6 12 0 18', '#fff', 1.6),
  ],
  code_editor: ['#3f4753', line('m12 11-5 5 5 5M20 11l5 5-5 5M18 9l-4 14', '#fff', 1.8)],
  image_viewer: [
    '#2e9aa8',
    <>
      {line('M7 9h18v14H7z')}
      {line('m8 21 6-6 4 4 3-3 4 4')}
    </>,
  ],
  pdf_viewer: [
    '#d63f3a',
    <>
      {line(PAGE, '#fff', 1.6)}
      <text x="16.5" y="21.5" fill="#fff" fontSize="6" fontWeight="bold" textAnchor="middle">
        PDF
      </text>
    </>,
  ],
  spreadsheet: ['#2f9e58', line('M8 9h16v14H8zM8 14h16M8 18.5h16M14 9v14', '#fff', 1.7)],
  presentation: ['#d9822b', line('M7 8h18v12H7zM16 20v4M12 25h8')],
  document_editor: [
    '#3b6fd1',
    <>
      {line(PAGE)}
      {line('M13 15h7M13 18h7M13 21h4', '#fff', 1.6)}
    </>,
  ],
};
// Lets both keys share one drawing. It has to follow the table, since it reads an entry from it; a
// change to the finder drawing changes this one too.
ICONS.file_manager = ICONS.finder!;

/** The picture of an application: its own where this computer has it, else a drawing of its kind. */
export function getAppIcon(name: string | null | undefined, size = 16, className?: string): ReactNode {
  // A missing or empty name gives null, so callers can place the result directly in their markup.
  // The same null comes back for a name with neither picture nor drawing, so a caller that always
  // needs an icon must bring its own fallback.
  if (!name) return null;
  // The picture is looked up by the name as given and wins over a drawing, even for kinds the
  // table has.
  const picture = getResolvedIconDataUrl(name);
  if (picture) {
    return (
      // biome-ignore lint/performance/noImgElement: a data address
      <img
        src={picture}
        alt=""
        width={size}
        height={size}
        draggable={false}
        className={cn('shrink-0 rounded-[22%]', className)}
      />
    );
  }
  // Tries the resolved key first, then the name itself, and takes the first that is in the table.
  // If no key is resolved, "finder" still finds its drawing, while "Finder" does not, as the match
  // is exact. Object.hasOwn keeps out names such as "constructor", which a plain lookup would find
  // on the object's prototype.
  const key = [getResolvedIconKey(name), name].find((known) => known && Object.hasOwn(ICONS, known));
  const icon = key && ICONS[key];
  if (!icon) return null;
  // The tile colour fills the rounded square, and the drawing is laid over it. The order in the
  // markup matters, because SVG paints later elements on top.
  const [tile, drawing] = icon;
  return (
    <svg
      aria-hidden="true"
      width={size}
      height={size}
      viewBox="0 0 32 32"
      className={cn('shrink-0', className)}
    >
      <rect width="32" height="32" rx="7" fill={tile} />
      {drawing}
    </svg>
  );
}

/*
 * Draws a folder as inline SVG with a small coloured mark at its lower right. A status is looked
 * up in one table for its mark and colour; the mark then picks the folder outline that leaves room
 * for it, and the shape drawn into that room. Outline and mark share one 24 by 24 grid, so moving
 * one means checking the other. The type of statuses and the list of them both come from the same
 * table.
 */
import type { SVGProps } from 'react';

/**
 * Colours the folder itself, whatever the status; the mark brings its own colour.
 */
const OUTLINE = '#64748B';

type Mark = 'dot' | 'code' | 'envelope' | 'page';

/** The folder stops short of its lower right corner, where the mark stands. */
const FOLDER: Record<Mark, string> = {
  dot: 'M14 20H4a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h3.9a2 2 0 0 1 1.69.9l.81 1.2a2 2 0 0 0 1.67.9H20a2 2 0 0 1 2 2v6',
  code: 'M11 20H4a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h3.9a2 2 0 0 1 1.69.9l.81 1.2a2 2 0 0 0 1.67.9H20a2 2 0 0 1 2 2v4',
  envelope:
    'M11 20H4a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h3.9a2 2 0 0 1 1.69.9l.81 1.2a2 2 0 0 0 1.67.9H20a2 2 0 0 1 2 2v4',
  page: 'M12 20H4a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h3.9a2 2 0 0 1 1.69.9l.81 1.2a2 2 0 0 0 1.67.9H20a2 2 0 0 1 2 2v2.5',
};

/**
 * The last return draws the page and asks for no name, so a further `Mark` needs a branch above
 * it, besides the outline that the type of `FOLDER` demands.
 */
function drawMark(mark: Mark, color: string) {
  const line = { stroke: color, strokeWidth: 1.5 };
  // Filled, with the stroke it would inherit from the `svg` turned off. It reaches from x 16 to
  // 22, while the folder's lower edge ends at 14, or 15 with its round cap, which leaves a gap of
  // one.
  if (mark === 'dot') return <circle cx="19" cy="19" r="3" fill={color} stroke="none" />;
  if (mark === 'code')
    return <path d="m15.5 15-2 2.5 2 2.5M21 15l2 2.5-2 2.5M19.2 14.2l-1.9 6.6" {...line} />;
  if (mark === 'envelope') return <path d="M14 15h9v6.5h-9zM14 15.5l4.5 3.5 4.5-3.5" {...line} />;
  return <path d="M15 13.5h4.5l3 3V22H15zM19.5 13.5v3h3" {...line} />;
}

/**
 * `as const` keeps the names literal for `FolderStatus`, and `satisfies` still checks each mark
 * and colour without widening them to plain strings.
 */
const STATUS = {
  idle: { mark: 'dot', color: '#71717A' },
  good: { mark: 'dot', color: '#16A34A' },
  failed: { mark: 'dot', color: '#F87171' },
  'code-orange': { mark: 'code', color: '#EA580C' },
  'code-violet': { mark: 'code', color: '#8B5CF6' },
  'code-red': { mark: 'code', color: '#F87171' },
  'code-sky': { mark: 'code', color: '#0EA5E9' },
  envelope: { mark: 'envelope', color: '#F87171' },
  page: { mark: 'page', color: '#64748B' },
} as const satisfies Record<string, { mark: Mark; color: string }>;

export type FolderStatus = keyof typeof STATUS;

/**
 * In the order in which they are written above. The cast is needed because `Object.keys` is typed
 * as plain strings.
 */
export const FOLDER_STATUSES = Object.keys(STATUS) as FolderStatus[];

/** A folder whose mark at the lower right tells its state. */
export function FolderStatusIcon({ status, ...rest }: SVGProps<SVGSVGElement> & { status: FolderStatus }) {
  const { mark, color } = STATUS[status];
  return (
    <svg
      aria-hidden="true"
      xmlns="http://www.w3.org/2000/svg"
      width="24"
      height="24"
      viewBox="0 0 24 24"
      fill="none"
      stroke={OUTLINE}
      strokeWidth="2"
      strokeLinecap="round"
      strokeLinejoin="round"
      {...rest}
    >
      <path d={FOLDER[mark]} />
      {drawMark(mark, color)}
    </svg>
  );
}

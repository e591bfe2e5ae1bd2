/*
 * Lays out one connected account as a card: icon, title, status pill and remove button on top,
 * free text in the middle, buttons at the foot. It holds no state and decides nothing itself; the
 * caller passes finished nodes and gets a call back when removal is asked for. The grid class
 * beside it gives such cards columns at least 19rem wide.
 */
import { Trash2 } from 'lucide-react';
import type { ReactNode } from 'react';
import type { Toolkit } from '@/common/records/connection';
import { Card, IconButton, StatusPill, type Tone } from '@/src/components/kit';
import { ToolkitIcon } from './connection-mark';

/** One account at another company: which, how it is, and what can be done about it. */
export function AccountCard({
  toolkit,
  title,
  badge,
  removeLabel,
  removeHint,
  onRemove,
  actions,
  children,
}: {
  toolkit: Toolkit;
  title: string;
  badge: { label: ReactNode; tone: Tone };
  removeLabel: string;
  /**
   * Shorter text for the button's tooltip. Without it the tooltip repeats `removeLabel`, which
   * stays the accessible name either way.
   */
  removeHint?: string;
  onRemove: () => void;
  actions: ReactNode;
  children: ReactNode;
}) {
  return (
    <Card className="flex flex-col p-4" role="group" aria-label={title}>
      <header className="flex items-center gap-3">
        <ToolkitIcon toolkit={toolkit} />
        <h2 className="min-w-0 flex-1 truncate font-medium">{title}</h2>
        <StatusPill {...badge} className="[&_svg]:size-3" />
        <IconButton size="xs" title={removeHint ?? removeLabel} label={removeLabel} onClick={onRemove}>
          <Trash2 aria-hidden="true" />
        </IconButton>
      </header>
      <div className="mt-3 flex-1 space-y-0.5 text-muted-foreground text-sm">{children}</div>
      <footer className="mt-3 flex gap-2">{actions}</footer>
    </Card>
  );
}

/** As many cards beside one another as there is room for. */
export const CARD_GRID = 'grid grid-cols-[repeat(auto-fill,minmax(19rem,1fr))] gap-3';

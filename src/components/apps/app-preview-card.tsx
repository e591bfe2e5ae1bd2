/*
 * Draws an app as a card with its thumbnail on top and a narrow bar below for kind, name, age and
 * controls. AppPreviewCard only shows, while AppCard wraps it and lays a transparent button over
 * the whole of it. Controls passed to AppCard are raised above that button, so they take their own
 * presses instead of opening the app.
 */
import type { ReactNode } from 'react';
import { appTypeMeta } from '@/common/apps/app-types.pure';
import type { AppRecord } from '@/common/records/app';
import { Ago } from '@/src/components/common/ago';

import { AppTypeIcon } from '@/src/components/common/app-type-icon';
import { cn } from '@/src/components/kit';
import { AppThumbnail } from './app-thumbnail';

/**
 * An empty name counts as none, so the visible name and the label of the button both read
 * "Untitled app".
 */
const nameOf = ({ name }: AppRecord) => name || 'Untitled app';

/** An app among others: how it looks, of what kind it is, and when it last changed. */
export function AppPreviewCard({
  app,
  allowLive,
  className,
  children,
}: {
  app: AppRecord;
  /**
   * Handed to the thumbnail, which loads the app's page only when this is true.
   */
  allowLive: boolean;
  className?: string;
  /** Controls at its end. */
  children?: ReactNode;
}) {
  const { type, framework, updatedAt } = app;
  // Both follow from type and framework together. The label is shown only as the title of the
  // small icon, and the accent's tint is its background.
  const { label, accent } = appTypeMeta(type, framework);
  return (
    <div className={cn('min-w-0 overflow-hidden rounded-lg border bg-raised', className)}>
      <AppThumbnail app={app} allowLive={allowLive} className="aspect-16/10 w-full rounded-none border-0" />
      <div className="@container flex h-10 items-center gap-2 border-t px-2.5">
        <span
          title={label}
          className="grid size-5 shrink-0 place-items-center rounded-sm"
          style={{ background: accent.tint }}
        >
          <AppTypeIcon type={type} framework={framework} size={12} />
        </span>
        <span className="min-w-0 flex-1 truncate font-medium">{nameOf(app)}</span>
        {/* Where there is little room, it is the name's. */}
        <span className="@max-[14rem]:hidden shrink-0 text-faint text-xs">
          <Ago at={updatedAt} />
        </span>
        {children}
      </div>
    </div>
  );
}

/** The same to be pressed. */
export function AppCard({
  verb,
  onSelect,
  className,
  children,
  ...card
}: {
  app: AppRecord;
  allowLive: boolean;
  /** What a press does, as in "Open Shop". */
  verb: string;
  /**
   * Runs on a press anywhere on the card except on its raised controls.
   */
  onSelect: () => void;
  className?: string;
  children?: ReactNode;
}) {
  // The button has no content of its own, so this text is both its tooltip and its name for screen
  // readers. With the verb "Open" and an app named "Shop" it reads "Open Shop".
  const title = `${verb} ${nameOf(card.app)}`;
  return (
    <div className={cn('group relative', className)}>
      <AppPreviewCard {...card} className="transition-colors group-hover:border-input">
        {children ? <span className="relative z-10 -mr-1.5">{children}</span> : null}
      </AppPreviewCard>
      <button
        type="button"
        title={title}
        aria-label={title}
        onClick={onSelect}
        className="bm-focus absolute inset-0 rounded-lg"
      />
    </div>
  );
}

import type { ComponentProps, ReactNode } from 'react';
import { cn } from './cn';
import { ErrorNote } from './error-note';

/** A bordered surface; with `onClick` the whole card is one button. */
export function Card({
  accent,
  onClick,
  className,
  children,
  ...rest
}: Omit<ComponentProps<'div'>, 'onClick'> & { accent?: 'attention'; onClick?: () => void }) {
  const look = cn(
    'block w-full rounded-lg border bg-surface text-left',
    accent === 'attention' && 'border-(--bm-warning-dot)/45 bg-(--bm-warning-dot)/6',
    onClick && 'bm-focus transition-colors hover:border-input hover:bg-raised',
    className,
  );
  if (onClick) {
    return (
      <button type="button" onClick={onClick} className={look} {...(rest as ComponentProps<'button'>)}>
        {children}
      </button>
    );
  }
  return (
    <div className={look} {...rest}>
      {children}
    </div>
  );
}

const CHIP = {
  failed: 'border-danger/30 bg-danger/8 text-danger',
  attention: 'border-warning/30 bg-warning/8 text-warning',
};

export function Chip({
  icon,
  tone,
  quiet = false,
  className,
  children,
  ...rest
}: ComponentProps<'span'> & { icon?: ReactNode; tone?: keyof typeof CHIP; quiet?: boolean }) {
  return (
    <span
      className={cn(
        "inline-flex h-5.5 min-w-0 max-w-full items-center gap-1 rounded-sm border px-1.5 text-muted-foreground text-xs [&_svg:not([class*='size-'])]:size-3 [&_svg]:shrink-0",
        quiet ? 'border-transparent bg-transparent px-0' : 'bg-surface',
        tone && CHIP[tone],
        className,
      )}
      {...rest}
    >
      {icon}
      <span className="truncate">{children}</span>
    </span>
  );
}

/** Names, ids and commands, in the face of code. */
export function Mono({ className, ...rest }: ComponentProps<'span'>) {
  return <span className={cn('font-mono text-[0.92em]', className)} {...rest} />;
}

/** A path or address on one line. Where room is short it loses its beginning: its end says most. */
export function PathText({ className, children, ...rest }: ComponentProps<'span'>) {
  return (
    // Not "truncate", which cuts off the end in whichever direction a text is written.
    <span
      dir="rtl"
      className={cn('block min-w-0 overflow-hidden text-ellipsis whitespace-nowrap text-left', className)}
      {...rest}
    >
      <bdi>{children}</bdi>
    </span>
  );
}

/** Holds the place of what is still loading; give it the size of the thing. */
export function Skeleton({ className, ...rest }: ComponentProps<'div'>) {
  return <div aria-hidden="true" className={cn('animate-pulse rounded-md bg-muted', className)} {...rest} />;
}

export function PanelCaption({ className, ...rest }: ComponentProps<'p'>) {
  return <p className={cn('text-faint text-xs', className)} {...rest} />;
}

export interface PanelFailure {
  message: string;
}

/** What a panel says about a failed read; nothing when there was no failure. */
export function panelFailure(error: { message?: string } | null | undefined): PanelFailure | null {
  return error ? { message: error.message || 'This couldn’t be loaded.' } : null;
}

export function PanelFailed({ failure, onRetry }: { failure: PanelFailure; onRetry?: () => void }) {
  return (
    <div className="mx-auto w-full max-w-md p-6">
      <ErrorNote reason={failure.message} onRetry={onRetry} />
    </div>
  );
}

/** What an empty list says instead of nothing: why it is empty and what to do about it. */
export function EmptyState({
  icon,
  title,
  children,
  action,
  isPage = false,
  className,
}: {
  icon?: ReactNode;
  title: ReactNode;
  children?: ReactNode;
  action?: ReactNode;
  /** It stands in place of a whole page, which is then called by it. */
  isPage?: boolean;
  className?: string;
}) {
  const Title = isPage ? 'h1' : 'p';
  return (
    <div className={cn('mx-auto flex max-w-sm flex-col items-center px-6 py-12 text-center', className)}>
      {icon ? (
        <div
          aria-hidden="true"
          className="mb-3 grid size-10 place-items-center rounded-lg border bg-surface text-faint [&_svg]:size-5"
        >
          {icon}
        </div>
      ) : null}
      <Title className="font-medium text-base">{title}</Title>
      {children ? <div className="mt-1 text-muted-foreground text-sm">{children}</div> : null}
      {action ? <div className="mt-4 flex gap-2">{action}</div> : null}
    </div>
  );
}

export function Kbd({ className, ...rest }: ComponentProps<'kbd'>) {
  return (
    <kbd
      className={cn(
        'inline-flex h-4.5 min-w-4.5 items-center justify-center rounded-[4px] border bg-surface px-1 font-sans text-2xs text-faint',
        className,
      )}
      {...rest}
    />
  );
}

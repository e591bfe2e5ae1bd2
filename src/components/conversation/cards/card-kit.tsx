'use client';

import { Ban, CircleCheck, CircleX, Clock, ExternalLink, Image, type LucideIcon } from 'lucide-react';
import { type ComponentProps, createContext, Fragment, type ReactNode, useContext, useId } from 'react';
import { recordOf } from '@/common/daemon/json.pure';
import { forgetDrafts } from '@/src/components/common/drafts';
import { isOpenableUrl, openExternalUrl } from '@/src/components/common/open-links';
import { Picture } from '@/src/components/common/picture';
import { useEntered, useWindowState } from '@/src/components/common/use-entered';
import { Button, CopyButton, cn, StatusPill, type Tone, useBusy } from '@/src/components/kit';
import { cardRecords, cardText } from './card-data.pure';
import type { GenUIActionType, GenUICardProps, GenUIState } from './types';

/** What the cards of cloud agents are drawn with. */

const VARIANT = {
  default: 'bg-surface',
  success: 'border-success/30 bg-success/6',
  warning: 'border-(--bm-warning-dot)/45 bg-(--bm-warning-dot)/6',
  danger: 'border-danger/30 bg-danger/6',
  info: 'border-primary/30 bg-primary/5',
};
export type CardVariant = keyof typeof VARIANT;

/** Pictures come from strangers, who learn that somebody looks: one press allows those of a card. */
const Pictures = createContext<{ allowed: boolean; allow: () => void }>({ allowed: false, allow: () => {} });

export function GenUICard({
  variant = 'default',
  answered = false,
  className,
  children,
  ...rest
}: ComponentProps<'section'> & { variant?: CardVariant; answered?: boolean }) {
  const [allowed, setAllowed] = useCardState('pictures', false);
  return (
    <Pictures value={{ allowed, allow: () => setAllowed(true) }}>
      <section
        className={cn(
          '@container wrap-anywhere w-full max-w-[40rem] space-y-3 rounded-lg border px-3.5 py-3',
          VARIANT[variant],
          answered && 'opacity-90',
          className,
        )}
        {...rest}
      >
        {children}
      </section>
    </Pictures>
  );
}

export function GenUICardHeader({
  icon,
  title,
  description,
  badge,
}: {
  icon?: ReactNode;
  title: string;
  description?: string;
  badge?: ReactNode;
}) {
  return (
    <header className="flex gap-2.5">
      {icon ? (
        <span
          aria-hidden="true"
          className="grid h-[1.1875rem] w-4 shrink-0 place-items-center text-muted-foreground [&_svg]:size-4"
        >
          {icon}
        </span>
      ) : null}
      <div className="min-w-0 flex-1">
        <div className="flex flex-wrap items-center gap-x-2 @md:flex-nowrap @md:[&>:not(h2)]:shrink-0">
          <h2 className="min-w-0 font-semibold">{title}</h2>
          {badge}
        </div>
        {description ? (
          <p className="mt-0.5 text-muted-foreground">
            <InlineMarkdown text={description} />
          </p>
        ) : null}
      </div>
    </header>
  );
}

export const GenUIActions = ({ className, ...rest }: ComponentProps<'div'>) => (
  <div className={cn('flex flex-wrap items-center gap-1.5 border-t pt-3', className)} {...rest} />
);

const ANSWERED: Readonly<Record<string, [label: string, icon: LucideIcon, tone: string]>> = {
  approve: ['Approved', CircleCheck, 'text-success'],
  submit: ['Submitted', CircleCheck, 'text-success'],
  select: ['Selected', CircleCheck, 'text-link'],
  execute: ['Executed', CircleCheck, 'text-success'],
  dismiss: ['Dismissed', Ban, 'text-muted-foreground'],
  cancel: ['Cancelled', CircleX, 'text-muted-foreground'],
};

export function GenUICompletedBadge({ state: { action_type: type } }: { state: GenUIState }) {
  const [label, Icon, tone] = Object.hasOwn(ANSWERED, type)
    ? ANSWERED[type]!
    : [type, Clock, 'text-muted-foreground'];
  return <Mark icon={<Icon />} label={label} className={tone} />;
}

/** The colours that agents name, as tones of ours. */
export const TONES: Readonly<Record<string, Tone>> = {
  blue: 'accent',
  green: 'success',
  amber: 'warning',
  red: 'danger',
};

/** A badge that an agent words: some write whole sentences. */
export const OwnBadge = (props: ComponentProps<typeof StatusPill>) => (
  <StatusPill className="h-auto min-h-5 max-w-full shrink whitespace-normal break-words" {...props} />
);

/** A word of state beside a title. */
export const Mark = ({ icon, label, className }: { icon: ReactNode; label: string; className?: string }) => (
  <span className={cn('inline-flex items-center gap-1 font-medium text-2xs [&_svg]:size-3.5', className)}>
    {icon}
    {label}
  </span>
);

const STYLED = /\*\*(?<bold>.+?)\*\*|\*(?<italic>.+?)\*|`(?<code>[^`]+)`/g;

/** A short text with line breaks, bold, italic and code; everything else stays as it was written. */
export function InlineMarkdown({ text }: { text: string }) {
  return text.split('\n').map((line, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a line is its place in the text
    <Fragment key={index}>
      {index > 0 ? <br /> : null}
      {styledParts(line)}
    </Fragment>
  ));
}

function styledParts(line: string): ReactNode[] {
  const parts: ReactNode[] = [];
  let from = 0;
  for (const { 0: match, index, groups } of line.matchAll(STYLED)) {
    const { bold, italic, code } = groups!;
    parts.push(line.slice(from, index));
    if (bold) parts.push(<strong key={index}>{bold}</strong>);
    else if (italic) parts.push(<em key={index}>{italic}</em>);
    else parts.push(<InlineCode key={index}>{code}</InlineCode>);
    from = index + match.length;
  }
  return [...parts, line.slice(from)];
}

export const InlineCode = (props: { children: ReactNode }) => (
  <code className="rounded-[4px] bg-muted px-1 py-px font-mono text-[0.9em]" {...props} />
);

/** Code, output and data, each as it stands. */
export const CardCode = ({ className, ...rest }: ComponentProps<'pre'>) => (
  <pre
    // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls has to scroll by keyboard too
    tabIndex={0}
    className={cn(
      'bm-focus overflow-auto whitespace-pre-wrap rounded-md border bg-sunken px-3 py-2 font-mono text-xs leading-relaxed [font-variant-ligatures:none]',
      className,
    )}
    {...rest}
  />
);

export const Pairs = ({
  pairs,
}: {
  pairs: readonly { at: string; key: string; value: string; copyable?: boolean }[];
}) => (
  <dl className="divide-y">
    {pairs.map(({ at, key, value, copyable }) => (
      <div key={at} className="flex min-h-7 items-center justify-between gap-4 py-1">
        <dt className="max-w-1/2 shrink-0 text-muted-foreground">{key}</dt>
        <dd className="flex min-w-0 items-center gap-1 text-right font-medium">
          <span className="min-w-0">{value}</span>
          {copyable ? <CopyButton iconOnly text={value} label={`Copy ${key}`} /> : null}
        </dd>
      </div>
    ))}
  </dl>
);

/** A table that scrolls sideways when it must. */
export const CardTable = (props: ComponentProps<'table'>) => (
  <div className="overflow-x-auto rounded-md border bg-raised">
    <table
      className="w-full break-words text-left text-xs [&_:is(th,td)]:px-2.5 [&_:is(th,td)]:py-1.5 [&_tbody_tr]:border-t [&_th]:whitespace-nowrap [&_th]:font-medium [&_th]:text-muted-foreground [&_thead]:bg-muted"
      {...props}
    />
  </div>
);

/** Words in a cell: whole sentences get more room than their longest word. */
export const CardCellText = ({ text }: { text: string }) =>
  text.length > 40 ? <span className="block min-w-48">{text}</span> : text;

/** A link of an agent. It opens in the system browser; anything but a web or mail address is only text. */
export function CardLink({
  url,
  children,
  className,
}: {
  url: string;
  children: ReactNode;
  className?: string;
}) {
  if (!isOpenableUrl(url)) return <span className={className}>{children}</span>;
  return (
    <a
      href={url}
      title={url}
      target="_blank"
      rel="noopener noreferrer"
      onClick={(event) => {
        event.preventDefault();
        openExternalUrl(url);
      }}
      className={cn(
        'bm-focus inline-flex items-center gap-1 rounded-sm text-link hover:underline',
        className,
      )}
    >
      {children}
      <ExternalLink aria-hidden="true" className="size-3 shrink-0" />
    </a>
  );
}

export function CardPicture({
  url,
  alt,
  className,
  frame = (picture) => picture,
}: {
  url: string;
  alt: string;
  className?: string;
  /** What stands around the picture once it shows. */
  frame?: (picture: ReactNode) => ReactNode;
}) {
  const { allowed, allow } = useContext(Pictures);
  const own = /^data:image\//i.test(url);
  const address = URL.parse(url);
  if (!own && !/^https?:$/.test(address?.protocol ?? '')) return null;
  if (own || allowed) {
    return frame(
      <Picture
        src={url}
        alt={alt}
        referrerPolicy="no-referrer"
        className={cn('max-w-full rounded-md object-contain', className)}
      />,
    );
  }
  return (
    <Button
      size="xs"
      variant="outline"
      title={url}
      onClick={(event) => {
        event.stopPropagation();
        allow();
      }}
    >
      <Image aria-hidden="true" />
      Show the picture from {address?.host}
    </Button>
  );
}

/** Names the card on show, for what it keeps. */
export const CardId = createContext<string | undefined>(undefined);

const draftsOf = (card: string) => `card ${card} `;

/** Once a card is answered, nothing of what was entered there stays on this computer. */
export const forgetEntries = (card: string) => forgetDrafts(draftsOf(card));

/** How somebody looks at a card. */
export function useCardState<T>(name: string, initial: T) {
  const own = useId();
  return useWindowState(draftsOf(useContext(CardId) ?? own) + name, initial);
}

/** What somebody entered in a card and hasn't sent; never a secret. */
export function useCardEntry<T>(name: string, initial: T) {
  const own = useId();
  const card = useContext(CardId);
  // One without a name of its own can't be told from another when the application starts again.
  return useEntered(draftsOf(card ?? own) + name, initial, card !== undefined);
}

/**
 * What is ticked, in the order of ticking, and what ticks one or takes it back. Until somebody does, it follows the agent,
 * which may still write the card.
 */
export function useTicked(
  name: string,
  ids: readonly string[],
  initial: readonly string[],
): [ticked: readonly string[], toggle: (id: string) => void] {
  const [own, setOwn] = useCardEntry<readonly string[] | null>(name, null);
  const ticked = own?.filter((id) => ids.includes(id)) ?? initial;
  const toggle = (id: string) =>
    setOwn(ticked.includes(id) ? ticked.filter((other) => other !== id) : [...ticked, id]);
  return [ticked, toggle];
}

/** Sends one answer at a time, and tells while one is under way. */
export function useAnswer(onAction: GenUICardProps['onAction']) {
  const card = useContext(CardId);
  const [pending, send] = useBusy(onAction);
  const answer = async (type: GenUIActionType, data: Record<string, unknown> = {}) => {
    if (pending) return false;
    const sent = await send(type, data);
    if (sent && card) forgetEntries(card);
    return sent;
  };
  return { pending, answer };
}

/** Buttons that an agent gives a card. */
export const ownActions = cardRecords({
  id: cardText,
  label: cardText,
  variant: cardText,
  action_data: recordOf,
});

export function OwnActions({
  actions,
  onAction,
}: {
  actions: ReturnType<typeof ownActions>;
  onAction: GenUICardProps['onAction'];
}) {
  const { pending, answer } = useAnswer(onAction);
  return (
    <GenUIActions>
      {actions.map(({ at, id, label, variant, action_data }) => (
        <Button
          key={at}
          size="sm"
          disabled={pending}
          variant={variant === 'destructive' || variant === 'secondary' ? variant : 'default'}
          onClick={() => answer('execute', { action_id: id, ...action_data })}
          title={label}
          className="max-w-full"
        >
          <span className="truncate">{label}</span>
        </Button>
      ))}
    </GenUIActions>
  );
}

'use client';

import { Check, ExternalLink } from 'lucide-react';
import { type ComponentProps, type ReactNode, useState } from 'react';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button, cn, Spinner } from '@/src/components/kit';
import type { RequestAction, RichOptions } from '@/src/components/tasks/ai-requests/request-types';

/** Sends an answer; resolves once it has been delivered or has failed. */
export type Respond = (answer: Record<string, unknown>) => Promise<unknown>;

/** One answer at a time: the controls of a body rest while one is on its way. */
export function useSending(respond: Respond) {
  // Null means idle, and a string names the control whose answer is on its way. Callers that give
  // no name store an empty string, so busy has to compare with null and not test for truth.
  const [sending, setSending] = useState<string | null>(null);
  // Marks the control before the wait begins. It does not refuse an overlapping call itself, so
  // the buttons that use it are disabled through busy.
  const send = async (answer: Record<string, unknown>, control = '') => {
    setSending(control);
    try {
      await respond(answer);
    } finally {
      // Runs after a failure as well, so the controls wake up for another try. A rejection still
      // passes on to whoever called send.
      setSending(null);
    }
  };
  return { send, sending, busy: sending !== null };
}

/**
 * Colours for the answers. A button without a look keeps the default style of the kit's Button.
 */
const LOOK = {
  success: 'bg-(--bm-success-dot)/14 text-success hover:bg-(--bm-success-dot)/22',
  danger: 'bg-(--bm-danger-dot)/13 text-danger hover:bg-(--bm-danger-dot)/20',
  neutral: 'bg-muted text-foreground hover:bg-secondary',
};

/**
 * The spinner takes the place of both icon and text while loading. Loading does not disable the
 * button, so callers pass disabled as well. The remaining props are spread last, which means that
 * a className given by a caller replaces the look's classes instead of adding to them.
 */
export function AnswerButton({
  look,
  loading = false,
  icon,
  children,
  ...rest
}: Omit<ComponentProps<typeof Button>, 'size' | 'variant'> & {
  look?: keyof typeof LOOK;
  loading?: boolean;
  icon?: ReactNode;
}) {
  return (
    <Button size="sm" className={cn(look && LOOK[look])} {...rest}>
      {loading ? (
        <Spinner className="text-inherit" />
      ) : (
        <>
          {icon}
          {children}
        </>
      )}
    </Button>
  );
}

/**
 * A toggle without state of its own: the caller holds the selection and passes picked back in.
 * aria-pressed carries that to assistive technology and also drives the highlighted style, so
 * dropping it would lose both.
 */
export function ChoiceRow({
  picked,
  label,
  description,
  picture,
  ...rest
}: ComponentProps<'button'> & {
  picked: boolean;
  label: string;
  description?: string;
  picture?: { src: string; alt: string };
}) {
  return (
    <button
      type="button"
      aria-pressed={picked}
      className="bm-focus flex w-full items-start gap-2.5 rounded-md border px-3 py-2 text-left hover:bg-accent disabled:opacity-50 aria-pressed:border-primary/60 aria-pressed:bg-primary-soft"
      {...rest}
    >
      <span
        aria-hidden="true"
        className={cn(
          'mt-0.5 grid size-4 shrink-0 place-items-center rounded-[4px] border',
          picked && 'border-primary bg-primary text-primary-foreground',
        )}
      >
        {picked ? <Check className="size-3" strokeWidth={3} /> : null}
      </span>
      {picture ? (
        // biome-ignore lint/performance/noImgElement: a picture of the request
        <img src={picture.src} alt={picture.alt} className="size-10 shrink-0 rounded-sm object-cover" />
      ) : null}
      <span className="min-w-0">
        <span className="block font-medium">{label}</span>
        {description ? <span className="block text-muted-foreground text-xs">{description}</span> : null}
      </span>
    </button>
  );
}

/** The buttons that a request brings with it. */
export function ActionBar({
  options,
  respond,
  more = {},
}: {
  options: RichOptions;
  respond: Respond;
  /**
   * Extra fields for the answer of whichever button is pressed. They are spread last, so a key
   * named action or value in here would replace the button's own. DecisionBody uses this to add
   * its selection.
   */
  more?: Record<string, unknown>;
}) {
  const { send, sending, busy } = useSending(respond);
  const { primary_action: primary, secondary_actions: others = [] } = options;
  // The value doubles as the control's name. With buttons valued "retry" and "skip", pressing the
  // first sets sending to "retry": both are disabled, but only that one shows the spinner.
  const button = (action: RequestAction, look?: keyof typeof LOOK) => (
    <AnswerButton
      key={`${action.type} ${action.value}`}
      look={look}
      disabled={busy}
      loading={busy && sending === action.value}
      onClick={() => send({ action: action.type, value: action.value, ...more }, action.value)}
    >
      {action.label}
    </AnswerButton>
  );
  // Hidden when there are no buttons, so that an empty row takes up no space between its
  // neighbours. A destructive style changes the look of the primary action only; the secondary
  // ones are always neutral.
  return (
    <div className="flex flex-wrap gap-2 empty:hidden">
      {primary ? button(primary, primary.style === 'destructive' ? 'danger' : undefined) : null}
      {others.map((action) => button(action, 'neutral'))}
    </div>
  );
}

/**
 * Opening the link sends no answer, so the request goes on waiting until an action is pressed.
 * Without a URL it renders nothing, which lets the wrapper in AuthBody collapse.
 */
export function LinkButton({ options: { open_url: url, open_url_label: label } }: { options: RichOptions }) {
  if (!url) return null;
  return (
    <Button size="sm" variant="outline" onClick={() => openExternalUrl(url)}>
      <ExternalLink aria-hidden="true" />
      {label ?? 'Open link'}
    </Button>
  );
}

const NOTE = {
  danger: 'border-danger/30 bg-danger/8',
  caution: 'border-warning/30 bg-warning/8',
  success: 'border-success/30 bg-success/8',
  plain: 'bg-muted',
};

export const Note = ({ tone, className, ...rest }: ComponentProps<'div'> & { tone: keyof typeof NOTE }) => (
  <div className={cn('rounded-md border px-3 py-2', NOTE[tone], className)} {...rest} />
);

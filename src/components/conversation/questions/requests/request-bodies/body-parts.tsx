'use client';

import type { ComponentProps, ReactNode } from 'react';
import { GenUIActions } from '@/src/components/conversation/cards/card-kit';
import { CHOICE } from '@/src/components/conversation/questions/questionnaire';
import type { RequestReply } from '@/src/components/conversation/questions/requests/reply';
import type { RichOptions } from '@/src/components/conversation/questions/requests/request-options.pure';
import { Button, cn } from '@/src/components/kit';

/** Gives an answer; while one is on its way no other can be given. */
export function AnswerButton({
  reply: { pressed, send },
  answer,
  name,
  icon,
  disabled = false,
  children,
  ...rest
}: Omit<ComponentProps<typeof Button>, 'name'> & {
  /**
   * Shared by all controls of a request: pressed disables every one of them, and the one whose
   * name equals it shows the loading state.
   */
  reply: RequestReply;
  answer: Record<string, unknown>;
  /** Tells the controls of a request apart. */
  name: string;
  icon?: ReactNode;
}) {
  // The order of the props matters. What a caller passes in rest may replace the size or the click
  // handler, but loading and icon come later and can't be overridden, and disabled is taken out
  // beforehand so that the lock always counts.
  return (
    <Button
      size="sm"
      disabled={disabled || pressed !== null}
      onClick={() => void send(answer, name)}
      {...rest}
      loading={pressed === name}
      icon={icon}
    >
      {children}
    </Button>
  );
}

/**
 * The label encloses the box, so a click on the text or on a picture passed as children toggles it
 * too. The input's props are spread last and can replace the defaults.
 */
export function ChoiceRow({
  label,
  description,
  children,
  ...input
}: ComponentProps<'input'> & { label: string; description?: string }) {
  return (
    <label className={CHOICE}>
      <input
        type="checkbox"
        className="mt-0.5 size-3.5 shrink-0 accent-(--bm-blue) outline-none"
        {...input}
      />
      {children}
      <span className="min-w-0 flex-1">
        <span className="block font-medium">{label}</span>
        {description ? <span className="block text-muted-foreground text-xs">{description}</span> : null}
      </span>
    </label>
  );
}

/**
 * Gives a new list and leaves the old one untouched, so React sees the change. Order is that of
 * picking: taking a out of c, a, b gives c, b, and picking it again gives c, b, a.
 */
export const toggled = (picked: readonly string[], id: string) =>
  picked.includes(id) ? picked.filter((other) => other !== id) : [...picked, id];

/** The buttons that a request brings with it. */
export function ActionBar({
  options: { primary_action: primary, secondary_actions: others },
  reply,
  more,
}: {
  options: RichOptions;
  reply: RequestReply;
  /**
   * Goes into the answer of every button. With selected as c, b, the action go with value x sends
   * action go, value x and selected c, b. It is spread last, so a key named action or value would
   * win.
   */
  more?: Record<string, unknown>;
}) {
  // Avoids an empty row when the request brings no buttons.
  if (!primary && others.length === 0) return null;
  const answer = ({ type, value }: { type: string; value: string }) => ({ action: type, value, ...more });
  return (
    <GenUIActions>
      {primary ? (
        <AnswerButton
          reply={reply}
          answer={answer(primary)}
          name="primary"
          variant={primary.style === 'destructive' ? 'destructive' : 'default'}
          title={primary.label}
          className="max-w-full"
        >
          <span className="truncate">{primary.label}</span>
        </AnswerButton>
      ) : null}
      {others.map((action) => (
        <AnswerButton
          key={action.at}
          reply={reply}
          answer={answer(action)}
          name={action.at}
          variant="secondary"
          title={action.label}
          className="max-w-full"
        >
          <span className="truncate">{action.label}</span>
        </AnswerButton>
      ))}
    </GenUIActions>
  );
}

/**
 * The keys are the tones that Note accepts, so a new tone needs only an entry here.
 */
const NOTE = {
  danger: 'border-danger/30 bg-danger/8',
  caution: 'border-(--bm-warning-dot)/45 bg-(--bm-warning-dot)/8',
  success: 'border-success/30 bg-success/8',
  plain: 'bg-muted',
};

export const Note = ({ tone, className, ...rest }: ComponentProps<'div'> & { tone: keyof typeof NOTE }) => (
  <div className={cn('rounded-md border px-3 py-2', NOTE[tone], className)} {...rest} />
);

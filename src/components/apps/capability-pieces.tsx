'use client';

import { ArrowUp, Check, Plus, Sparkles } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import type { OfferedChannel } from '@/common/records/app-channel';
import { plural } from '@/common/text/title-case.pure';
import { Button, Card, cn, Field, Form, IconButton, Input, Select } from '@/src/components/kit';

/** What the panels about an agent app are put together from. */

/** Puts a request in plain words to the agent that works on the app. */
export type Ask = (text: string) => void;

/**
 * Turns what an owner types into plain sentences for the agent, and draws the sections, notes and
 * chips that stand around such requests. The layout parts are steered from outside: the caller
 * passes open, busy or hasItems and hears of clicks through a callback. The parts that ask keep
 * their text in their own state, refuse it while it is blank, hand it to onAsk and then clear it.
 * Where the sentence goes from there is up to the caller.
 */
const THANKS_MS = 2_000;

/** One line that asks the agent to build something. */
export function AskToBuildInput({ placeholder, onAsk }: { placeholder: string; onAsk?: Ask }) {
  const [text, setText] = useState('');
  const [sent, setSent] = useState(false);
  // While sent is true the button shows a check mark, and after two seconds the arrow comes back.
  // The cleanup stops the timer when the input unmounts. A second request within that time sets
  // true to true, which doesn't run the effect again, so the first timer still ends the mark.
  useEffect(() => {
    if (!sent) return;
    const timer = setTimeout(() => setSent(false), THANKS_MS);
    return () => clearTimeout(timer);
  }, [sent]);
  // This has to stay below the hooks: React needs the same hooks on each render, and onAsk may
  // come or go between two of them.
  if (!onAsk) return null;
  const hint = 'Ask your agent to build this';
  return (
    <Form
      className="flex gap-2"
      onSubmit={() => {
        // Holds for blank text however the submit arrives, not just through the button, which is
        // disabled then.
        if (!text.trim()) return;
        onAsk(text.trim());
        setText('');
        setSent(true);
      }}
    >
      <Input
        aria-label={hint}
        placeholder={placeholder}
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <IconButton type="submit" size="sm" variant="default" label={hint} disabled={!text.trim()}>
        {sent ? <Check aria-hidden="true" /> : <ArrowUp aria-hidden="true" />}
      </IconButton>
    </Form>
  );
}

/** Opens what stands below it. */
export function AddToggle({
  open,
  onToggle,
  label,
  children,
}: {
  /**
   * The parent owns this. A click only reports through onToggle and changes nothing here.
   */
  open: boolean;
  onToggle: () => void;
  label: string;
  children: ReactNode;
}) {
  // The children are mounted only while it is open, so state kept inside them is lost on closing;
  // what has to last belongs in the parent. Turned by 45 degrees, the plus reads as a cross.
  return (
    <div className="flex flex-col items-start gap-2">
      <button
        type="button"
        aria-expanded={open}
        onClick={onToggle}
        className="bm-focus inline-flex items-center gap-1 rounded-sm text-link text-sm hover:underline"
      >
        <Plus
          aria-hidden="true"
          className={cn('size-3.5 transition-transform duration-(--bm-motion-fast)', open && 'rotate-45')}
        />
        {label}
      </button>
      {open ? <div className="flex w-full flex-col gap-2">{children}</div> : null}
    </div>
  );
}

/**
 * With items it shows the children alone. Without items it shows the empty text and still the
 * children, so a control for adding the first one can stand there. With neither items nor an empty
 * text nothing is drawn, and the children go too.
 */
export function CapabilitySection({
  icon,
  title,
  hint,
  empty,
  hasItems,
  children,
}: {
  icon: ReactNode;
  title: string;
  hint?: string;
  /** What stands there while there is nothing. Without it the section goes. */
  empty?: string;
  hasItems: boolean;
  children?: ReactNode;
}) {
  if (!hasItems && !empty) return null;
  return (
    <section aria-label={title} className="min-w-0 space-y-2">
      <header>
        <h3 className="flex items-center gap-2 font-medium [&_svg]:size-4 [&_svg]:text-muted-foreground">
          {icon}
          {title}
        </h3>
        {hint ? <p className="text-faint text-xs">{hint}</p> : null}
      </header>
      {hasItems ? null : <p className="text-muted-foreground text-sm">{empty}</p>}
      {children}
    </section>
  );
}

/**
 * The body stands in a div and not in a paragraph, so it may hold block elements such as lists.
 */
export function InfoNote({ icon, title, body }: { icon: ReactNode; title: string; body: ReactNode }) {
  return (
    <Card className="px-3.5 py-3">
      <p className="flex items-center gap-2 font-medium text-sm [&_svg]:size-4 [&_svg]:text-muted-foreground">
        {icon}
        {title}
      </p>
      <div className="mt-1 text-muted-foreground text-sm">{body}</div>
    </Card>
  );
}

export function ChannelAddChip({
  channel: { label, description, requiredSteps },
  busy,
  onAdd,
}: {
  /**
   * The chip doesn't know which channel it adds; the caller binds the id into onAdd.
   */
  channel: Omit<OfferedChannel, 'id'>;
  busy: boolean;
  onAdd: () => void;
}) {
  // Zero has to be tested first, because it is falsy and would otherwise look like a missing
  // count. So 0 gives "no setup", 3 goes through plural, and a missing count leaves the label
  // alone.
  const steps = requiredSteps === 0 ? 'no setup' : requiredSteps && plural(requiredSteps, 'step');
  return (
    <Button
      variant="outline"
      title={description}
      loading={busy}
      icon={<Plus aria-hidden="true" className="size-3.5" />}
      onClick={onAdd}
      className="h-7 rounded-full border-border px-3 font-normal hover:border-input hover:bg-raised"
    >
      {label}
      {steps ? <span className="text-faint">· {steps}</span> : null}
    </Button>
  );
}

/** When the framework decides anew, and what can depend on it. */
const EVENTS = ['turn.started', 'session.started', 'step.started'];
/**
 * Each phrase is the option's label, its value and a part of the request, so it must read well
 * after the word "resolve".
 */
const CHANGES = [
  'which tools it has',
  'which model it uses',
  'which subagents it can ask',
  'which skills it has',
  'what its instructions say',
];
/**
 * The shown text is also the value, so what a select reports can go into the sentence unchanged.
 */
const options = (values: readonly string[]) => values.map((value) => ({ value, label: value }));

/**
 * The first entry is where a select starts. The ! promises TypeScript that there is one, so the
 * list must not be empty.
 */
const choice = (values: readonly string[]) => values[0]!;

/** What an agent decides in its code, by who is asking and what is happening. */
export function DynamicCapabilitiesCard({ count, onAsk }: { count: number; onAsk?: Ask }) {
  // The fields are kept here and not in the form, so closing the card with the plus and opening it
  // again keeps a half-written rule.
  const [open, setOpen] = useState(false);
  const [when, setWhen] = useState('');
  const [to, setTo] = useState('');
  const [at, setAt] = useState(choice(EVENTS));
  const [change, setChange] = useState(choice(CHANGES));
  // Expects both free texts to be filled, which the form checks before it calls this. With the
  // first choices, "the customer is a VIP" and "expose the discount tool", the agent reads: at
  // "turn.started", resolve which tools it has so that when the customer is a VIP, expose the
  // discount tool.
  const ask = () => {
    onAsk?.(
      `Add a dynamic capability: at "${at}", resolve ${change} so that when ${when.trim()}, ${to.trim()}. Use defineDynamic per Qel's docs.`,
    );
    // Only the free texts are emptied. The event and the kind of change keep their last choice for
    // the next rule.
    setWhen('');
    setTo('');
    setOpen(false);
  };
  return (
    <Card className="px-3.5 py-3">
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="bm-focus flex w-full items-center gap-2 rounded-sm text-left font-medium text-sm"
      >
        <Sparkles aria-hidden="true" className="size-4 text-muted-foreground" />
        <span className="flex-1">Dynamic capabilities</span>
        <Plus
          aria-hidden="true"
          className={cn(
            'size-4 text-faint transition-transform duration-(--bm-motion-fast)',
            open && 'rotate-45',
          )}
        />
      </button>
      <p className="mt-1 text-muted-foreground text-sm">
        {count > 0
          ? `${count} dynamic rule${count === 1 ? '' : 's'} already in code.`
          : "Resolve the model, its tools, subagents, skills or instructions differently depending on who's asking or what's happening — decided in code, not a fixed setting."}
      </p>
      {open ? (
        <Form className="mt-3 grid gap-3 sm:grid-cols-2" onSubmit={() => when.trim() && to.trim() && ask()}>
          <Field label="When">
            {(control) => (
              <Input
                {...control}
                placeholder="e.g. the customer is a VIP"
                value={when}
                onChange={(event) => setWhen(event.target.value)}
              />
            )}
          </Field>
          <Field label="At">
            {(control) => <Select {...control} value={at} onChange={setAt} options={options(EVENTS)} />}
          </Field>
          <Field label="Change">
            {(control) => (
              <Select {...control} value={change} onChange={setChange} options={options(CHANGES)} />
            )}
          </Field>
          <Field label="To">
            {(control) => (
              <Input
                {...control}
                placeholder="e.g. expose the discount tool"
                value={to}
                onChange={(event) => setTo(event.target.value)}
              />
            )}
          </Field>
          <Button
            type="submit"
            size="sm"
            className="justify-self-start"
            disabled={!when.trim() || !to.trim() || !onAsk}
          >
            Ask your agent to build it
          </Button>
        </Form>
      ) : null}
    </Card>
  );
}

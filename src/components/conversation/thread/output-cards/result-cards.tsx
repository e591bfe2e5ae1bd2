'use client';

import { Check, Clock, Copy, type LucideIcon, TriangleAlert, X } from 'lucide-react';
import { type ComponentProps, useEffect, useState } from 'react';
import type { AgentCard, CardVerdict } from '@/common/cards/agent-blocks.pure';
import { useKeptState } from '@/src/components/common/kept-state';
import { isOpenableUrl, openExternalUrl } from '@/src/components/common/open-links';
import { Button, FoldMark } from '@/src/components/kit';
import { CardFrame, type CardTone, Facts } from './card-frame';
import { CardImages } from './card-images';

/**
 * The four values are told apart by position, and ResultCard unpacks them in this order. The third
 * is the heading of the fold, so it suits the verdict: a failed run says 'How far it got' instead
 * of 'What changed'.
 */
const VERDICT: Record<CardVerdict, [icon: LucideIcon, eyebrow: string, section: string, tone: CardTone]> = {
  done: [Check, 'Done', 'What changed', 'passed'],
  partial: [TriangleAlert, 'Partly done', 'What changed', 'attention'],
  waiting: [Clock, 'Waiting on you', 'What this covers', 'primary'],
  failed: [X, "Didn't finish", 'How far it got', 'attention'],
};

/**
 * What the cards of every kind have in common. The object that AgentOutputCard spreads into each
 * of them holds these three props, so a required prop added here has to be added there too.
 */
export interface CardProps {
  card: AgentCard;
  compact?: boolean;
  className?: string;
}

/** How the work ended. */
export function ResultCard({
  card,
  compact,
  className,
  ...place
}: CardProps & Omit<ComponentProps<typeof CardImages>, 'card'>) {
  // The fold starts closed, and its key holds the card's id so that each result folds by itself.
  const [open, setOpen] = useKeptState(`result:${card.id}`, false);
  // A card that gives no verdict is shown as done.
  const [Icon, eyebrow, section, tone] = VERDICT[card.verdict ?? 'done'];
  const { changes = [], facts = [] } = card;
  // Images stand outside the fold and can be seen at once. The button counts changes alone: 3
  // changes and 2 facts read 'What changed 3' on a done card, while 2 facts without changes read
  // 'Details'. With neither there is no button, and an open fold would hold nothing.
  return (
    <CardFrame
      icon={<Icon />}
      tone={tone}
      eyebrow={eyebrow}
      title={card.title}
      text={card.summary}
      compact={compact}
      className={className}
    >
      <CardImages card={card} {...place} className="mt-2" />
      {changes.length + facts.length > 0 ? (
        <button
          type="button"
          aria-expanded={open}
          onClick={() => setOpen(!open)}
          className="bm-focus mt-1.5 flex items-center gap-1 rounded-sm text-muted-foreground text-xs hover:text-foreground"
        >
          {changes.length > 0 ? `${section} ${changes.length}` : 'Details'}
          <FoldMark open={open} className="size-3.5" />
        </button>
      ) : null}
      {open && changes.length > 0 ? (
        <ul className="mt-1.5 list-disc space-y-1 pl-4 text-muted-foreground marker:text-faint">
          {changes.map((change, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a card never changes
            <li key={index} className="break-words">
              {change}
            </li>
          ))}
        </ul>
      ) : null}
      {open && facts.length > 0 ? <Facts facts={facts} /> : null}
    </CardFrame>
  );
}

/** What went wrong, with the one thing that helps. */
export function ErrorCard({ card, ...look }: CardProps) {
  const { action } = card;
  // The action's own command wins; otherwise the message is searched for the word Run, a colon and
  // a text in backticks, so that npm ci quoted this way yields npm ci. Just the action's command
  // gets a code block below, since the other can already be read in the message. Either one can be
  // copied.
  const command = action?.command ?? commandIn(card.message);
  return (
    <CardFrame icon={<TriangleAlert />} tone="attention" title={card.title} text={card.message} {...look}>
      {action?.command ? (
        <code className="mt-2 block overflow-x-auto whitespace-pre rounded-md bg-sunken px-2.5 py-1.5 font-mono text-xs">
          {action.command}
        </code>
      ) : null}
      {isOpenableUrl(action?.url) || command ? (
        <div className="mt-2 flex gap-1.5">
          {isOpenableUrl(action?.url) ? (
            <Button
              variant="outline"
              size="xs"
              title={action.url}
              onClick={() => openExternalUrl(action.url)}
            >
              {action.label}
            </Button>
          ) : null}
          {command ? <CopyCommand command={command} /> : null}
        </div>
      ) : null}
    </CardFrame>
  );
}

/** Brimlet's own reports name the command that helps in the middle of their text. */
const commandIn = (message: string | undefined) => /\bRun: `([^`]+)`/.exec(message ?? '')?.[1];

function CopyCommand({ command }: { command: string }) {
  const [copied, setCopied] = useState(false);
  // Puts the label back after 1.5 seconds, and the cleanup stops the timer if the button goes away
  // sooner. Another click in that time doesn't extend it: copied is already true, so the effect
  // doesn't run again.
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), 1500);
    return () => clearTimeout(timer);
  }, [copied]);
  // The label changes once the browser confirms the write. A refused write is swallowed, which
  // leaves the label as it was and avoids an unhandled rejection.
  const copy = () =>
    navigator.clipboard.writeText(command).then(
      () => setCopied(true),
      () => {},
    );
  const Icon = copied ? Check : Copy;
  return (
    <Button variant="outline" size="xs" onClick={copy}>
      <Icon aria-hidden="true" />
      {copied ? 'Copied' : 'Copy command'}
    </Button>
  );
}

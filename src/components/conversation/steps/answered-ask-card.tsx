'use client';

import { Check, MessageCircleQuestionMark } from 'lucide-react';
import type { ReactNode } from 'react';
import { resolveAppTypeKey } from '@/common/apps/app-types.pure';
import { type AgentAsk, askTitle } from '@/common/cards/agent-blocks.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { AppTypeIcon } from '@/src/components/common/app-type-icon';
import { useKeptState } from '@/src/components/common/kept-state';
import { questionFromAsk, secretDeclined } from '@/src/components/conversation/questions/ask-questions.pure';
import { FoldMark } from '@/src/components/kit';
import type { AskHistoryEntry } from './ask-history.pure';

/**
 * Keyed by every source an answer can have, so a new source doesn't compile until it has a
 * heading.
 */
const ANSWER_HEADING: Record<AskHistoryEntry['answerSource'], string> = {
  recorded: 'Your response',
  context: 'Following message · context only',
  unknown: 'Response',
};

/** A question of the past with what became of it. It can be read, never answered again. */
export function AnsweredAskCard({
  ask,
  answer,
  answerSource = 'context',
}: {
  ask: AgentAsk;
  /**
   * Null means that no reply is linked, and a sentence saying so takes its place.
   */
  answer: string | null;
  /**
   * Without a stated source the answer counts as mere context, so the card doesn't claim a
   * recorded response.
   */
  answerSource?: AskHistoryEntry['answerSource'];
}) {
  // The key holds the ask's id, so cards of different asks fold independently. They start closed.
  const [open, setOpen] = useKeptState(`ask:${ask.id}`, false);
  // A declined secret gets no check mark even when the refusal itself was recorded: the header
  // then says "Past request", while the opened card still shows the refusal under its heading.
  const recorded = answerSource === 'recorded' && answer !== null && !isDeclined(ask, answer);
  // Null for other kinds of asks, which then get the question icon instead of an app's.
  const app = ask.kind === 'create_app' ? resolveAppTypeKey(ask.appType, ask.appFramework) : null;
  // Missing parts leave no stray separator: a name and a framework without a type read as "name ·
  // framework".
  const about = [ask.appName, ask.appType, ask.appFramework].filter(Boolean).join(' · ');
  // Only one of the three is shown; a command wins over a path, and a path over an address.
  const place = ask.command ?? ask.path ?? ask.url;

  return (
    <div className="overflow-hidden rounded-lg border bg-surface">
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="bm-focus flex w-full items-center gap-2.5 px-3 py-2 text-left hover:bg-accent"
      >
        {app ? (
          <AppTypeIcon type={app} className="shrink-0" />
        ) : (
          <MessageCircleQuestionMark aria-hidden="true" className="size-4 shrink-0 text-faint" />
        )}
        <span className="min-w-0 flex-1 truncate text-muted-foreground">{headlineOf(ask)}</span>
        <span className="flex shrink-0 items-center gap-1 text-faint text-xs">
          {recorded ? (
            <>
              <Check aria-hidden="true" className="size-3 text-success" />
              Response recorded
            </>
          ) : (
            'Past request'
          )}
          <span className="sr-only"> View details</span>
        </span>
        <FoldMark open={open} className="size-3.5 shrink-0 text-faint" />
      </button>
      {open ? (
        <div className="space-y-3 border-t px-3 py-3">
          <Section title="Original request">
            <p>{ask.why ?? askTitle(ask)}</p>
            {ask.kind === 'create_app' && about ? <p className="text-muted-foreground">{about}</p> : null}
          </Section>
          {ask.choices?.length ? (
            <Section title="Options offered">
              <ul className="list-disc space-y-0.5 pl-4">
                {ask.choices.map(({ value, label }) => (
                  <li key={value}>{label}</li>
                ))}
              </ul>
            </Section>
          ) : null}
          {place ? (
            <code className="block break-all font-mono text-muted-foreground text-xs">{place}</code>
          ) : null}
          <Section title={ANSWER_HEADING[answerSource]}>
            <p className="whitespace-pre-wrap break-words">{answerOf(ask, answer)}</p>
          </Section>
          <p className="text-faint text-xs">
            Read-only history. Opening this does not run the agent or repeat the action.
          </p>
        </div>
      ) : null}
    </div>
  );
}

function headlineOf(ask: AgentAsk): string {
  const text = ask.appName ?? ask.title ?? ask.why ?? askTitle(ask);
  // Text of exactly 110 characters stays whole. A longer one loses trailing spaces after the cut,
  // so the ellipsis follows a word directly. The class on the element may shorten it further to
  // fit the width.
  return text.length > 110 ? `${beginningOf(text, 110).trimEnd()}…` : text;
}

/**
 * A refusal is recognised by its exact wording, built again from the ask's own label. If that
 * wording changes, refusals stored earlier no longer match: they would count as given secrets, be
 * hidden below, and could show as recorded.
 */
const isDeclined = (ask: AgentAsk, answer: string | null) =>
  ask.kind === 'secret' && answer === secretDeclined(questionFromAsk(ask).freeformLabel);

function answerOf(ask: AgentAsk, answer: string | null): string {
  // This must come before the answer is returned, or the secret itself would appear in the
  // history. A refusal passes through because it holds only the standard wording, and a missing
  // answer goes on to the sentence below.
  if (ask.kind === 'secret' && answer !== null && !isDeclined(ask, answer))
    return 'Sensitive response hidden.';
  return answer ?? 'No reply is linked to this request. Earlier messages may still contain the answer.';
}

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="space-y-0.5">
    <h3 className="font-medium text-faint text-xs">{title}</h3>
    {children}
  </section>
);

'use client';

import { ArrowRight } from 'lucide-react';
import { usePathname } from 'next/navigation';
import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import type { QuestionnaireAnswers } from '@/common/records/account';
import { getQuestionnaire, saveQuestionnaire, skipQuestionnaire } from '@/src/actions/organizations';
import { useAgentSetup } from '@/src/components/agents/use-agent-setup';
import { useLocalAgents } from '@/src/components/agents/use-local-agents';
import { useEntered } from '@/src/components/common/use-entered';
import { Button, Form, Input, Modal, Textarea, useBusy } from '@/src/components/kit';
import { useBrimletOrganizationStore } from '@/src/stores/organization';
import {
  type ChoiceStep,
  isQuestionnaireComplete,
  QUESTIONNAIRE,
  SOMETHING_ELSE,
} from './questionnaire-steps';

const REQUESTED = 'brimlet-questionnaire';
/** They stand on the home page, which may still have to open. */
let requested = false;

/** Opens the questions again, from anywhere in the app, once the user is on the home page. */
export function requestQuestionnaire(): void {
  requested = true;
  window.dispatchEvent(new Event(REQUESTED));
}

/** Asks a new organization, once, what it wants to do here. */
export function FirstRunQuestionnaire() {
  const onHome = usePathname() === '/home';
  const organizationId = useBrimletOrganizationStore(({ id }) => id);
  const [asked, setAsked] = useState<{ known: QuestionnaireAnswers; again: boolean } | null>(null);
  const [hasTold, setHasTold] = useState(false);
  const { resolved, connected } = useLocalAgents({ enabled: asked !== null || hasTold });
  const { setUp, dialog } = useAgentSetup();
  // Whoever has told what they want to do needs an agent that does it.
  useEffect(() => {
    if (!hasTold || !resolved) return;
    setHasTold(false);
    if (connected.length === 0) setUp();
  }, [hasTold, resolved, connected, setUp]);

  useEffect(() => {
    if (!onHome || !organizationId) return;
    let gone = false;
    const load = async () => {
      const wanted = requested;
      requested = false;
      try {
        const { status, ...known } = await getQuestionnaire(organizationId);
        if (!gone && (wanted || status === null)) setAsked({ known, again: status !== null });
      } catch {
        // Nobody waits for questions that they didn't ask for.
        if (wanted) toast.error('Unable to load questionnaire');
      }
    };
    void load();
    window.addEventListener(REQUESTED, load);
    return () => {
      gone = true;
      setAsked(null);
      window.removeEventListener(REQUESTED, load);
    };
  }, [onHome, organizationId]);

  if (!asked) return dialog;
  return (
    <Questions
      {...asked}
      organizationId={organizationId}
      onClose={() => setAsked(null)}
      onSaved={() => setHasTold(!asked.again)}
    />
  );
}

/** How far somebody has come with the questions. */
interface Progress {
  at?: number;
  /** What they answered since the answers were sent last. */
  given?: Partial<QuestionnaireAnswers>;
  /** What they write in place of the question's choices, as long as it is open. */
  own?: string;
}

const UNTOUCHED: Progress = {};

function Questions({
  known,
  again,
  organizationId,
  onClose,
  onSaved,
}: {
  known: QuestionnaireAnswers;
  /** They were answered or skipped before: leaving them changes nothing. */
  again: boolean;
  organizationId: string;
  onClose: () => void;
  onSaved: () => void;
}) {
  // Whoever starts the application anew, or answers the rest another day, goes on where they were.
  const [progress, setProgress] = useEntered(`questionnaire ${organizationId}`, UNTOUCHED);
  const { at = 0, given, own } = progress;
  const answers = { ...known, ...given };
  const goTo = (next: number) => setProgress({ given, at: next });
  const step = QUESTIONNAIRE[at];
  const steps = QUESTIONNAIRE.length + 1;

  const [skipping, skip] = useBusy(async () => {
    await skipQuestionnaire(organizationId).catch(() => toast.error('Unable to skip questionnaire'));
    // Also when that failed: the questions come again, but they never stand between the user and the app.
    onClose();
  });
  const [saving, save] = useBusy(async () => {
    const description = answers.description?.trim() || undefined;
    try {
      await saveQuestionnaire(organizationId, { ...answers, description });
      setProgress(UNTOUCHED);
      onClose();
      onSaved();
    } catch {
      toast.error('Unable to save questionnaire');
    }
  });
  const busy = skipping || saving;
  const cancel = () => {
    setProgress(UNTOUCHED);
    onClose();
  };
  return (
    <Modal
      title={step?.question ?? 'Anything else we should know?'}
      busy={busy}
      filled={progress !== UNTOUCHED}
      lasts
      onClose={again ? onClose : skip}
      footer={
        <>
          {at > 0 ? (
            <Button size="sm" variant="ghost" disabled={busy} onClick={() => goTo(at - 1)}>
              Back
            </Button>
          ) : null}
          <Button
            size="sm"
            variant="ghost"
            className="mr-auto"
            disabled={busy}
            onClick={again ? cancel : skip}
          >
            {again ? 'Cancel' : 'Skip for now'}
          </Button>
          {step ? null : (
            <Button
              size="sm"
              type="submit"
              form="questionnaire"
              disabled={busy || !isQuestionnaireComplete(answers)}
            >
              Save answers
            </Button>
          )}
        </>
      }
    >
      <div
        role="progressbar"
        aria-label="Questions answered"
        aria-valuemin={0}
        aria-valuemax={steps}
        aria-valuenow={at}
        className="mb-4 h-1 overflow-hidden rounded-full bg-muted"
      >
        <div
          className="h-full bg-primary transition-[width] duration-300"
          style={{ width: `${((at + 1) / steps) * 100}%` }}
        />
      </div>
      {step ? (
        <Choices
          key={step.key}
          step={step}
          answer={answers[step.key]}
          own={own}
          onOwn={(text) => setProgress({ ...progress, own: text })}
          onAnswer={(answer) => setProgress({ given: { ...given, [step.key]: answer }, at: at + 1 })}
        />
      ) : (
        <Form id="questionnaire" onSubmit={save}>
          <Textarea
            autoFocus
            aria-label="Anything else we should know?"
            className="min-h-28 text-base"
            maxLength={2000}
            placeholder="For example: a booking app for my local studio"
            value={answers.description ?? ''}
            onChange={({ target }) => setProgress({ at, given: { ...given, description: target.value } })}
          />
          <p className="mt-2 text-faint text-xs">Brimlet will use these answers for product research.</p>
        </Form>
      )}
    </Modal>
  );
}

const ownWords = ({ options }: ChoiceStep, answer: string | undefined) =>
  options.some(({ label }) => label === answer) ? undefined : answer || undefined;

function Choices({
  step,
  answer,
  own = ownWords(step, answer),
  onOwn,
  onAnswer,
}: {
  step: ChoiceStep;
  answer?: string;
  own?: string;
  onOwn: (text: string) => void;
  onAnswer: (answer: string) => void;
}) {
  const writing = own !== undefined;
  return (
    // The dialog that it is the title of stays the same from question to question, and is read only once.
    // biome-ignore lint/a11y/useSemanticElements: its name is the dialog's title already
    <div role="group" aria-label={step.question} className="flex flex-col gap-1.5">
      {step.options.map(({ label, hint }, index) => (
        <Choice
          key={label}
          autoFocus={index === 0}
          label={label}
          hint={hint}
          chosen={!writing && answer === label}
          onChoose={() => onAnswer(label)}
        />
      ))}
      <Choice {...SOMETHING_ELSE} chosen={writing} onChoose={() => onOwn(own ?? '')} />
      {writing ? (
        <Form className="mt-1 flex gap-2" onSubmit={() => own.trim() && onAnswer(own.trim())}>
          <Input
            autoFocus
            aria-label="Your answer"
            maxLength={200}
            placeholder={step.placeholder ?? 'Type your answer'}
            value={own}
            onChange={(event) => onOwn(event.target.value)}
          />
          <Button type="submit" size="sm" disabled={!own.trim()}>
            Continue
          </Button>
        </Form>
      ) : null}
    </div>
  );
}

function Choice({
  label,
  hint,
  chosen,
  autoFocus,
  onChoose,
}: {
  label: string;
  hint: string;
  chosen: boolean;
  autoFocus?: boolean;
  onChoose: () => void;
}) {
  return (
    <button
      type="button"
      // biome-ignore lint/a11y/noAutofocus: in a dialog of questions the answers come first
      autoFocus={autoFocus}
      aria-pressed={chosen}
      onClick={onChoose}
      className="bm-focus group flex items-center gap-3 rounded-md border px-3 py-2 text-left transition-colors hover:border-input hover:bg-accent aria-pressed:border-primary aria-pressed:bg-primary-soft"
    >
      <span className="min-w-0 flex-1">
        <span className="block font-medium">{label}</span>
        <span className="block text-muted-foreground text-xs">{hint}</span>
      </span>
      <ArrowRight
        aria-hidden="true"
        className="size-4 text-faint opacity-0 transition-opacity group-hover:opacity-100"
      />
    </button>
  );
}

'use client';

import { CircleAlert } from 'lucide-react';
import {
  type ComponentProps,
  createContext,
  type KeyboardEvent,
  type ReactNode,
  useContext,
  useEffect,
  useId,
  useRef,
  useState,
} from 'react';
import { Button, cn, Form, Kbd, ValueBox } from '@/src/components/kit';
import { shortcutKey } from '@/src/components/kit/shortcut';
import {
  type Answers,
  answerOf,
  answerStatus,
  firstOpen,
  isAnswered,
  LETTERS,
  moveForKey,
  NO_ANSWER,
  type Position,
  pickChoice,
  positionOf,
  type QuestionItem,
  type QuestionnaireAnswer,
} from './questionnaire-state.pure';

/** One question after another, with the keyboard alone if one likes. The parts bring their behaviour, not a layout. */
interface Questionnaire {
  items: readonly QuestionItem[];
  answers: Answers;
  position: Position;
  /** The question that was left although it is still open. */
  invalid: string | undefined;
  disabled: boolean;
  shortcuts: string | undefined;
  change: (name: string, change: (answer: QuestionnaireAnswer) => QuestionnaireAnswer) => void;
  go: (item: QuestionItem | undefined) => void;
  forward: () => void;
  next: () => void;
  skip: () => void;
}

const Context = createContext<Questionnaire | null>(null);

function useQuestionnaire(): Questionnaire {
  const value = useContext(Context);
  if (!value) throw new Error('This part belongs inside a Questionnaire.');
  return value;
}

const QuestionContext = createContext<{ item: QuestionItem; errorId: string } | null>(null);

function useQuestion() {
  const value = useContext(QuestionContext);
  if (!value) throw new Error('This part belongs inside a QuestionnaireQuestion.');
  return value;
}

export function QuestionnaireForm({
  items,
  item: controlled,
  onItemChange,
  defaultItem,
  answers,
  onAnswersChange: setAnswers,
  onSubmit,
  disabled = false,
  shortcuts,
  className,
  children,
  ...rest
}: Omit<ComponentProps<'form'>, 'onSubmit'> & {
  items: readonly QuestionItem[];
  answers: Answers;
  onAnswersChange: (change: (known: Answers) => Answers) => void;
  item?: string;
  onItemChange?: (name: string) => void;
  defaultItem?: string;
  onSubmit: (answers: Answers) => void;
  disabled?: boolean;
  /** Keys that pick an answer: "letters", or an alphabet of one's own in capitals. */
  shortcuts?: 'letters' | (string & {});
}) {
  const form = useRef<HTMLFormElement>(null);
  const [active, setActive] = useState(defaultItem);
  const [invalid, setInvalid] = useState<string>();
  const [focuses, setFocuses] = useState(0);
  const position = positionOf(items, controlled ?? active);
  const keys = shortcuts === 'letters' ? LETTERS : shortcuts;

  // A question that was moved to, or that still wants an answer, has the focus once it is drawn.
  useEffect(() => {
    if (focuses > 0) answerFields(form.current)[0]?.focus();
  }, [focuses]);

  const go = (target: QuestionItem | undefined) => {
    if (!target) return;
    setActive(target.name);
    onItemChange?.(target.name);
    setFocuses((count) => count + 1);
  };
  const complain = (open: QuestionItem) => {
    setInvalid(open.name);
    go(open);
  };
  const submit = (given: Answers) => {
    if (disabled) return;
    const open = firstOpen(items, given);
    if (open) complain(open);
    else onSubmit(given);
  };
  const change = (name: string, edit: (answer: QuestionnaireAnswer) => QuestionnaireAnswer) => {
    setAnswers((known) => ({ ...known, [name]: edit(answerOf(known, name)) }));
    setInvalid(undefined);
  };
  const next = () => {
    if (!position.item || disabled) return;
    if (!isAnswered(position.item, answers)) complain(position.item);
    else go(position.next);
  };
  const forward = () => (position.next ? next() : submit(answers));
  const skip = () => {
    if (!position.item || position.item.required || disabled) return;
    const given = { ...answers, [position.item.name]: { ...NO_ANSWER, skipped: true } };
    setAnswers(() => given);
    setInvalid(undefined);
    if (position.next) go(position.next);
    else submit(given);
  };

  const onKeyDown = (event: KeyboardEvent<HTMLFormElement>) => {
    if (event.defaultPrevented || disabled) return;
    const target = event.target as HTMLElement;
    const fields = answerFields(form.current);
    const at = fields.indexOf(target);
    const move = moveForKey(
      {
        key: event.key.length === 1 ? shortcutKey(event) : event.key,
        metaKey: event.metaKey,
        ctrlKey: event.ctrlKey,
        altKey: event.altKey,
        shiftKey: event.shiftKey,
        repeat: event.repeat,
        composing: event.nativeEvent.isComposing,
        inText: target.matches('textarea, input:not([type=radio], [type=checkbox])'),
        oneLine: !(target as Partial<HTMLTextAreaElement>).value?.includes('\n'),
        onAnswer: at >= 0,
      },
      keys,
    );
    if (!move || !position.item) return;
    event.preventDefault();
    const status = answerStatus(answerOf(answers, position.item.name));
    if (move === 'forward') {
      // On a choice of a question that is still open, Enter means that choice.
      const value = status === 'unanswered' ? target.dataset.choice : undefined;
      if (value === undefined) return forward();
      const given = { ...answers, [position.item.name]: pickChoice(NO_ANSWER, value) };
      setAnswers(() => given);
      setInvalid(undefined);
      if (position.next) go(position.next);
      else submit(given);
    } else if (move === 'previous') go(position.previous);
    else if (move === 'next') status !== 'unanswered' && next();
    else if (move === 'answer-before') fields[at <= 0 ? fields.length - 1 : at - 1]?.focus();
    else if (move === 'answer-after') fields[(at + 1) % fields.length]?.focus();
    else {
      const { name, choices = [], multiple } = position.item;
      const index = keys?.indexOf(move.shortcut) ?? -1;
      fields[index]?.focus();
      const value = choices[index];
      if (value !== undefined) change(name, (answer) => pickChoice(answer, value, multiple));
    }
  };

  const value: Questionnaire = {
    items,
    answers,
    position,
    invalid,
    disabled,
    shortcuts: keys,
    change,
    go,
    forward,
    next,
    skip,
  };
  return (
    <Context value={value}>
      <Form
        ref={form}
        noValidate
        onKeyDown={onKeyDown}
        onSubmit={() => submit(answers)}
        onReset={(event) => {
          rest.onReset?.(event);
          if (event.defaultPrevented) return;
          setAnswers(() => ({}));
          setInvalid(undefined);
          setActive(defaultItem);
        }}
        className={className}
        {...rest}
      >
        {children}
      </Form>
    </Context>
  );
}

/** The fields of the question on show, in their order. */
const answerFields = (form: HTMLElement | null): HTMLElement[] =>
  form ? [...form.querySelectorAll<HTMLElement>('fieldset:not([hidden]) [data-answer]')] : [];

export function QuestionnaireProgress({ className }: { className?: string }) {
  const { current, total } = useQuestionnaire().position;
  if (total < 2) return null;
  return (
    <p role="status" aria-label="Questionnaire progress" className={className}>
      Question {current} of {total}
    </p>
  );
}

export function QuestionnaireQuestion({
  name,
  className,
  children,
}: {
  name: string;
  className?: string;
  children: ReactNode;
}) {
  const { items, position, disabled, invalid } = useQuestionnaire();
  const errorId = useId();
  const item = items.find((candidate) => candidate.name === name);
  if (!item) return null;
  return (
    <QuestionContext value={{ item, errorId }}>
      <fieldset
        hidden={position.item?.name !== name}
        disabled={disabled || item.disabled}
        aria-describedby={invalid === name ? errorId : undefined}
        className={cn('min-w-0', className)}
      >
        {children}
      </fieldset>
    </QuestionContext>
  );
}

/** The look of an answer that can be picked; the input stands inside it. */
export const CHOICE =
  'flex cursor-default items-start gap-2.5 rounded-md border px-3 py-2 text-sm transition-colors hover:bg-accent has-checked:border-primary/60 has-checked:bg-primary-soft has-focus-visible:outline-2 has-focus-visible:outline-(--bm-blue-text) has-disabled:bm-recedes';

export function QuestionnaireChoice({ value, children }: { value: string; children: ReactNode }) {
  const { answers, change, shortcuts, disabled } = useQuestionnaire();
  const { item } = useQuestion();
  const { name, multiple = false, choices = [] } = item;
  const letter = shortcuts?.[choices.indexOf(value)];
  return (
    <label className={CHOICE}>
      <input
        type={multiple ? 'checkbox' : 'radio'}
        name={name}
        value={value}
        data-answer
        data-choice={value}
        checked={answerOf(answers, name).choices.includes(value)}
        onChange={() => change(name, (answer) => pickChoice(answer, value, multiple))}
        className="mt-0.5 size-3.5 shrink-0 accent-(--bm-blue) outline-none"
      />
      <span className="min-w-0 flex-1">{children}</span>
      {letter && !disabled ? <Kbd aria-hidden="true">{letter}</Kbd> : null}
    </label>
  );
}

const INPUT =
  'field-sizing-content max-h-40 w-full resize-none rounded-md border border-input bg-raised px-3 py-2 text-sm outline-none focus-visible:border-primary focus-visible:ring-3 focus-visible:ring-primary/20 disabled:opacity-50';

/** The answer in one's own words. */
export function QuestionnaireInput({
  label,
  placeholder,
  masked = false,
}: {
  label: string;
  placeholder?: string;
  masked?: boolean;
}) {
  const { answers, change, invalid } = useQuestionnaire();
  const { item } = useQuestion();
  const field = {
    'data-answer': true,
    'aria-label': label,
    'aria-invalid': invalid === item.name || undefined,
    placeholder,
    value: answerOf(answers, item.name).text,
    onChange: ({ target }: { target: { value: string } }) =>
      change(item.name, (answer) => ({ ...answer, text: target.value, skipped: false })),
    className: INPUT,
  };
  if (!masked) return <textarea rows={1} {...field} />;
  // What is pasted can't be read: the name above says which value belongs here. A secret may have several lines, too.
  return (
    <div className="space-y-1">
      <p aria-hidden="true" className="break-words font-medium text-sm">
        {label}
      </p>
      <ValueBox masked {...field} />
    </div>
  );
}

export function QuestionnaireError() {
  const { invalid } = useQuestionnaire();
  const { item, errorId } = useQuestion();
  if (invalid !== item.name) return null;
  return (
    <p id={errorId} role="alert" className="flex items-center gap-1.5 text-danger text-xs">
      <CircleAlert aria-hidden="true" className="size-3.5 shrink-0" />
      {item.required ? 'Choose an answer to continue.' : 'Choose an answer or skip this question.'}
    </p>
  );
}

// Each question has buttons of its own: the second half of a double click would decide on the next one, unread.

export function QuestionnairePrevious(props: ComponentProps<typeof Button>) {
  const { position, go, disabled } = useQuestionnaire();
  if (!position.previous) return null;
  return (
    <Button
      key={position.item?.name}
      size="sm"
      variant="ghost"
      disabled={disabled}
      onClick={() => go(position.previous)}
      {...props}
    >
      Previous
    </Button>
  );
}

export function QuestionnaireSkip(props: ComponentProps<typeof Button>) {
  const { position, skip, disabled } = useQuestionnaire();
  if (!position.item || position.item.required) return null;
  return (
    <Button key={position.item.name} size="sm" variant="ghost" disabled={disabled} onClick={skip} {...props}>
      Skip
    </Button>
  );
}

export function QuestionnaireNext(props: ComponentProps<typeof Button>) {
  const { position, next, disabled } = useQuestionnaire();
  if (!position.next) return null;
  return (
    <Button
      key={position.item?.name}
      size="sm"
      aria-keyshortcuts="Enter"
      disabled={disabled}
      onClick={next}
      {...props}
    >
      Next
    </Button>
  );
}

export function QuestionnaireSubmit({ children, ...props }: ComponentProps<typeof Button>) {
  const { disabled, position } = useQuestionnaire();
  // Until the last question there is something better to press.
  if (position.next) return null;
  return (
    <Button size="sm" type="submit" disabled={disabled} {...props}>
      {children}
    </Button>
  );
}

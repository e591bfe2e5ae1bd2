'use client';

import { ClipboardList, Pencil } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { recordOf } from '@/common/daemon/json.pure';
import { Button, cn, unreadableField } from '@/src/components/kit';
import { useUnsaved } from '@/src/quarn-client/unsaved';
import { cardFlag, cardRecord, cardText } from './card-data.pure';
import {
  GenUIActions,
  GenUICard,
  GenUICardHeader,
  GenUICompletedBadge,
  Pairs,
  useAnswer,
  useCardEntry,
} from './card-kit';
import { GenUIFormField } from './form-field';
import {
  type FormValues,
  formProblems,
  initialFormValues,
  isShown,
  readFormFields,
  summaryOf,
} from './form-rules.pure';
import { testPattern } from './pattern-check';
import { type GenUICardProps, type GenUIState, isInteractive } from './types';

/**
 * Collects several values in one form, checks them and sends them as one answer. What shows in the
 * fields is merged on every render from the defaults, the answer sent earlier, the entries made
 * since and the secrets. Submitting runs the rules of the form over the merged values, and either
 * marks the faulty fields or hands the values to `answer`. An answered form turns into Summary,
 * whose Edit button can open the fields again.
 */
const readCard = cardRecord({
  title: cardText,
  description: cardText,
  fields: readFormFields,
  layout: cardText,
  submit_label: cardText,
  cancel_label: cardText,
  allow_resubmit: cardFlag,
});
type Card = ReturnType<typeof readCard>;

/**
 * Any other layout, an empty one included, stacks the fields in one column.
 */
const LAYOUT: Readonly<Record<string, string>> = {
  grid: 'grid gap-3 @md:grid-cols-2',
  horizontal: 'flex flex-wrap gap-3 [&>*]:min-w-40 [&>*]:flex-1',
};

/**
 * Goes in front of a password field's own help while editing, if the earlier answer had an entry
 * for that field.
 */
const NOT_KEPT = 'What you sent before isn’t kept here: enter it again, or it’s left out.';

/** Several values at once, as an agent needs them. */
export function GenUIFormCard({ data, state, stepStatus, onAction }: GenUICardProps) {
  const card = readCard(data);
  const { fields } = card;
  const sent = recordOf(recordOf(state?.action_data).form_data);
  // Secrets are written down nowhere but in their fields.
  const [secrets, setSecrets] = useState<FormValues>({});
  // Holds just what was changed here and not the full set of values, so untouched fields go on
  // following their defaults or the earlier answer.
  const [open, setOpen] = useCardEntry<FormValues>('values', {});
  const [problems, setProblems] = useState<Readonly<Record<string, string>>>({});
  const [editing, setEditing] = useState(false);
  const { pending, answer } = useAnswer(onAction);
  const usable = editing || isInteractive({ state, stepStatus });
  // Secrets sit in component state and go when the card does, so they are reported as unsaved
  // while there is a non-empty one that could still be sent.
  useUnsaved('keys', usable && Object.values(secrets).some(Boolean));
  // Later spreads win: with a default of 'a', an earlier answer of 'b' and a new entry of 'c', the
  // field shows 'c'.
  const values = { ...initialFormValues(fields, sent), ...open, ...secrets };

  // Has to stay below the hooks, because React needs them called in the same order on every
  // render.
  if (state && !editing) {
    // Drops old entries first, so that editing starts from the answer that was sent.
    const edit = () => {
      setOpen({});
      setEditing(true);
    };
    return <Summary card={card} state={state} sent={sent} onEdit={edit} />;
  }
  const change = (name: string, type: string, value: unknown) => {
    // The type alone decides where a value goes. A password put into `open` would end up in the
    // card's kept entries.
    const [known, set] = type === 'password' ? [secrets, setSecrets] : [open, setOpen];
    set({ ...known, [name]: value });
    setProblems({ ...problems, [name]: '' });
  };
  const submit = async (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    // Enter can submit a form without its button, so the state is checked here too.
    if (!usable || pending) return;
    // Taken before the first await, as React clears currentTarget once the handler has returned to
    // it.
    const form = event.currentTarget;
    const unread = unreadableField(form);
    const found = await formProblems(fields, values, testPattern);
    // A half-typed date reaches the values as an empty text, so the rules can't tell it from one
    // left blank. The browser's own validity can, and its message replaces what the rules found
    // for that field.
    if (unread?.dataset.name)
      found[unread.dataset.name] = unread.validity.customError
        ? unread.validationMessage
        : 'Fill it in completely, or clear it';
    // Set even when nothing was found, which clears the marks of the last attempt.
    setProblems(found);
    if (Object.keys(found).length > 0) {
      // The fields know of it once they are drawn.
      requestAnimationFrame(() => form.querySelector<HTMLElement>('[aria-invalid]')?.focus());
      return;
    }
    // Closed before the answer is sent. If sending doesn't succeed, the `editing` of this render
    // is put back and the secrets stay, so a form under edit opens again with its entries.
    setEditing(false);
    if (await answer('submit', { form_data: values })) setSecrets({});
    else setEditing(editing);
  };
  // Fields are filtered by the current values, so one can appear or go while another is being
  // filled in. noValidate leaves the messages to the form's own rules. Cancel during an edit just
  // returns to the summary, and sends nothing.
  return (
    <GenUICard aria-label={card.title}>
      <GenUICardHeader icon={<ClipboardList />} title={card.title} description={card.description} />
      <form noValidate onSubmit={submit} className="space-y-3">
        <div className={cn(LAYOUT[card.layout] ?? 'space-y-3')}>
          {fields
            .filter((field) => isShown(field, values))
            .map((field) => (
              <GenUIFormField
                key={field.at}
                field={
                  editing && field.type === 'password' && Object.hasOwn(sent, field.name)
                    ? { ...field, helper_text: [NOT_KEPT, field.helper_text].filter(Boolean).join(' ') }
                    : field
                }
                value={Object.hasOwn(values, field.name) ? values[field.name] : undefined}
                error={problems[field.name]}
                onChange={(value) => change(field.name, field.type, value)}
              />
            ))}
        </div>
        {usable ? (
          <GenUIActions>
            <Button size="sm" type="submit" disabled={pending}>
              {pending ? 'Submitting...' : card.submit_label || 'Submit'}
            </Button>
            <Button
              size="sm"
              variant="ghost"
              onClick={() => (editing ? setEditing(false) : answer('cancel'))}
            >
              {card.cancel_label || 'Cancel'}
            </Button>
          </GenUIActions>
        ) : null}
      </form>
    </GenUICard>
  );
}

function Summary({
  card: { title, fields, allow_resubmit: again },
  state,
  sent,
  onEdit,
}: {
  card: Card;
  state: GenUIState;
  sent: FormValues;
  onEdit: () => void;
}) {
  // A cancelled form shows its badge alone, without values and without the Edit button.
  const given = state.action_type !== 'cancel';
  // Fields without an answer are left out. summaryOf writes dots for a password, so the secret
  // isn't shown.
  const pairs = fields.flatMap((field) => {
    const value = summaryOf(field, sent);
    return value === undefined ? [] : [{ at: field.at, key: field.label, value }];
  });
  return (
    <GenUICard answered aria-label={title}>
      <GenUICardHeader
        icon={<ClipboardList />}
        title={title}
        badge={
          <>
            <GenUICompletedBadge state={state} />
            {again && given ? (
              <Button size="xs" variant="link" onClick={onEdit} className="h-auto px-0">
                <Pencil aria-hidden="true" />
                Edit
              </Button>
            ) : null}
          </>
        }
      />
      {given && pairs.length > 0 ? <Pairs pairs={pairs} /> : null}
    </GenUICard>
  );
}

'use client';

import { Eye, EyeOff, KeyRound, ShieldCheck } from 'lucide-react';
import { useState } from 'react';
import { recordOf } from '@/common/daemon/json.pure';
import { Button, Field, Form, IconButton, Mono, StatusPill, ValueInput } from '@/src/components/kit';
import { useUnsaved } from '@/src/quarn-client/unsaved';
import { cardFlag, cardMaybe, cardRecord, cardRecords, cardText } from './card-data.pure';
import {
  CardLink,
  CardPicture,
  GenUIActions,
  GenUICard,
  GenUICardHeader,
  GenUICompletedBadge,
  useAnswer,
} from './card-kit';
import { patternProblem } from './form-rules.pure';
import { testPattern } from './pattern-check';
import { type GenUICardProps, isInteractive } from './types';

/**
 * `validation` may be missing, which `SecretForm` allows for. `save_location` is read without a
 * check, so the reader has to supply that record even when the agent left it out.
 */
const readCard = cardRecord({
  title: cardText,
  description: cardText,
  service_name: cardText,
  service_icon: cardText,
  key_name: cardText,
  instructions: cardRecords({ text: cardText, url: cardText }, 'text'),
  existing_value_hint: cardText,
  save_location: cardRecord({ path: cardText, type: cardText }),
  is_optional: cardFlag,
  validation: cardMaybe(cardRecord({ pattern: cardText, error_message: cardText })),
});

/** Asks for one secret. It goes to the agent that waits for it, and is neither kept nor shown here. */
export function GenUISecretInputCard({ data, state, stepStatus, onAction }: GenUICardProps) {
  const card = readCard(data);
  const { service_name: service, key_name: name, existing_value_hint: hint, instructions } = card;
  // The path is preferred and the type is the fallback: a blank path with the type 'env' gives
  // 'env'. With both blank, the texts on screen say 'local', while the answer carries the blank
  // `place`.
  const place = card.save_location.path || card.save_location.type;

  // An answered card returns here, so the form with its field is no longer mounted. The hint shown
  // below comes from the card's data, not from what was typed.
  if (state) {
    // This is the flag that `SecretForm` sends with its answer. Nothing but a real `true` counts,
    // so a skipped card, whose answer has no such flag, keeps the default frame and shows only its
    // header.
    const saved = recordOf(state.action_data).saved === true;
    return (
      <GenUICard answered aria-label={card.title} variant={saved ? 'success' : 'default'}>
        <GenUICardHeader
          icon={<KeyRound />}
          title={card.title}
          badge={<GenUICompletedBadge state={state} />}
        />
        {saved ? (
          <div className="space-y-0.5">
            <p className="flex items-start gap-1.5 text-success">
              <ShieldCheck aria-hidden="true" className="mt-0.5 size-4 shrink-0" />
              <span className="min-w-0">
                <Mono>{name}</Mono> saved to <Mono>{place || 'local'}</Mono>
              </span>
            </p>
            {hint ? <Mono className="block text-muted-foreground">{hint}</Mono> : null}
          </div>
        ) : null}
      </GenUICard>
    );
  }
  // An unanswered card whose step isn't in progress still shows the service and the instructions,
  // but offers no field.
  return (
    <GenUICard aria-label={card.title}>
      <GenUICardHeader
        icon={<KeyRound />}
        title={card.title}
        description={card.description}
        badge={card.is_optional ? <StatusPill label="Optional" /> : null}
      />
      <div className="flex items-center gap-2.5 rounded-md border bg-raised px-3 py-2">
        {card.service_icon ? <CardPicture url={card.service_icon} alt={service} className="size-6" /> : null}
        <div className="min-w-0">
          <p className="font-medium">{service}</p>
          <Mono className="text-muted-foreground">{name}</Mono>
        </div>
      </div>
      {instructions.length > 0 ? (
        <div>
          <h3 className="font-medium text-xs">How to get your key:</h3>
          <ol className="mt-1.5 space-y-1.5">
            {instructions.map((step, index) => (
              <li key={step.at} className="flex gap-2">
                <span className="grid size-4.5 shrink-0 place-items-center rounded-full bg-muted text-2xs text-muted-foreground tabular-nums">
                  {index + 1}
                </span>
                <span className="min-w-0">
                  {step.text} {step.url ? <CardLink url={step.url}>Open</CardLink> : null}
                </span>
              </li>
            ))}
          </ol>
        </div>
      ) : null}
      {hint ? (
        <p className="text-muted-foreground">
          Current value: <Mono>{hint}</Mono>
        </p>
      ) : null}
      {isInteractive({ state, stepStatus }) ? (
        <SecretForm card={card} place={place} onAction={onAction} />
      ) : null}
    </GenUICard>
  );
}

/**
 * Holds the typed value in its own state, apart from the card, so that the value goes away with
 * the form as soon as the card stops being interactive.
 */
function SecretForm({
  card: { key_name, validation, is_optional: optional },
  place,
  onAction,
}: {
  card: ReturnType<typeof readCard>;
  place: string;
  onAction: GenUICardProps['onAction'];
}) {
  // A secret stays nowhere but in its field.
  const [value, setValue] = useState('');
  // Spaces count as unsaved text here, although they aren't enough to save. Emptying the field in
  // `save` ends the unsaved mark.
  useUnsaved('keys', value !== '');
  const [shown, setShown] = useState(false);
  // Blank means no problem. Typing clears it, so a message never stands beside a value it wasn't
  // about.
  const [error, setError] = useState('');
  const { pending, answer } = useAnswer(onAction);

  // Checks the value, empties the field and then sends, in that order: a value that fails the
  // check stays in the field to be corrected.
  const save = async () => {
    // Repeats the conditions of the button, for a submit that reaches the form by another way.
    // Trimming serves this test only: ' ab ' is checked and sent with its spaces.
    if (!value.trim() || pending) return;
    const { pattern, error_message: message } = validation ?? {};
    // A blank result means that the value passed. The check is awaited, and `value` remains the
    // one from the render in which the form was submitted.
    const problem = await patternProblem(testPattern, pattern, value, message);
    // Set before the test below, so that a passing value also removes an earlier message.
    setError(problem);
    if (problem) return;
    // Takes effect with the next render; `value` in this call still holds the secret for the line
    // below. Nothing puts it back if the answer is taken back, so it has to be entered again.
    setValue('');
    // `saved` gives the answered card its success frame and its "saved to" line. The name and the
    // place go along with the value.
    await answer('submit', { secret_value: value, saved: true, key_name, saved_to: place });
  };
  // Skip appears only for an optional secret and answers with 'cancel' and no data, whatever is in
  // the field.
  return (
    <Form onSubmit={save} className="space-y-3">
      <Field
        label={key_name || 'Secret'}
        error={error}
        hint={
          <span className="flex items-start gap-1.5">
            <ShieldCheck aria-hidden="true" className="mt-px size-3.5 shrink-0" />
            <span className="min-w-0">
              Goes to the agent, which saves it to <Mono>{place || 'local'}</Mono>. It is not kept in this
              conversation.
            </span>
          </span>
        }
      >
        {(control) => (
          <span className="relative block">
            <ValueInput
              {...control}
              masked={!shown}
              placeholder={`Enter ${key_name}...`}
              value={value}
              onChange={({ target }) => {
                setValue(target.value);
                setError('');
              }}
              className="pr-9 font-mono"
            />
            <IconButton
              size="xs"
              label={shown ? 'Hide the value' : 'Show the value'}
              onClick={() => setShown(!shown)}
              className="absolute inset-y-1 right-1"
            >
              {shown ? <EyeOff aria-hidden="true" /> : <Eye aria-hidden="true" />}
            </IconButton>
          </span>
        )}
      </Field>
      <GenUIActions>
        <Button size="sm" type="submit" disabled={pending || !value.trim()}>
          {pending ? 'Saving...' : 'Save Key'}
        </Button>
        {optional ? (
          <Button size="sm" variant="ghost" onClick={() => answer('cancel')}>
            Skip
          </Button>
        ) : null}
      </GenUIActions>
    </Form>
  );
}

'use client';

import { Play, Terminal, TriangleAlert } from 'lucide-react';
import { recordOf } from '@/common/daemon/json.pure';
import { Button, CopyButton, cn, Mono, StatusPill } from '@/src/components/kit';
import { cardFlag, cardNumbers, cardRecord, cardRecords, cardText, cardTexts } from './card-data.pure';
import {
  CardCode,
  GenUIActions,
  GenUICard,
  GenUICardHeader,
  GenUICompletedBadge,
  useAnswer,
  useCardEntry,
} from './card-kit';
import { type GenUICardProps, type GenUIState, isInteractive } from './types';

/**
 * Reads the proposal only. What came of it is kept in the state and has its own reader below.
 */
const readCard = cardRecord({
  title: cardText,
  description: cardText,
  commands: cardRecords({ command: cardText, label: cardText, requires_sudo: cardFlag }, 'command'),
  allow_edit: cardFlag,
  is_destructive: cardFlag,
  working_directory: cardText,
  estimated_duration: cardText,
  rollback_command: cardText,
});
/**
 * Follows the reader, so both halves of the card agree on its fields.
 */
type Card = ReturnType<typeof readCard>;

/**
 * Reads the action data of an answered step, where two things meet: the edited commands that
 * `Proposed` sent and the exit codes and output of the run.
 */
const readOutcome = cardRecord({
  exit_codes: cardNumbers,
  output_preview: cardText,
  modified_commands: cardTexts,
});

/** Commands that an agent wants to run, for somebody to allow. */
export function GenUICommandCard({ data, state, ...rest }: GenUICardProps) {
  // Read once here and handed to either half. Whether there is an answer decides between them:
  // `Proposed` asks, `Ran` reports, and neither has to handle the other's case.
  const card = readCard(data);
  return state ? (
    <Ran card={card} state={state} />
  ) : (
    <Proposed card={card} interactive={isInteractive({ state, ...rest })} onAction={rest.onAction} />
  );
}

/**
 * Shows the commands before there is an answer. The edits lie over the agent's text by position
 * and are merged on each render, so commands that are added at the end while somebody types simply
 * show up.
 */
function Proposed({
  card,
  interactive,
  onAction,
}: {
  card: Card;
  /**
   * False leaves the commands readable and ready to copy, but without fields or buttons.
   */
  interactive: boolean;
  onAction: GenUICardProps['onAction'];
}) {
  const { commands, is_destructive: destructive, working_directory: folder, estimated_duration: time } = card;
  // The position in this list is what ties a command to its edit, and later to its exit code.
  const given = commands.map(({ command }) => command);
  // Only what somebody changed: the agent may still write the card.
  const [edits, setEdits] = useCardEntry<Readonly<Record<string, string>>>('commands', {});
  // With 'npm ci' and 'npm test' given and an edit at 0 of 'npm ci -q', this yields 'npm ci -q'
  // and 'npm test'. The fallback applies only where no edit exists, so a field that somebody
  // emptied stays empty instead of filling up again.
  const edited = given.map((command, index) => edits[index] ?? command);
  // `pending` disables Run while an answer is on its way, so the commands can't be sent twice from
  // here.
  const { pending, answer } = useAnswer(onAction);
  // Both are needed: the agent has to permit edits, and the step must still be open. It also
  // decides whether the copy button takes the edited or the given text.
  const editable = interactive && card.allow_edit;
  // Compares texts instead of asking whether edits exist, so a change that was typed and then
  // undone counts as none and Run sends an empty object. If the agent withdraws allow_edit, edits
  // made before no longer count, and what is sent matches the commands on screen. Once one command
  // differs, the whole list is sent, because `Ran` looks it up by position.
  const changed = editable && given.some((command, index) => command !== edited[index]);
  return (
    <GenUICard aria-label={card.title} variant={destructive ? 'danger' : 'default'}>
      <GenUICardHeader
        icon={<Terminal />}
        title={card.title}
        description={card.description}
        badge={destructive ? <StatusPill tone="danger" icon={TriangleAlert} label="Destructive" /> : null}
      />
      {folder ? (
        <p className="break-all text-muted-foreground text-xs">
          <b>cwd:</b> <Mono>{folder}</Mono>
        </p>
      ) : null}
      {commands.map(({ at, command, label, requires_sudo: sudo }, index) => (
        <div key={at} className="space-y-1">
          {label ? <p className="text-muted-foreground text-xs">{label}</p> : null}
          <div
            className={cn(
              'group/command flex items-start gap-2 rounded-md border bg-sunken py-1.5 pr-1.5 pl-3 font-mono text-xs leading-relaxed [font-variant-ligatures:none]',
              editable && 'border-input focus-within:border-primary',
            )}
          >
            <span aria-hidden="true" className="select-none text-faint">
              {sudo ? '#' : '$'}
            </span>
            {editable ? (
              <textarea
                rows={1}
                aria-label={label || `Command ${index + 1}`}
                spellCheck={false}
                value={edited[index]}
                onChange={({ target }) => setEdits({ ...edits, [index]: target.value })}
                // Line breaks of the agent stay; a person's Enter belongs to no command.
                onKeyDown={(event) => event.key === 'Enter' && event.preventDefault()}
                className="field-sizing-content min-w-0 flex-1 resize-none break-all bg-transparent outline-none"
              />
            ) : (
              <code className="min-w-0 flex-1 select-all whitespace-pre-wrap break-all">{command}</code>
            )}
            <CopyButton
              iconOnly
              text={editable ? edited[index]! : command}
              className="-my-0.5 opacity-0 focus-visible:opacity-100 group-hover/command:opacity-100"
            />
          </div>
        </div>
      ))}
      {time ? <p className="text-muted-foreground text-xs">Estimated: {time}</p> : null}
      {interactive ? (
        <GenUIActions>
          <Button
            size="sm"
            variant={destructive ? 'destructive' : 'default'}
            disabled={pending}
            onClick={() => answer('execute', changed ? { modified_commands: edited } : {})}
          >
            <Play aria-hidden="true" />
            {pending ? 'Running...' : 'Run'}
          </Button>
          <Button size="sm" variant="ghost" onClick={() => answer('cancel', { skipped: true })}>
            Skip
          </Button>
          {card.rollback_command ? (
            <span className="ml-auto text-faint text-xs">Rollback available</span>
          ) : null}
        </GenUIActions>
      ) : null}
    </GenUICard>
  );
}

/**
 * Shows the answered card. The commands come from the agent's data, while edits, codes and output
 * come from the answer; all but the output are matched by position.
 */
function Ran({ card: { title, commands }, state }: { card: Card; state: GenUIState }) {
  // The Skip button answers with 'cancel'. A skipped card has a neutral look and leaves out the
  // commands, whatever else the answer holds.
  const skipped = state.action_type === 'cancel';
  // Each of these may be missing, for instance right after Run, when the answer holds at most the
  // edited commands.
  const {
    exit_codes: codes,
    output_preview: output,
    modified_commands: edited,
  } = readOutcome(recordOf(state.action_data));
  // Any code other than 0 marks the whole card as failed: 0, 1 is a failure, 0, 0 is not. Without
  // codes nothing has failed, so the card has the look of success.
  const failed = codes.some((code) => code);
  return (
    <GenUICard answered aria-label={title} variant={skipped ? 'default' : failed ? 'danger' : 'success'}>
      <GenUICardHeader icon={<Terminal />} title={title} badge={<GenUICompletedBadge state={state} />} />
      {skipped ? null : (
        <CardCode className="max-h-72">
          {commands.map(({ at, command }, index) => {
            // Undefined when there are fewer codes than commands. With two commands and the single
            // code 0, the first line ends in "exit 0" and the second shows no code. The test for
            // undefined matters because 0 is falsy too, yet has to be shown.
            const code = codes[index];
            return (
              <span key={at} className="flex gap-2">
                <span className="select-none text-faint">$</span>
                <span className="min-w-0 flex-1">{edited[index] ?? command}</span>
                {code === undefined ? null : (
                  <span className={code === 0 ? 'text-success' : 'text-danger'}>exit {code}</span>
                )}
              </span>
            );
          })}
          {output ? <span className="mt-2 block border-t pt-2 text-muted-foreground">{output}</span> : null}
        </CardCode>
      )}
    </GenUICard>
  );
}

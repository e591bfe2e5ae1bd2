/*
 * Edits one step of the draft: its name, script, output name, arguments and place in the order.
 * The card keeps no state; each edit builds a whole new draft and passes it to onChange, and the
 * card is drawn again from what comes back. Steps are addressed by position, arguments by their
 * own id. The pure functions do the actual changes, so rules such as renaming a step along with
 * its script hold here without extra code.
 */
import { ArrowDown, ArrowUp, Plus, Trash2, X } from 'lucide-react';
import type { AnalysisArgument, AnalysisDraft } from '@/common/records/analysis';
import { changeStep, moveStep, referencesFor, removeStep } from '@/src/components/apps/analysis-draft.pure';
import { Button, Card, IconButton, Input, Select } from '@/src/components/kit';

/** One script of the recipe, with what it is told. */
export function StepCard({
  at,
  draft,
  scripts,
  onChange,
}: {
  /**
   * Counts from 0, while the number and labels on the card count from 1.
   */
  at: number;
  draft: AnalysisDraft;
  scripts: readonly string[];
  /**
   * Gets the complete next draft, not just this step.
   */
  onChange: (draft: AnalysisDraft) => void;
}) {
  // The position must be that of an existing step; with any other, this line throws.
  const { name, script, args, outputName } = draft.steps[at]!;
  // Replaces the whole list of arguments, so callers pass the ones to keep as well. Without a
  // script in the change, the step's name is left alone.
  const setArgs = (next: AnalysisArgument[]) => onChange(changeStep(draft, at, { args: next }));
  // Merges the change into the one argument with this id and keeps the others and their order.
  const changeArg = (id: string, change: Partial<AnalysisArgument>) =>
    setArgs(args.map((arg) => (arg.id === id ? { ...arg, ...change } : arg)));
  // Only inputs and earlier steps are on offer, since a later step has written nothing yet when
  // this one runs. The third step, at 2, can refer to the first two; the first step of a draft
  // without inputs has nothing to offer, and the select is disabled. A picked reference takes the
  // place of the argument's whole value.
  const references = referencesFor(draft, at);
  const options = scripts.map((path) => ({ value: path, label: path }));
  // A script that isn't in the list keeps an entry of its own at the top. Without it the select
  // would have no option for its current value, and the owner couldn't see which file the step
  // asks for.
  if (!scripts.includes(script)) options.unshift({ value: script, label: `${script} (missing)` });
  // The arrows are disabled at the two ends, where moveStep would return the draft unchanged.
  return (
    <Card role="group" aria-label={`Step ${at + 1}`} className="space-y-3 p-3">
      <div className="flex items-center gap-1">
        <span className="grid size-5 shrink-0 place-items-center rounded-full bg-muted font-medium text-2xs text-muted-foreground">
          {at + 1}
        </span>
        <Input
          aria-label={`Step ${at + 1} name`}
          className="h-7 border-transparent bg-transparent px-1.5 font-medium"
          value={name}
          onChange={(event) => onChange(changeStep(draft, at, { name: event.target.value }))}
        />
        <IconButton
          size="xs"
          label="Move step up"
          disabled={at === 0}
          onClick={() => onChange(moveStep(draft, at, -1))}
        >
          <ArrowUp />
        </IconButton>
        <IconButton
          size="xs"
          label="Move step down"
          disabled={at === draft.steps.length - 1}
          onClick={() => onChange(moveStep(draft, at, 1))}
        >
          <ArrowDown />
        </IconButton>
        <IconButton size="xs" label="Delete step" onClick={() => onChange(removeStep(draft, at))}>
          <Trash2 />
        </IconButton>
      </div>
      <div className="grid items-center gap-2 @lg:grid-cols-[auto_minmax(0,1.4fr)_auto_minmax(0,1fr)]">
        <span className="text-muted-foreground text-xs">Script</span>
        <Select
          aria-label="Script"
          value={script}
          options={options}
          onChange={(path) => onChange(changeStep(draft, at, { script: path }))}
        />
        <span className="text-muted-foreground text-xs">Output</span>
        <Input
          aria-label="Output"
          className="font-mono text-xs"
          spellCheck={false}
          value={outputName}
          onChange={(event) => onChange(changeStep(draft, at, { outputName: event.target.value }))}
        />
      </div>
      <div className="space-y-2">
        <div className="flex h-6 items-center justify-between">
          <span className="text-muted-foreground text-xs">Arguments</span>
          <Button
            size="xs"
            variant="ghost"
            onClick={() => setArgs([...args, { id: `arg-${Date.now()}`, name: '', value: '' }])}
          >
            <Plus aria-hidden="true" />
            Argument
          </Button>
        </div>
        {args.length === 0 ? (
          <p className="text-faint text-xs">No arguments. This script runs as-is.</p>
        ) : (
          args.map(({ id, name: flag, value }) => (
            <div
              key={id}
              className="grid grid-cols-[minmax(0,1fr)_minmax(0,1.6fr)_auto] items-center gap-2 @lg:grid-cols-[minmax(0,1fr)_minmax(0,1.6fr)_10rem_auto]"
            >
              <Input
                aria-label="Argument name"
                className="font-mono text-xs"
                placeholder="--input"
                spellCheck={false}
                value={flag}
                onChange={(event) => changeArg(id, { name: event.target.value })}
              />
              <Input
                aria-label="Argument value"
                className="font-mono text-xs"
                placeholder="Value or reference"
                spellCheck={false}
                value={value}
                onChange={(event) => changeArg(id, { value: event.target.value })}
              />
              <Select
                aria-label="Insert reference"
                className="col-span-2 row-start-2 @lg:col-span-1 @lg:row-start-auto"
                placeholder="Insert reference…"
                value=""
                disabled={references.length === 0}
                options={references}
                onChange={(reference) => changeArg(id, { value: reference })}
              />
              <IconButton
                size="xs"
                label="Remove argument"
                onClick={() => setArgs(args.filter((arg) => arg.id !== id))}
              >
                <X />
              </IconButton>
            </div>
          ))
        )}
      </div>
    </Card>
  );
}

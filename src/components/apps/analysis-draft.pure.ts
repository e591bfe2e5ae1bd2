/*
 * Builds and edits the draft of an analysis as plain data. Functions that change something take a
 * draft and return another without touching the one they were given, so a caller can compare or
 * keep the old one. Ids are made once, when a step or an input is added, and arguments refer to
 * steps and inputs by these ids, which is why renaming leaves references intact. The functions at
 * the end read a draft for a run: its starting values, the first input still missing, and what a
 * step may refer to.
 */
import { inputReference, outputReference } from '@/common/apps/analysis';
import { leafOf } from '@/common/files/extensions.pure';
import type { AnalysisDraft, AnalysisInput, AnalysisStep, AnalysisWorkflow } from '@/common/records/analysis';
import { titleCase } from '@/common/text/title-case.pure';

/** Changes to the analysis that is being composed, each as a new one. */

export const BLANK: AnalysisDraft = { name: '', description: '', inputs: [], steps: [] };

/**
 * Empty for a script called just ".py", so both users of it have a fallback.
 */
const stemOf = (script: string) => leafOf(script).replace(/\.py$/i, '');

/** "scripts/clean_data.py" is the step "Clean data". */
const stepName = (script: string) =>
  titleCase(stemOf(script).replace(/[_-]+/g, ' ').toLowerCase()).replace(/ \S/g, (word) =>
    word.toLowerCase(),
  ) || 'Step';

/**
 * Tries the wanted id bare, then with -2, -3 and so on. With "clean-data" taken, the second round
 * returns "clean-data-2". The loop ends because the taken list is finite.
 */
function freeId(wanted: string, taken: readonly { id: string }[]): string {
  for (let count = 1; ; count++) {
    const id = count === 1 ? wanted : `${wanted}-${count}`;
    if (!taken.some((one) => one.id === id)) return id;
  }
}

export function addAnalysisStep(draft: AnalysisDraft, script: string): AnalysisDraft {
  const { steps } = draft;
  // Each run of other characters becomes one hyphen, so at most one is left at either end for the
  // second replace to trim.
  const words = stemOf(script)
    .replace(/[^A-Za-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .toLowerCase();
  // A stem without ASCII letters or digits falls back to the step's number. That can be taken too:
  // delete step-1 of two, add another such script, and "step-2" becomes "step-2-2". The cut to 50
  // comes before the suffix, so an id can be a little longer.
  const id = freeId(words.slice(0, 50) || `step-${steps.length + 1}`, steps);
  const step: AnalysisStep = { id, name: stepName(script), script, args: [], outputName: id };
  return { ...draft, steps: [...steps, step] };
}

export function changeStep(draft: AnalysisDraft, at: number, change: Partial<AnalysisStep>): AnalysisDraft {
  // A new script renames the step as well, but a name in the same change wins because it is spread
  // later. The id and output name stay, so references to the step still resolve.
  const named = change.script === undefined ? change : { name: stepName(change.script), ...change };
  return { ...draft, steps: draft.steps.map((step, i) => (i === at ? { ...step, ...named } : step)) };
}

export function moveStep(draft: AnalysisDraft, at: number, by: 1 | -1): AnalysisDraft {
  const steps = [...draft.steps];
  const [step, other] = [steps[at], steps[at + by]];
  // At either end the neighbour is undefined, and the very same draft comes back.
  if (!step || !other) return draft;
  [steps[at], steps[at + by]] = [other, step];
  return { ...draft, steps };
}

export const removeStep = (draft: AnalysisDraft, at: number): AnalysisDraft => ({
  ...draft,
  steps: draft.steps.filter((_, i) => i !== at),
});

export function addInput(draft: AnalysisDraft): AnalysisDraft {
  let count = draft.inputs.length + 1;
  // Counting from the length alone could repeat an id after a removal: with input-1 and input-3
  // left, 3 is taken, so the next is input-4.
  while (draft.inputs.some(({ id }) => id === `input-${count}`)) count++;
  const input: AnalysisInput = { id: `input-${count}`, label: `Input ${count}`, type: 'file' };
  return { ...draft, inputs: [...draft.inputs, input] };
}

export const changeInput = (
  draft: AnalysisDraft,
  id: string,
  change: Partial<AnalysisInput>,
): AnalysisDraft => ({
  ...draft,
  inputs: draft.inputs.map((input) => (input.id === id ? { ...input, ...change } : input)),
});

export const removeInput = (draft: AnalysisDraft, id: string): AnalysisDraft => ({
  ...draft,
  inputs: draft.inputs.filter((input) => input.id !== id),
});

/** What the next run begins with. */
export const firstValues = ({ inputs }: Pick<AnalysisWorkflow, 'inputs'>): Record<string, string> =>
  Object.fromEntries(inputs.map(({ id, defaultValue = '' }) => [id, defaultValue]));

/**
 * Gives the first input with neither a value nor a default, or undefined when the run can start.
 * Empty text counts as missing, while the text "0" counts as given.
 */
export const missingInput = ({ inputs }: AnalysisDraft, values: Record<string, string>) =>
  inputs.find(({ id, defaultValue }) => !values[id] && !defaultValue);

/** What an argument of a step can name: what the run is given, and what the steps before it write. */
export const referencesFor = ({ inputs, steps }: AnalysisDraft, at: number) => [
  ...inputs.map(({ id, label }) => ({ value: inputReference(id), label: label || id })),
  ...steps
    .slice(0, at)
    .map(({ id, name }) => ({ value: outputReference(id), label: `Output of ${name || id}` })),
];

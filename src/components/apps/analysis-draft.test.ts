/*
 * Runs the draft functions on one small draft, built with the same reducers the panel calls. It
 * pins down how ids are kept unique, what stays put when a script changes, and which references a
 * step is offered.
 */
import { expect, test } from 'vitest';
import {
  addAnalysisStep,
  addInput,
  BLANK,
  changeStep,
  missingInput,
  moveStep,
  referencesFor,
  removeInput,
} from './analysis-draft.pure';

test('steps and inputs get names and ids that nothing else has', () => {
  // The repeated path forces a suffix, and the last one has an empty stem, which forces the
  // numbered fallback.
  const draft = ['analysis/Clean Data.py', 'analysis/Clean Data.py', 'x/.py'].reduce(addAnalysisStep, BLANK);
  expect(draft.steps.map(({ id, name, outputName }) => [id, name, outputName])).toEqual([
    ['clean-data', 'Clean data', 'clean-data'],
    ['clean-data-2', 'Clean data', 'clean-data-2'],
    ['step-3', 'Step', 'step-3'],
  ]);
  expect(changeStep(draft, 0, { script: 'sum_up.py' }).steps[0]).toMatchObject({
    id: 'clean-data',
    name: 'Sum up',
  });
  expect([moveStep(draft, 0, -1), moveStep(draft, 2, 1)]).toEqual([draft, draft]);
  expect(moveStep(draft, 0, 1).steps.map(({ id }) => id)).toEqual(['clean-data-2', 'clean-data', 'step-3']);

  const three = [1, 2, 3].reduce(addInput, draft);
  const two = removeInput(three, 'input-2');
  expect(
    addInput(two)
      .inputs.map(({ id, label }) => [id, label])
      .at(-1),
  ).toEqual(['input-4', 'Input 4']);
  // Only input-1 has a value, so the next one left, input-3, is reported.
  expect(missingInput(two, { 'input-1': '/a.csv' })?.label).toBe('Input 3');
  expect(referencesFor(two, 1).map(({ value }) => value)).toEqual([
    '{{inputs.input-1}}',
    '{{inputs.input-3}}',
    '{{steps.clean-data.output}}',
  ]);
});

/*
 * Pins how tool answers become readable text, and which category a tool's name falls under.
 */
import { expect, test } from 'vitest';
import { formatStepResults } from './step-results.pure';
import { toolCategoryOf } from './tool-category.pure';

/**
 * `nested(2)` is `{ result: { result: 'deep' } }`. Unwrapping stops after six layers, so
 * `nested(7)` keeps its last one and reads as JSON.
 */
const nested = (depth: number): unknown => (depth === 0 ? 'deep' : { result: nested(depth - 1) });

// A wrapper counts only as a record's single key, so `other` keeps its record whole. 0 and false
// are answers, not emptiness.
test.each([
  [{ output: '{"result":[1,2]}' }, '[\n  1,\n  2\n]', true],
  [{ result: 'a', other: 1 }, '{\n  "result": "a",\n  "other": 1\n}', true],
  [nested(7), '{\n  "result": "deep"\n}', true],
  [' {not json} ', '{not json}', false],
  [{ results: [] }, '', false],
  [null, '', false],
  [{ output: '[32mDone[0m in [12ms]' }, 'Done in [12ms]', false],
  [0, '0', false],
  [false, 'false', false],
])('what a tool gave back reads as text: %j', (results, body, isJson) => {
  expect(formatStepResults(results)).toEqual({ body, isJson });
});

// An unknown name after `bridge:` still has a category of its own, unlike `File`.
test.each([
  [undefined, 'default'],
  ['bridge:mouseMove', 'bridge-input'],
  ['bridge:browserOpen', 'bridge-browser'],
  ['bridge:requestHumanInput', 'bridge-notification'],
  ['bridge:anythingElse', 'bridge-system'],
  ['get-project-file-hierarchy', 'database'],
  ['upload-file-storage', 'file'],
  ['run-code-e2b-sandbox', 'code'],
  ['execute-composio-tool', 'composio'],
  ['add-node', 'workflow'],
  ['File', 'default'],
])('%s is a tool of the kind "%s"', (tool, category) => {
  expect(toolCategoryOf(tool)).toBe(category);
});

import { isRecord } from '@/common/daemon/json.pure';
import { stripStepAnsi } from '@/common/text/terminal-text.pure';

/** What a step gave back, as text; data is marked, because it wants another face. */
export interface StepResults {
  body: string;
  isJson: boolean;
}

const WRAPPERS = ['result', 'results', 'output'];
const DEEPEST = 6;

/** Tools wrap what they answer, and store it as text of JSON, sometimes several times over. */
function unwrap(value: unknown, depth = 0): unknown {
  if (depth === DEEPEST) return value;
  if (isRecord(value)) {
    const [key, ...others] = Object.keys(value);
    const wraps = key !== undefined && others.length === 0 && WRAPPERS.includes(key);
    return wraps ? unwrap(value[key], depth + 1) : value;
  }
  if (typeof value !== 'string' || !/^\s*(?:\{[\s\S]*\}|\[[\s\S]*\])\s*$/.test(value)) return value;
  try {
    return unwrap(JSON.parse(value), depth + 1);
  } catch {
    return value;
  }
}

export function formatStepResults(results: unknown): StepResults {
  const value = unwrap(results);
  const plain = (body: string) => ({ body: stripStepAnsi(body), isJson: false });
  if (value === null || value === undefined) return plain('');
  if (typeof value !== 'object') return plain(String(value).trim());
  try {
    const body = JSON.stringify(value, null, 2);
    return body === '{}' || body === '[]' ? plain('') : { body, isJson: true };
  } catch {
    return plain(String(value));
  }
}

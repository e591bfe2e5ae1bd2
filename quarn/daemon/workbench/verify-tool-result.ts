import type { VerifyCheck } from '@/common/apps/verify-result';
import { isRecord, parseRecord } from '@/common/daemon/json.pure';

/** The verdict of the checks that an agent ran itself, without all that made the answer too long to be kept. */
export interface VerifyToolResult {
  ok: boolean;
  ran: boolean;
  checks: (Pick<VerifyCheck, 'name' | 'ok' | 'exitCode'> & { output?: string })[];
  unverifiable?: true;
  note?: string;
}

const PER_CHECK_OUTPUT = 1_200;

/**
 * Finds the answer of the checks in what a tool printed, whichever command that was. Give it the whole text: half a list of
 * checks must never stand for all of them.
 */
export function readVerifyToolResult(text: string | null | undefined): VerifyToolResult | undefined {
  if (!text) return undefined;
  const answer = parseRecord(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1));
  if (!answer) return undefined;
  const { ok, ran, checks, unverifiable, note } = isRecord(answer.data) ? answer.data : answer;
  if (typeof ok !== 'boolean' || typeof ran !== 'boolean' || !Array.isArray(checks)) return undefined;
  const rows = checks.map(readCheck);
  if (!rows.every((row) => row !== undefined)) return undefined;
  return {
    ok,
    ran,
    checks: rows,
    ...(unverifiable === true && { unverifiable }),
    ...(typeof note === 'string' && note.trim() && { note: note.trim() }),
  };
}

function readCheck(row: unknown): VerifyToolResult['checks'][number] | undefined {
  if (!isRecord(row) || typeof row.name !== 'string' || typeof row.ok !== 'boolean') return undefined;
  const { name, ok } = row;
  const output = !ok && typeof row.output === 'string' ? endOf(row.output.trim()) : '';
  return {
    name,
    ok,
    exitCode: typeof row.exitCode === 'number' ? row.exitCode : ok ? 0 : 1,
    ...(output && { output }),
  };
}

/** The end of a log is where the error stands; it begins with a banner. */
const endOf = (text: string) => (text.length > PER_CHECK_OUTPUT ? `…${text.slice(-PER_CHECK_OUTPUT)}` : text);

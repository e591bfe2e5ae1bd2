import type { VerifyResult } from '@/common/apps/verify-result';
import { isRecord } from '@/common/daemon/json.pure';
import type { ConversationStep } from '@/common/records/conversation';
import type { ChangedFile } from '@/common/steps/changed-file';

/** What Brimlet found out about a turn after its agent said that it was done. */
export interface StepOutcome {
  verify: Pick<VerifyResult, 'ok' | 'checks' | 'ran' | 'unverifiable' | 'note'> | null;
  diff: { files: number; insertions: number; deletions: number } | null;
  changedFiles: ChangedFile[];
  pageCheck: PageLook | null;
  /** The project's decision that the change follows. */
  decision?: { id: string; title: string };
}

export interface PageLook {
  ok: boolean;
  issues: string[];
  screenshotPath?: string;
}

/** Reads a turn's change summary. What isn't well formed is left out, and the rest still counts. */
export function stepOutcome({ output }: Pick<ConversationStep, 'output'>): StepOutcome {
  const { verify, diff, changedFiles, pageCheck, decisionRef } = output ?? {};
  const isVerify = isRecord(verify) && typeof verify.ok === 'boolean' && Array.isArray(verify.checks);
  return {
    verify: isVerify ? (verify as unknown as StepOutcome['verify']) : null,
    diff: isRecord(diff) && typeof diff.files === 'number' ? (diff as unknown as StepOutcome['diff']) : null,
    changedFiles: Array.isArray(changedFiles) ? changedFiles : [],
    pageCheck: pageLook(pageCheck),
    ...(isRecord(decisionRef) &&
      typeof decisionRef.id === 'string' &&
      typeof decisionRef.title === 'string' && {
        decision: { id: decisionRef.id, title: decisionRef.title },
      }),
  };
}

const pageLook = (page: unknown): PageLook | null =>
  isRecord(page) && typeof page.ok === 'boolean' && Array.isArray(page.issues)
    ? (page as unknown as PageLook)
    : null;

/** A single look at a page, whose issues still say what kind they are. */
export function pageLookOfStep({ output }: Pick<ConversationStep, 'output'>): PageLook | null {
  const page = pageLook(output);
  const issues = page?.issues.map((issue: unknown) => (isRecord(issue) ? String(issue.text) : String(issue)));
  return page && { ...page, issues: [...new Set(issues)] };
}

/** Brimlet's own look at the work, after its agent said that it was done. */
export const isCheck = ({ ref_type }: Pick<ConversationStep, 'ref_type'>) =>
  ref_type === 'verify' || ref_type === 'page_check';

/** The summary of a turn whose work was checked; most answers change nothing, and have nothing to tell. */
export function checkedSummary(steps: readonly ConversationStep[]): ConversationStep | undefined {
  return steps.some(isCheck) ? steps.findLast(({ ref_type }) => ref_type === 'change_summary') : undefined;
}

'use client';

import { Check, FileText, ImageOff, X } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { ConversationStep } from '@/common/records/conversation';
import { plural } from '@/common/text/title-case.pure';
import { openArtifact } from '@/src/components/files/artifact-open';
import { ChangedFilesList } from '@/src/components/files/changed-files-list';
import { useLocalMedia } from '@/src/components/files/local-thumbnail';
import type { Openers } from '@/src/components/files/openers';
import { Button, cn, FoldMark, Skeleton } from '@/src/components/kit';
import { checkedSummary, type PageLook, type StepOutcome, stepOutcome } from './step-outcome.pure';
import type { LoadStepDetail } from './step-reading.pure';
import { useStepRecord } from './use-step-record';

/** Whether the change works, for somebody who reads no code: what the checks say, how the page looks, how much changed. */
export function TurnOutcome({
  steps,
  isSilent,
  onLoadStepDetail: load,
  onOpenEntity,
}: {
  /**
   * The whole turn's steps go in; the one step that holds the outcome is picked out below.
   */
  steps: readonly ConversationStep[];
  /** The agent ended without a word about its work. */
  isSilent: boolean;
  /**
   * Without it the full record is never fetched, so an outcome that hasn't been read before stays
   * null and nothing is drawn.
   */
  onLoadStepDetail?: LoadStepDetail;
  onOpenEntity?: Openers['onOpenEntity'];
}) {
  const summary = checkedSummary(steps);
  // The hook has to run before the early return. It gives null until the full record is loaded and
  // read by stepOutcome, and it stays null when there is no such step, no loader, or a failed
  // load. The result is kept under the step's id, so the same step isn't read again.
  const outcome = useStepRecord('outcome', summary, load, stepOutcome);
  // A change to documents alone has nothing to prove.
  if (!outcome || !(isJudged(outcome) || outcome.pageCheck)) return null;
  // The sentence stands in for the reply that a silent agent didn't write. It is left out at zero
  // changed files, where "Made a change." would be untrue; a missing diff doesn't count as zero,
  // so the sentence stays.
  return (
    <>
      {isSilent && !isTakenBack(outcome) ? <p>{inWords(outcome)}</p> : null}
      <OutcomeView outcome={outcome} onOpenEntity={onOpenEntity} />
    </>
  );
}

/**
 * Checks are only spoken of when they ran. With no verify, or one that is merely marked
 * unverifiable, the sentence falls back to "Made a change." and promises nothing.
 */
function inWords({ verify }: StepOutcome): string {
  if (!verify?.ran) return 'Made a change.';
  return verify.ok
    ? 'Made the change and checked that it works.'
    : 'Made the change — some checks are still failing.';
}

/** An agent can take back all that it did when the checks fail. */
const isTakenBack = ({ diff }: StepOutcome) => diff?.files === 0;

/**
 * Either flag is enough. A verify with neither gets no pill, and if there is no page check either,
 * TurnOutcome draws nothing at all.
 */
const isJudged = ({ verify }: StepOutcome) => Boolean(verify?.ran || verify?.unverifiable);

export function OutcomeView({
  outcome,
  whole = false,
  onOpenEntity,
}: {
  outcome: StepOutcome;
  /**
   * Starts with the file list open, and keeps the change count even when it is zero files.
   */
  whole?: boolean;
  /**
   * The button for the decision is only drawn when this is given.
   */
  onOpenEntity?: Openers['onOpenEntity'];
}) {
  const { verify, changedFiles, pageCheck, decision } = outcome;
  // With diff.files at 0 the short view gets null here, so both the count and the toggle for the
  // file list go away; the whole view still shows the zero.
  const diff = whole || !isTakenBack(outcome) ? outcome.diff : null;
  // `whole` only sets the starting state: changing it later on a mounted view neither opens nor
  // closes the list.
  const [open, setOpen] = useState(whole);
  // Whoever is asked whether the change may stay has to know what is wrong with it.
  const failed = (verify?.checks ?? []).filter(({ ok }) => !ok).map(({ name }) => name);
  // The file list depends on `open` and changedFiles, not on diff. In the short view it can only
  // be opened by the toggle, which needs a diff; in the whole view it shows from the start.
  return (
    <section aria-label="Outcome" className="mt-2 max-w-[40rem] space-y-2 text-sm">
      <div className="flex flex-wrap items-center gap-x-4 gap-y-1">
        {verify && isJudged(outcome) ? <VerifyPill verify={verify} /> : null}
        {decision && onOpenEntity ? (
          <Button
            size="xs"
            variant="outline"
            title="Open project memory"
            className="max-w-80"
            onClick={() => onOpenEntity('memory', decision.id)}
          >
            <FileText aria-hidden="true" />
            <span className="truncate">Why: {decision.title}</span>
          </Button>
        ) : null}
        {diff && changedFiles.length > 0 ? (
          <button
            type="button"
            aria-expanded={open}
            onClick={() => setOpen(!open)}
            className="bm-focus flex items-center gap-1 rounded-sm hover:text-foreground"
          >
            <ChangeStat diff={diff} />
            <FoldMark open={open} className="size-3 text-muted-foreground" />
          </button>
        ) : diff ? (
          <ChangeStat diff={diff} />
        ) : null}
      </div>
      {failed.length > 0 ? <p className="text-muted-foreground">Didn’t pass: {failed.join(', ')}</p> : null}
      {verify?.ran && verify.note ? <p className="text-muted-foreground">{verify.note}</p> : null}
      {open && changedFiles.length > 0 ? <ChangedFilesList files={changedFiles} /> : null}
      {pageCheck ? <PageCheckView pageCheck={pageCheck} /> : null}
    </section>
  );
}

/**
 * The icon is hidden from screen readers and the colour says nothing to them, so the children must
 * state the result in words.
 */
function Verdict({ ok, children }: { ok: boolean; children: ReactNode }) {
  const Icon = ok ? Check : X;
  return (
    <span className={cn('inline-flex items-center gap-1.5', ok ? 'text-success' : 'text-danger')}>
      <Icon aria-hidden="true" className="size-3.5 shrink-0" strokeWidth={2.5} />
      {children}
    </span>
  );
}

/**
 * Expects a verify that passed isJudged. An empty list of checks returns before Verdict, so it
 * stays grey whatever `ok` says.
 */
function VerifyPill({ verify: { ok, checks, note } }: { verify: NonNullable<StepOutcome['verify']> }) {
  // Nothing was found wrong because nothing was looked at.
  if (checks.length === 0) return <span className="text-muted-foreground">{note || 'No checks run'}</span>;
  // The count comes from the single checks, but the colour comes from the record's own `ok`. Three
  // passes out of four with `ok` false read "3/4 checks passed" in red; a note turns that into
  // "3/4 other checks passed", as the note is about something outside the count.
  const passed = checks.filter((check) => check.ok).length;
  return (
    <Verdict ok={ok}>
      {passed}/{checks.length} {note ? 'other checks' : 'checks'} passed
    </Verdict>
  );
}

/**
 * A side that is zero is left out: 14 insertions and 0 deletions show "+14" and no minus part.
 */
const ChangeStat = ({
  diff: { files, insertions, deletions },
}: {
  diff: NonNullable<StepOutcome['diff']>;
}) => (
  <span className="text-muted-foreground">
    {plural(files, 'file')} changed{' '}
    {insertions > 0 ? <span className="text-success">+{insertions}</span> : null}{' '}
    {deletions > 0 ? <span className="text-danger">−{deletions}</span> : null}
  </span>
);

/**
 * There are three readings. `ok` without issues is a green verdict; `ok` with 2 issues is a grey
 * line, since they aren't held against this change; not `ok` is a red count. The toggle and its
 * list only matter when there are issues.
 */
export function PageCheckView({ pageCheck: { ok, issues, screenshotPath } }: { pageCheck: PageLook }) {
  const [open, setOpen] = useState(false);
  return (
    <div className="flex items-start gap-3">
      {screenshotPath ? <PageCheckShot path={screenshotPath} /> : null}
      <div className="min-w-0 flex-1 space-y-1">
        {ok && issues.length > 0 ? (
          <p className="text-muted-foreground">
            {plural(issues.length, 'issue')} on the page that may be older than this change
          </p>
        ) : (
          <Verdict ok={ok}>
            {ok ? 'Opened with no errors' : `${plural(issues.length, 'issue')} on the page`}
          </Verdict>
        )}
        {issues.length > 0 ? (
          <button
            type="button"
            aria-expanded={open}
            onClick={() => setOpen(!open)}
            className="bm-focus flex items-center gap-1 rounded-sm text-muted-foreground text-xs hover:text-foreground"
          >
            What it found
            <FoldMark open={open} className="size-3" />
          </button>
        ) : null}
        {open ? (
          <ul className="space-y-1 font-mono text-muted-foreground text-xs">
            {issues.map((issue) => (
              <li key={issue} className="max-h-40 overflow-auto whitespace-pre-wrap break-words">
                {issue}
              </li>
            ))}
          </ul>
        ) : null}
      </div>
    </div>
  );
}

/**
 * Shared by the placeholder, the missing picture and the picture itself, so the text beside them
 * doesn't move when loading ends.
 */
const SHOT = 'h-20 w-32 shrink-0 rounded-md border';

function PageCheckShot({ path }: { path: string }) {
  const address = useLocalMedia(path);
  // Undefined and null mean different things here: undefined still shows the placeholder, null
  // shows the sign for no picture. A plain falsy test would merge the two.
  if (address === undefined) return <Skeleton className={SHOT} />;
  if (address === null) {
    return (
      <span className={cn(SHOT, 'grid place-items-center bg-muted text-faint')}>
        <ImageOff aria-hidden="true" className="size-4" />
      </span>
    );
  }
  // The click opens the file by its path; `address` only serves as the source of the small image.
  return (
    <button
      type="button"
      title="How the app looked when this was checked"
      onClick={() => void openArtifact({ href: path, local: true })}
      className={cn(SHOT, 'bm-focus overflow-hidden hover:border-input')}
    >
      {/* biome-ignore lint/performance/noImgElement: a picture of this computer */}
      <img src={address} alt="Screenshot of the running app" className="size-full object-cover object-top" />
    </button>
  );
}

'use client';

import { X } from 'lucide-react';
import { lazy, Suspense, useState } from 'react';
import { parseSystemContext } from '@/common/mentions/context-block.pure';
import type { VoiceHudAgent } from '@/common/records/voice-hud-content';
import { ageLabel } from '@/common/text/relative-time.pure';
import { Ago } from '@/src/components/common/ago';
import { openExternalUrl } from '@/src/components/common/open-links';
import { IconButton } from '@/src/components/kit';
import { Button } from '@/src/components/kit/button';
import { cn } from '@/src/components/kit/cn';
import { HUD_TONE, HudIndicator } from './hud-indicator';
import { type HudRecord, hudWords } from './hud-words.pure';

/** Only a step of an AI task needs it, and the bar has to be there at once. */
const HudStep = lazy(() => import('./hud-step'));
/**
 * React's lazy wants a module whose default export is the component, so the named export is handed
 * over under that key. The two places that draw it, an open task line and a message, wrap it in a
 * Suspense without a fallback: nothing stands there until the chunk has come.
 */
const SentTags = lazy(() =>
  import('@/src/components/composer/sent-prompt').then((module) => ({ default: module.SentTags })),
);

/** Told on the window when something of the feed got its height after it was drawn. */
export const HUD_CONTENT_LOADED = 'hud-content-loaded';
/**
 * Stays at module level so that its identity never changes: HudStep has it as the dependency of an
 * effect, and a function made anew in each render would send the event again each time. The `void`
 * matters as well, because that effect returns what this returns, and React takes an effect's
 * result for a cleanup; the boolean of dispatchEvent would be wrong there.
 */
const tellLoaded = () => void window.dispatchEvent(new Event(HUD_CONTENT_LOADED));

export interface HudItem {
  /**
   * The key of the row in React and the value that dismissing goes by, so it has to be unique in
   * the feed.
   */
  id: number;
  record: HudRecord;
  /** When it came, as ISO text. */
  at: string;
}

/**
 * Picks the member of the union with this `type`, so that the parts below can read its fields
 * without checking again.
 */
type Of<T extends HudRecord['type']> = Extract<HudRecord, { type: T }>;

/**
 * Step results and task progress have a look of their own and leave early; what remains becomes a
 * row that folds. Folded, it shows label, summary and age; open, it gives up the summary, as the
 * body below has the content itself.
 */
export function HudRow({
  item: { record, at },
  startsOpen = false,
  onDismiss,
}: {
  item: HudItem;
  /**
   * Read at the first render only. Changing it later neither opens nor folds a row that is already
   * there.
   */
  startsOpen?: boolean;
  /**
   * Reached from the folding row alone: step results and task lines have no button for it.
   */
  onDismiss: () => void;
}) {
  // Has to stand before the two returns below, since React needs the same hooks in the same order
  // at each render.
  const [open, setOpen] = useState(startsOpen);
  if (record.type === 'step_result') return <StepResult record={record} />;
  if (record.type === 'task_progress') return <TaskLine record={record} at={at} />;
  const { label, summary, tone } = hudWords(record);
  return (
    <li className={cn('group rounded-md', open && 'bg-muted')} style={{ animation: 'hud-fade 0.2s' }}>
      <div className="flex items-center">
        <button
          type="button"
          aria-expanded={open}
          onClick={() => setOpen(!open)}
          className="bm-focus flex min-w-0 flex-1 items-center gap-2.5 rounded-md px-1.5 py-1 text-left"
        >
          <span className="grid size-7 shrink-0 place-items-center rounded-full border bg-muted">
            <HudIndicator record={record} />
          </span>
          <span className={cn('shrink-0 font-medium text-xs', HUD_TONE[tone])}>{label}</span>
          <span className="min-w-0 flex-1 truncate">{open ? null : summary}</span>
          <span className="shrink-0 text-faint text-xs">
            <Ago at={at} as={ageLabel} />
          </span>
        </button>
        <IconButton
          size="xs"
          label="Dismiss"
          className="opacity-0 focus-visible:opacity-100 group-hover:opacity-100"
          onClick={onDismiss}
        >
          <X aria-hidden="true" />
        </IconButton>
      </div>
      {open ? (
        <div className="space-y-2 pr-3 pb-2 pl-11" style={{ animation: 'hud-fade 0.2s' }}>
          {record.type === 'message' ? <Message text={record.text} /> : null}
          {record.type === 'artifact' ? <Artifact record={record} /> : null}
        </div>
      ) : null}
    </li>
  );
}

/**
 * Only the ways a task can end. A status that isn't in here reads "Task started", so a new kind of
 * end needs an entry here and a case in hudWords, which supplies the tone.
 */
const LINE: Readonly<Record<string, string>> = {
  completed: 'Task completed',
  failed: 'Task failed',
  cancelled: 'Task stopped',
};

/**
 * Folded, the summary is cut to one line and the step's description to two; open, both are shown
 * in full, with the tags found in the task's name below them. The counter needs a total above 0:
 * step 2 of 5 shows "2/5", while a total of 0 shows none.
 */
function TaskLine({ record, at }: { record: Of<'task_progress'>; at: string }) {
  const [open, setOpen] = useState(false);
  // The label of hudWords is left aside here: a finished task reads "Task completed" in this line,
  // not "Task Done".
  const { summary, tone } = hudWords(record);
  const { status, totalSteps, currentStep, stepDescription } = record;
  const label = LINE[status] ?? 'Task started';
  return (
    <li style={{ animation: 'hud-fade 0.2s' }}>
      <button
        type="button"
        aria-expanded={open}
        title={open ? 'Click to collapse' : 'Click to expand'}
        onClick={() => setOpen(!open)}
        className="bm-focus w-full rounded-md px-1.5 py-1.5 text-left"
      >
        <span className="flex items-center gap-2">
          <HudIndicator record={record} />
          <span className={cn('shrink-0 font-medium text-2xs uppercase tracking-wide', HUD_TONE[tone])}>
            {label}
          </span>
          <span className={cn('min-w-0 flex-1', !open && 'truncate')}>{summary}</span>
          {totalSteps > 0 ? (
            <span className="shrink-0 text-faint text-xs tabular-nums">
              {currentStep}/{totalSteps}
            </span>
          ) : null}
          <AgentBadge agent={record.agent} />
          <span className="shrink-0 text-faint text-xs">
            <Ago at={at} as={ageLabel} />
          </span>
        </span>
        {stepDescription ? (
          <span
            className={cn('mt-0.5 ml-5.5 block text-muted-foreground text-xs', open ? '' : 'line-clamp-2')}
          >
            → {stepDescription}
          </span>
        ) : null}
      </button>
      {open ? (
        <div className="pl-7">
          <Suspense>
            <SentTags tags={parseSystemContext(record.taskName).tags} />
          </Suspense>
        </div>
      ) : null}
    </li>
  );
}

/**
 * With a `stepType` the step is drawn by the lazy HudStep, and its bare name stands in until that
 * has loaded. Without one, the name and up to six lines of the result text do, with a border in
 * the success colour for "completed" and in the danger colour for any other status. Screenshot and
 * file names follow in both cases.
 */
function StepResult({ record }: { record: Of<'step_result'> }) {
  const { agent, stepName, resultText, screenshotUrl, stepType, artifacts, status } = record;
  return (
    <li className="space-y-1.5 px-1.5 py-1" style={{ animation: 'hud-fade 0.2s' }}>
      <AgentBadge agent={agent} />
      {stepType ? (
        <Suspense fallback={<p>{stepName}</p>}>
          <HudStep record={record} onShown={tellLoaded} />
        </Suspense>
      ) : (
        <>
          <p className="flex items-center gap-2">
            <HudIndicator record={record} />
            {stepName}
          </p>
          {resultText ? (
            <p
              className={cn(
                'line-clamp-6 whitespace-pre-wrap border-l-2 pl-2.5 text-muted-foreground text-xs [overflow-wrap:anywhere]',
                status === 'completed' ? 'border-success' : 'border-danger',
              )}
            >
              {resultText}
            </p>
          ) : null}
        </>
      )}
      {screenshotUrl ? <Picture url={screenshotUrl} caption="Screenshot" /> : null}
      {artifacts?.length ? (
        <div className="text-xs">
          <p className="text-faint">Files ({artifacts.length})</p>
          {artifacts.map(({ name }) => (
            <p key={name} className="truncate">
              {name}
            </p>
          ))}
        </div>
      ) : null}
    </li>
  );
}

function AgentBadge({ agent }: { agent?: VoiceHudAgent | null }) {
  // Set when the icon fails to load. A plain square of the same size then takes its place, as it
  // does for an agent without an icon, so the name beside it doesn't move.
  const [broken, setBroken] = useState(false);
  if (!agent) return null;
  const { name, icon, isLocal } = agent;
  return (
    <span
      title={isLocal ? `${name} — running on this computer` : name}
      className="inline-flex shrink-0 items-center gap-1 text-muted-foreground text-xs"
    >
      {icon && !broken ? (
        // biome-ignore lint/performance/noImgElement: a small file of this page server
        <img src={icon} alt="" className="size-3 rounded-[3px]" onError={() => setBroken(true)} />
      ) : (
        <span className="size-3 rounded-[3px] bg-primary-soft" />
      )}
      {name}
      {isLocal ? <span className="rounded-sm bg-muted px-1 text-2xs">Local</span> : null}
    </span>
  );
}

/**
 * The text carries its context inside it, so it is split into tags and the words themselves. Words
 * may be missing, and then no empty paragraph is drawn; line breaks in them are kept.
 */
function Message({ text }: { text: string }) {
  const { tags, userText } = parseSystemContext(text);
  return (
    <>
      <Suspense>
        <SentTags tags={tags} />
      </Suspense>
      {userText ? <p className="whitespace-pre-wrap [overflow-wrap:anywhere]">{userText}</p> : null}
    </>
  );
}

/**
 * The title is the caption where there is a picture and a line of its own where there is none, so
 * it is shown once either way. Content is cut at twelve lines. The button to open appears only for
 * addresses that begin with http: or https:, so a file: address gets none.
 */
function Artifact({ record: { title, content, imageUrl, url, artifactType } }: { record: Of<'artifact'> }) {
  // The same three types that hudWords gives the code glyph. A fixed width keeps their indentation
  // and columns in line.
  const isCode = ['code', 'json', 'csv'].includes(artifactType);
  return (
    <>
      {imageUrl ? <Picture url={imageUrl} caption={title} /> : <p className="font-medium">{title}</p>}
      {content ? (
        <p
          className={cn(
            'line-clamp-[12] whitespace-pre-wrap text-muted-foreground text-xs [overflow-wrap:anywhere]',
            isCode && 'font-mono',
          )}
        >
          {content}
        </p>
      ) : null}
      {url && /^https?:/.test(url) ? (
        <Button size="xs" variant="outline" onClick={() => openExternalUrl(url)}>
          Open
        </Button>
      ) : null}
    </>
  );
}

/**
 * An image has no height before it has loaded, so the list can't be scrolled to its true end until
 * then; `onLoad` tells the page to do it again. The caption is the alternative text, too.
 */
const Picture = ({ url, caption }: { url: string; caption: string }) => (
  <figure>
    {/* biome-ignore lint/performance/noImgElement: what an agent saw or made */}
    <img
      src={url}
      alt={caption}
      onLoad={tellLoaded}
      className="max-h-65 w-full rounded-md border object-contain"
    />
    <figcaption className="mt-0.5 text-faint text-xs">{caption}</figcaption>
  </figure>
);

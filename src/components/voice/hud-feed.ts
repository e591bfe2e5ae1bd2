/*
 * Compares repeated readings of tasks, steps and artifacts with what was already told, and passes
 * on only what is new. onSteps decides whether a task is followed, tells its progress and then
 * reports the steps that are over; onArtifacts tells of results, but only for followed tasks. The
 * sets and the map inside createHudFeed are this memory, so one feed has to live as long as the
 * readings go on: a new one would tell things again. hudArtifactKind sorts a result by its type,
 * media type or name.
 */
import { agentTextInBrief } from '@/common/cards/agent-text.pure';
import { isRecord } from '@/common/daemon/json.pure';
import type { AiAgentTask, TaskArtifact, TaskStep } from '@/common/records/ai-agent-task';
import type { VoiceHudArtifactType, VoiceHudContent } from '@/common/records/voice-hud-content';
import { countDone } from '@/common/tasks/ai-task-talk.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { wordsOnly } from '@/common/text/words-only.pure';
import { resolveTaskAgent } from '@/src/components/agents/agent-identity';

type Show = (content: VoiceHudContent) => void;

/**
 * Gives the first of the keys that holds a text with something in it, so their order is their
 * rank. What isn't a record gives an empty string.
 */
const textIn = (value: unknown, ...keys: string[]): string => {
  if (!isRecord(value)) return '';
  for (const key of keys) if (typeof value[key] === 'string' && value[key]) return value[key];
  return '';
};

/** A step in words. What an agent says can hold cards and questions. */
const saidOrDone = ({ type, description }: TaskStep) =>
  type === 'ai-message' ? agentTextInBrief(description) : description;

/** What a step came to, in as many words as it left. */
function resultText(step: TaskStep): string {
  const { results } = step;
  // Results of a search, of which the first five are listed.
  const found = isRecord(results) && Array.isArray(results.results) ? results.results.slice(0, 5) : [];
  const output = textIn(results, 'output');
  // Parts that are empty fall out before joining, so no blank paragraphs remain. An output of ten
  // characters or fewer is left out as well.
  return [
    saidOrDone(step),
    textIn(results, 'content') || textIn(results, 'objective'),
    found.map((entry, index) => `${index + 1}. ${textIn(entry, 'title', 'url')}`).join('\n'),
    output.length > 10 && output,
  ]
    .filter(Boolean)
    .join('\n\n');
}

const FAILURE_SHOWN = 300;
const OUTPUT_SHOWN = 2_000;

/**
 * Turns what changes about the followed tasks into news for the floating bar, each told once. A task that was over before
 * anybody looked is no news.
 */
export function createHudFeed(show: Show) {
  // Tasks that were seen at work or named through follow. The other methods pass over the rest.
  const followed = new Set<string>();
  // Ids of steps and, below, of artifacts that were told. They are kept as long as the feed, so
  // reading the same list again adds nothing.
  const reported = new Set<string>();
  const shown = new Set<string>();
  /** How far each task was when it was last told of. */
  const told = new Map<string, string>();

  // Sends up to five pieces of news for one step, in this order: the result, the reason of a
  // failure, then screenshot, recording and output.
  const report = (task: AiAgentTask, step: TaskStep) => {
    const { name, metadata, errors, type, description, results } = step;
    const screenshot = textIn(metadata, 'screenshotUrl', 'screenshot_url', 'imageUrl');
    const failed = step.status === 'failed';
    show({
      type: 'step_result',
      stepName: name,
      status: failed ? 'failed' : 'completed',
      resultText: resultText(step),
      ...(screenshot && { screenshotUrl: screenshot }),
      ...(type && { stepType: type }),
      ...(description && { description }),
      ...(metadata && { metadata }),
      ...(results ? { stepResults: results } : {}),
      ...(failed && typeof errors === 'string' && { errorMessage: errors }),
      agent: resolveTaskAgent(task, step.agent_id),
    });
    // Errors that aren't text are written as JSON here, while the result above carries them only
    // if they are text.
    if (failed && errors) {
      const reason = typeof errors === 'string' ? errors : JSON.stringify(errors);
      const text = `Step failed: ${name} — ${beginningOf(reason, FAILURE_SHOWN)}`;
      show({ type: 'message', source: 'system', text });
    }
    // What comes in more is spread last, so it can replace the empty content.
    const artifact = (artifactType: VoiceHudArtifactType, kind: string, more: object) =>
      show({ type: 'artifact', artifactType, title: `${name} — ${kind}`, content: '', ...more });
    const recording = textIn(metadata, 'recordingUrl');
    const output = textIn(metadata, 'output');
    if (screenshot) artifact('screenshot', 'Screenshot', { imageUrl: screenshot });
    if (recording) artifact('video', 'Recording', { url: recording });
    if (output.length > 10) artifact('code', 'Output', { content: beginningOf(output, OUTPUT_SHOWN) });
  };

  return {
    /** Quick work can be over before its first step is read. */
    follow: (taskId: string) => void followed.add(taskId),

    onSteps(task: AiAgentTask, steps: readonly TaskStep[]): void {
      const last = steps.at(-1);
      const end = (['completed', 'failed', 'cancelled'] as const).find((status) => status === task.status);
      if (!last && !end) return;
      // Must come before the check below. A task first seen when it is already over isn't added,
      // and so stays silent unless follow was called for it.
      if (task.status === 'pending' || task.status === 'in_progress') followed.add(task.id);
      if (!followed.has(task.id)) return;
      const done = countDone(steps, task);
      // One that is over is told by itself.
      const current = end || (last && ['completed', 'failed'].includes(last.status)) ? undefined : last;
      // All that counts as progress, in one string: with two of three steps done it may read
      // 'in_progress:3:2:c:in_progress'. If it is the same as last time, nothing is told, and the
      // steps aren't looked at either.
      const now = [task.status, steps.length, done, last?.id, last?.status].join(':');
      if (now === told.get(task.id)) return;
      told.set(task.id, now);
      // The step is described only while it is under way. If no words are left of what it says,
      // its name stands in.
      show({
        type: 'task_progress',
        taskName: task.task || 'Task',
        currentStep: done,
        totalSteps: steps.length,
        stepDescription: wordsOnly((current && saidOrDone(current)) ?? '') || current?.name || '',
        status: end ?? 'in_progress',
        agent: resolveTaskAgent(task),
      });
      for (const step of steps) {
        // A step that isn't over yet isn't marked, so a later reading can still report it.
        if (!['completed', 'failed'].includes(step.status) || reported.has(step.id)) continue;
        reported.add(step.id);
        report(task, step);
      }
    },

    onArtifacts(task: AiAgentTask, artifacts: readonly TaskArtifact[]): void {
      // Nothing is marked as shown here, so these artifacts can still be told once the task is
      // followed.
      if (!followed.has(task.id)) return;
      for (const { id, name, type, mime_type, url, description } of artifacts) {
        if (shown.has(id)) continue;
        shown.add(id);
        const artifactType = hudArtifactKind({ name, type, mime_type });
        show({
          type: 'artifact',
          artifactType,
          title: name || 'Artifact',
          content: beginningOf(description ?? '', 200),
          ...(url && (artifactType === 'image' ? { imageUrl: url } : { url })),
          ...(mime_type && { mimeType: mime_type }),
        });
      }
    },
  };
}

type Named = { name?: string | null; type?: string | null; mime_type?: string | null };
/**
 * Types and extensions are words in lower case with single spaces between them, because they are
 * split at the space.
 */
type Rule = [kind: VoiceHudArtifactType, types: string, media: RegExp, extensions: string];

/**
 * Fits only an empty string, and an empty media type is never tested, so rules with this go by
 * type and extension alone.
 */
const NEVER = /$^/;
/**
 * The order matters, as the first fit wins: something of type 'url' named 'a.png' is an image,
 * because that rule stands before the one for links.
 */
const RULES: readonly Rule[] = [
  ['video', 'video', /^video\//, 'mp4 webm mov avi mkv m4v'],
  ['audio', 'audio', /^audio\//, 'mp3 wav ogg flac aac m4a wma aiff'],
  ['html', '', /^text\/html$/, 'html htm'],
  ['image', 'image', /^image\//, 'png jpg jpeg gif webp svg bmp ico'],
  ['pdf', 'pdf', /^application\/pdf$/, 'pdf'],
  ['csv', 'sheet', /spreadsheet|excel/, 'xlsx xls csv'],
  [
    'code',
    'code terminal_session',
    NEVER,
    'py js ts tsx jsx json css scss sql sh bash yaml yml xml java cpp c go rs rb php swift kt',
  ],
  ['link', 'url', NEVER, ''],
];

/** What a result looks like in the bar; the first rule that its type, media type or name fits. */
export function hudArtifactKind({ name, type, mime_type }: Named): VoiceHudArtifactType {
  // What follows the last dot, in lower case: 'Notes.TAR.GZ' gives 'gz'. A name without a dot, or
  // with one at its end, gives nothing.
  const extension = /\.([^.]+)$/.exec(name?.toLowerCase() ?? '')?.[1] ?? '';
  const media = mime_type?.toLowerCase() ?? '';
  // An empty list splits into one empty word. Without the first check, a result without a type
  // would fit the html rule.
  const among = (list: string, value: string) => value !== '' && list.split(' ').includes(value);
  const rule = RULES.find(
    ([, types, pattern, extensions]) =>
      among(types, type ?? '') || (media && pattern.test(media)) || among(extensions, extension),
  );
  if (!rule) return 'file';
  // JSON shares the rule for code and is told apart only here, by its extension.
  return rule[0] === 'code' && extension === 'json' ? 'json' : rule[0];
}

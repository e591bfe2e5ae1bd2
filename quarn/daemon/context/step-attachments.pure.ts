import { MAX_MENTION_NOTE } from '@/common/mentions/file-mentions.pure';
import type { TaskAttachment } from '@/common/records/project-task';
import { beginningOf, clamp, inOneLine } from '@/common/text/text-clamp.pure';

/** Files and links that a task or one of its steps was filed with, as lines of a step's prompt. */

const MAX_STEP_ATTACHMENTS = 20;

const attachmentLines = (attachments: readonly TaskAttachment[]): string[] =>
  attachments.slice(0, MAX_STEP_ATTACHMENTS).flatMap(({ type, value, note }) => {
    const kind = type === 'url' ? 'link' : type;
    // One line, so that a pasted paragraph can't pass for a part of the prompt.
    const about = beginningOf(clamp(note, Number.POSITIVE_INFINITY), MAX_MENTION_NOTE);
    const place = inOneLine(value);
    return place ? `- ${kind}: ${place}${about && ` — ${about}`}` : [];
  });

export const attachmentPromptLines = (attachments: readonly TaskAttachment[]): string[] =>
  underHeading(
    [
      'READ THIS FIRST — the manager attached it to this step, because it had',
      'the brief open when it wrote the step and you do not:',
    ],
    attachmentLines(attachments),
  );

/** Without what the step names itself, with a note of its own. */
export function taskAttachmentPromptLines(
  ofTask: readonly TaskAttachment[],
  ofStep: readonly TaskAttachment[],
): string[] {
  const named = new Set(ofStep.map(({ value }) => inOneLine(value)));
  const others = ofTask.filter(({ value }) => !named.has(inOneLine(value)));
  return underHeading(
    [
      'ATTACHED TO THE TASK — what the owner pointed at when they asked for this.',
      'You were not in that conversation; this is it:',
    ],
    attachmentLines(others),
  );
}

const underHeading = (heading: string[], lines: string[]) =>
  lines.length > 0 ? [...heading, ...lines, ''] : [];

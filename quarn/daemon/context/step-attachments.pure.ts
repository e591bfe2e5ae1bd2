import { isRecord } from '@/common/daemon/json.pure';
import { MAX_MENTION_NOTE } from '@/common/mentions/file-mentions.pure';
import { inOneLine } from '@/common/text/text-clamp.pure';

/** Files and links that a task or one of its steps was filed with, as lines of a step's prompt. */

const MAX_STEP_ATTACHMENTS = 20;

function attachmentLines(attachments: unknown): string[] {
  if (!Array.isArray(attachments)) return [];
  return attachments.slice(0, MAX_STEP_ATTACHMENTS).flatMap((pointer) => {
    const value = textOf(pointer);
    if (!value || !isRecord(pointer)) return [];
    const kind = pointer.type === 'url' ? 'link' : pointer.type || 'file';
    // One line, so that a pasted paragraph can't pass for a part of the prompt.
    const note = typeof pointer.note === 'string' ? pointer.note.replace(/\s+/g, ' ').trim() : '';
    return `- ${kind}: ${value}${note && ` — ${note.slice(0, MAX_MENTION_NOTE)}`}`;
  });
}

export const attachmentPromptLines = (attachments: unknown): string[] =>
  underHeading(
    [
      'READ THIS FIRST — the manager attached it to this step, because it had',
      'the brief open when it wrote the step and you do not:',
    ],
    attachmentLines(attachments),
  );

/** Without what the step names itself, with a note of its own. */
export function taskAttachmentPromptLines(ofTask: unknown, ofStep: unknown): string[] {
  const named = new Set((Array.isArray(ofStep) ? ofStep : []).map(textOf));
  const others = (Array.isArray(ofTask) ? ofTask : []).filter((pointer) => !named.has(textOf(pointer)));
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

const textOf = (pointer: unknown) =>
  isRecord(pointer) && typeof pointer.value === 'string' ? inOneLine(pointer.value) : '';

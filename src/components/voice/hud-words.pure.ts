/*
 * Turns a record of the voice feed into the label, summary, tone and glyph it is shown with, and
 * keeps no state. The record's type picks the branch, and its status or artifact type settles the
 * look. Summaries are reduced to plain words, and where a message or a task name has none, the
 * labels of its tags stand in.
 */
import { parseSystemContext, wordsOfPrompt } from '@/common/mentions/context-block.pure';
import type { VoiceHudArtifactType, VoiceHudContent } from '@/common/records/voice-hud-content';
import { wordsOnly } from '@/common/text/words-only.pure';

export type HudRecord = Exclude<VoiceHudContent, { type: 'clear' }>;
export type HudTone = 'neutral' | 'accent' | 'success' | 'danger';
export type HudGlyph =
  'voice' | 'task' | 'check' | 'error' | 'image' | 'video' | 'audio' | 'code' | 'link' | 'file' | 'info';

export interface HudWords {
  label: string;
  summary: string;
  tone: HudTone;
  glyph: HudGlyph;
}

type Look = [glyph: HudGlyph, label: string];

/**
 * Types without an entry are drawn as a plain file, by the fallback where this is read.
 */
const ARTIFACT: Readonly<Partial<Record<VoiceHudArtifactType, Look>>> = {
  image: ['image', 'Image'],
  screenshot: ['image', 'Image'],
  video: ['video', 'Video'],
  audio: ['audio', 'Audio'],
  code: ['code', 'CODE'],
  json: ['code', 'JSON'],
  csv: ['code', 'CSV'],
  link: ['link', 'Link'],
  html: ['link', 'Link'],
};

/** What a task is called without the things it was pointed at; their names where nothing else was said. */
const hudTaskName = (name: string) =>
  wordsOfPrompt(name) ||
  parseSystemContext(name)
    .tags.map(({ label }) => label)
    .join(', ') ||
  name;

/** What a record of the feed is called and drawn with, and the line that sums it up. */
export function hudWords(record: HudRecord): HudWords {
  switch (record.type) {
    case 'message': {
      const { tags, userText } = parseSystemContext(record.text);
      // A message that holds nothing but two tags is summed up by their labels, joined by a comma.
      const summary = wordsOnly(userText) || tags.map(({ label }) => label).join(', ');
      return { glyph: 'voice', label: record.source === 'user' ? 'You' : 'Agent', summary, tone: 'accent' };
    }
    case 'task_progress': {
      const summary = hudTaskName(record.taskName);
      if (record.status === 'completed')
        return { glyph: 'check', label: 'Task Done', summary, tone: 'success' };
      if (record.status === 'failed')
        return { glyph: 'error', label: 'Task Failed', summary, tone: 'danger' };
      if (record.status === 'cancelled')
        return { glyph: 'info', label: 'Task Stopped', summary, tone: 'neutral' };
      // Any status other than the three ends lands here, so a task under way still reads "Task
      // Started".
      return { glyph: 'task', label: 'Task Started', summary, tone: 'accent' };
    }
    case 'step_result': {
      const done = record.status === 'completed';
      // Empty parts are dropped first, so a step without result text is just its name, with no
      // dash behind it.
      const summary = [record.stepName, wordsOnly(record.resultText)].filter(Boolean).join(' — ');
      return { glyph: done ? 'check' : 'error', label: 'Step', summary, tone: done ? 'success' : 'danger' };
    }
    case 'artifact': {
      const [glyph, label] = ARTIFACT[record.artifactType] ?? ['file', 'File'];
      return { glyph, label, summary: record.title, tone: 'neutral' };
    }
    // Gives empty words for any other type, so the folded bar falls back to the word for its
    // state.
    default:
      return { glyph: 'info', label: '', summary: '', tone: 'neutral' };
  }
}

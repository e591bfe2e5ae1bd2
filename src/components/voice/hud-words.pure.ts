import type { VoiceHudContent } from '@/common/bridge/voice-hud-content';

export type HudRecord = Exclude<VoiceHudContent, { type: 'clear' }>;
export type HudTone = 'neutral' | 'accent' | 'success' | 'danger';

/** What a record of the feed is called, and the line that sums it up. */
export function hudWords(record: HudRecord): { label: string; summary: string; tone: HudTone } {
  switch (record.type) {
    case 'message':
      return { label: record.source === 'user' ? 'You' : 'Agent', summary: record.text, tone: 'neutral' };
    case 'task_progress': {
      const [label, tone]: [string, HudTone] =
        record.status === 'completed'
          ? ['Task Done', 'success']
          : record.status === 'failed'
            ? ['Task Failed', 'danger']
            : ['Task Started', 'accent'];
      return { label, summary: record.stepDescription || record.taskName, tone };
    }
    case 'step_result':
      return {
        label: 'Step',
        summary: [record.stepName, record.resultText].filter(Boolean).join(' — '),
        tone: record.status === 'completed' ? 'success' : 'danger',
      };
    case 'artifact':
      return { label: ARTIFACT_LABEL[record.artifactType] ?? 'File', summary: record.title, tone: 'neutral' };
    default:
      return { label: '', summary: '', tone: 'neutral' };
  }
}

const ARTIFACT_LABEL: Readonly<Record<string, string>> = {
  image: 'Image',
  screenshot: 'Image',
  video: 'Video',
  audio: 'Audio',
  code: 'CODE',
  json: 'JSON',
  csv: 'CSV',
  link: 'Link',
  html: 'Link',
};

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '@/common/daemon/json.pure';
import type { TeamNote } from '@/common/daemon/routes/memory';
import type { ProjectTask } from '@/common/records/project-task';
import { isFinished } from '@/common/tasks/task-status.pure';
import { clamp } from '@/common/text/text-clamp.pure';
import { updateJsonFile } from '@/system/json-file';

const MAX_NOTES = 24;
const MAX_NOTE_CHARS = 400;
const MAX_DONE = 10;
const MAX_SUMMARY_CHARS = 320;

/** The id as it names a file: whatever it holds, that stays in the folder of the notes. */
export const noteBoard = (taskId: string) => taskId.replace(/[^\w-]/g, '');

const fileOf = (projectDir: string, taskId: string) =>
  join(projectDir, '.brimlet', 'team-notes', `${noteBoard(taskId)}.json`);

/** Oldest first; nothing when there are none or they can't be read. */
export function readTeamNotes(projectDir: string, taskId: string): TeamNote[] {
  if (!projectDir || !noteBoard(taskId)) return [];
  try {
    return notesIn(JSON.parse(readFileSync(fileOf(projectDir, taskId), 'utf8')));
  } catch {
    return [];
  }
}

const notesIn = (stored: unknown): TeamNote[] =>
  (Array.isArray(stored) ? stored : []).flatMap((note) => {
    const text = isRecord(note) ? clamp(note.text, MAX_NOTE_CHARS) : '';
    if (!isRecord(note) || !text) return [];
    return {
      role: typeof note.role === 'string' ? note.role : 'teammate',
      ...(typeof note.agent === 'string' && { agent: note.agent }),
      text,
      at: typeof note.at === 'number' ? note.at : 0,
    };
  });

/** Gives the notes there are then. A fact that is known already stays with whoever found it first. */
export async function addTeamNote(
  projectDir: string,
  taskId: string,
  note: { text: string; role?: string; agent?: string; at?: number },
): Promise<TeamNote[]> {
  const notes = readTeamNotes(projectDir, taskId);
  const text = clamp(note.text, MAX_NOTE_CHARS);
  const isKnown = (known: readonly TeamNote[]) =>
    known.some((other) => other.text.toLowerCase() === text.toLowerCase());
  if (!projectDir || !noteBoard(taskId) || !text || isKnown(notes)) return notes;
  const { role, agent, at = Date.now() } = note;
  const added: TeamNote = { role: role || 'teammate', ...(agent && { agent }), text, at };
  const add = (known: TeamNote[]) => (isKnown(known) ? known : [...known, added].slice(-MAX_NOTES));
  return updateJsonFile(fileOf(projectDir, taskId), (stored) => add(notesIn(stored)));
}

type Step = Pick<
  ProjectTask,
  'id' | 'title' | 'role' | 'status' | 'agentType' | 'resultSummary' | 'scopePaths'
>;

/** What a step is told of the others; nothing when there is nothing to tell. */
export function teamMemoryBlock(input: {
  steps: readonly Step[];
  currentStepId: string;
  notes?: readonly TeamNote[];
}): string | undefined {
  const { notes = [] } = input;
  const others = input.steps.filter(({ id }) => id !== input.currentStepId);
  const done = others.filter(({ status }) => isFinished(status));
  const running = others.filter(({ status }) => status === 'working');
  if (done.length + running.length + notes.length === 0) return undefined;
  const earlier = done.length - MAX_DONE;
  return [
    'WHAT THE TEAM HAS ALREADY ESTABLISHED — read this instead of re-deriving it.',
    ...(done.length > 0 ? ['DONE BEFORE YOU:', ...done.slice(-MAX_DONE).map(doneLine)] : []),
    ...(earlier > 0 ? [`  …and ${earlier} earlier steps. \`brimlet task show\` has all of them.`] : []),
    ...(running.length > 0
      ? [
          'RUNNING RIGHT NOW, alongside you:',
          ...running.map(runningLine),
          'Those files belong to that step until it finishes: do not edit them, and do not wait for them either. When you cannot finish without something of that step, say what you need from it.',
        ]
      : []),
    ...(notes.length > 0
      ? ['FACTS THE TEAM LEFT FOR YOU:', ...notes.map(({ text, role }) => `  - ${text}  (${role})`)]
      : []),
    'When anything above contradicts the description of your step, say so. Never quietly pick one of the two: a plan built on two different assumptions is the expensive kind of wrong.',
    'When you find out anything that the rest of the plan will need (an address, a key you added, where you put something, a decision you had to make), they are told of it when you leave a note. Leave it:',
    '```',
    'brimlet note "the fact, in one sentence"',
    '```',
  ].join('\n');
}

function doneLine({ title, role, agentType, resultSummary }: Step): string {
  // A summary written on another tool can't be compared with one's own transcript.
  const who = `${role || 'teammate'}${agentType ? ` on ${agentType}` : ''}`;
  const said = clamp(resultSummary, MAX_SUMMARY_CHARS) || 'finished without leaving a summary';
  return `  - ${title} (${who}) — ${said}`;
}

const runningLine = ({ title, role, scopePaths }: Step) =>
  `  - ${title} (${role || 'teammate'})${scopePaths.length > 0 ? ` — has ${scopePaths.join(', ')}` : ''}`;

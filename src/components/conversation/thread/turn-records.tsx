import { ArrowRight, Lightbulb, ListTodo, type LucideIcon, ScrollText, Store } from 'lucide-react';
import type { ConversationStep } from '@/common/records/conversation';
import {
  businessActionSentence,
  stepBusinessAction,
} from '@/src/components/conversation/steps/brimlet-steps.pure';
import type { RecordsPage } from '@/src/components/files/openers';
import { Button } from '@/src/components/kit';

interface RecordKind {
  icon: LucideIcon;
  open: string;
  page: RecordsPage;
}

const WRITTEN: ReadonlyMap<string, RecordKind> = new Map([
  ['agent_created_work_item', { icon: ListTodo, open: 'Open the board', page: 'boards' }],
  ['agent_created_decision', { icon: Lightbulb, open: 'Open project memory', page: 'memory' }],
  ['agent_created_document', { icon: ScrollText, open: 'Open project memory', page: 'memory' }],
]);
const BUSINESS: RecordKind = { icon: Store, open: 'Open in Business', page: 'business' };

/** What an agent filed for later, and what it changed in the business, each where its owner finds it. */
export function TurnRecords({
  steps,
  onOpen,
}: {
  steps: readonly ConversationStep[];
  onOpen: (page: RecordsPage) => void;
}) {
  const records = steps.flatMap((step) => recordOf(step) ?? []);
  if (records.length === 0) return null;
  return (
    <ul aria-label="Records" className="mt-2 max-w-[40rem] divide-y rounded-lg border bg-surface">
      {records.map(({ id, text, kind: { icon: Icon, open, page } }) => (
        <li key={id} className="flex min-h-9 items-center gap-2 py-1 pr-1.5 pl-3">
          <Icon aria-hidden="true" className="size-4 shrink-0 text-faint" strokeWidth={1.75} />
          <span className="min-w-0 flex-1 truncate" title={text}>
            {text}
          </span>
          <Button size="xs" variant="ghost" aria-label={open} title={open} onClick={() => onOpen(page)}>
            Open
            <ArrowRight aria-hidden="true" />
          </Button>
        </li>
      ))}
    </ul>
  );
}

function recordOf(step: ConversationStep) {
  const written = step.status === 'completed' && WRITTEN.get(step.ref_type ?? '');
  if (written) return step.title ? { id: step.id, text: step.title, kind: written } : null;
  const action = stepBusinessAction(step);
  return action && { id: step.id, text: businessActionSentence(action), kind: BUSINESS };
}

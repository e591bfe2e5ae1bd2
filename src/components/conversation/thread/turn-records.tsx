/*
 * Turns the steps of a turn into a short list of records, each with a button that opens it. Every
 * step is first mapped to an icon, a text and an opener, or to nothing; the list then keeps one
 * row per record. Openers come from the caller, and a record without one is left out.
 */
import { ArrowRight, Lightbulb, ListTodo, type LucideIcon, ScrollText, Store } from 'lucide-react';
import type { ConversationStep } from '@/common/records/conversation';
import {
  businessActionSentence,
  entityOf,
  stepBusinessAction,
} from '@/src/components/conversation/steps/brimlet-steps.pure';
import type { Openers } from '@/src/components/files/openers';
import { Button } from '@/src/components/kit';

type RecordOpeners = Pick<Openers, 'onOpenEntity' | 'onOpenRecords'>;

interface TurnRecord {
  icon: LucideIcon;
  text: string;
  /**
   * Serves as both the tooltip and the accessible name of the button, whose visible text is just
   * "Open".
   */
  label: string;
  open?: () => void;
}

/** What an agent wrote down or filed, and what it changed in the business, each where its owner finds it. */
export function TurnRecords({ steps, ...openers }: RecordOpeners & { steps: readonly ConversationStep[] }) {
  const records = new Map<string, TurnRecord>();
  for (const step of steps) {
    const record = recordOf(step, openers);
    // What was written and then revised is one record.
    const id = step.ref_id ?? step.id;
    // The first openable step with an id wins: of three steps with `ref_id` "a", "b", "a", the
    // third adds no row and the first one's title stays.
    if (record?.open && !records.has(id)) records.set(id, record);
  }
  if (records.size === 0) return null;
  return (
    <ul aria-label="Records" className="mt-2 max-w-[40rem] divide-y rounded-lg border bg-surface">
      {[...records].map(([id, { icon: Icon, text, label, open }]) => (
        <li key={id} className="flex min-h-9 items-center gap-2 py-1 pr-1.5 pl-3">
          <Icon aria-hidden="true" className="size-4 shrink-0 text-faint" strokeWidth={1.75} />
          <span className="min-w-0 flex-1 truncate" title={text}>
            {text}
          </span>
          <Button size="xs" variant="ghost" aria-label={label} title={label} onClick={open}>
            Open
            <ArrowRight aria-hidden="true" />
          </Button>
        </li>
      ))}
    </ul>
  );
}

/**
 * The order of the cases matters: a completed, titled step is tried as a work item, then as an
 * entity, and only then as a business action.
 */
function recordOf(step: ConversationStep, { onOpenEntity, onOpenRecords }: RecordOpeners): TurnRecord | null {
  const { title: text, status, ref_type } = step;
  if (status === 'completed' && text) {
    if (ref_type === 'agent_created_work_item')
      return {
        icon: ListTodo,
        text,
        label: 'Open the board',
        open: onOpenRecords && (() => onOpenRecords('boards')),
      };
    const entity = entityOf(step);
    if (entity) {
      const { type, id, label } = entity;
      // Stays undefined without a handler, which makes the caller skip the record.
      const open = onOpenEntity && (() => onOpenEntity(type, id));
      return { icon: type === 'docs' ? ScrollText : Lightbulb, text, label, open };
    }
  }
  // Steps that are unfinished or have no title get here too, as the sentence is built from the
  // action.
  const action = stepBusinessAction(step);
  return (
    action && {
      icon: Store,
      text: businessActionSentence(action),
      label: 'Open in Business',
      open: onOpenRecords && (() => onOpenRecords('business')),
    }
  );
}

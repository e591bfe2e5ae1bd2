'use client';

import {
  Copy,
  File,
  FilePenLine,
  FilePlus2,
  FolderInput,
  FolderTree,
  type LucideIcon,
  Trash2,
} from 'lucide-react';
import { recordOf } from '@/common/daemon/json.pure';
import { plural } from '@/common/text/title-case.pure';
import { Button, Checkbox, cn, FoldMark, IconButton, StatusPill, type Tone } from '@/src/components/kit';
import {
  cardAnything,
  cardFlag,
  cardMaybe,
  cardRecord,
  cardRecords,
  cardText,
  cardTexts,
} from './card-data.pure';
import {
  CardCode,
  GenUIActions,
  GenUICard,
  GenUICardHeader,
  GenUICompletedBadge,
  useAnswer,
  useCardState,
  useTicked,
} from './card-kit';
import { type GenUICardProps, type GenUIState, isInteractive } from './types';

/**
 * Shows proposed file operations as a list that can be ticked, and sends back which of them may go
 * ahead. The ticks live in useTicked and the one unfolded row in useCardState, both in the card,
 * so Row holds no state and reports clicks through callbacks. While the card is interactive, the
 * answer is made from the ticks. Once there is an answer, `allowed` works out from it which
 * operations to go on listing.
 */
const readCard = cardRecord({
  title: cardText,
  description: cardText,
  base_path: cardText,
  operations: cardRecords({
    id: cardText,
    action: cardText,
    path: cardText,
    new_path: cardText,
    size: cardText,
    selected: cardAnything,
    selectable: cardFlag,
    content_preview: cardText,
    diff: cardMaybe(cardRecord({ before: cardText, after: cardText })),
  }),
  total_size: cardText,
});
/**
 * Follows the reader, so `diff` may be absent while the texts beside it are plain strings.
 */
type Operation = ReturnType<typeof readCard>['operations'][number];

/**
 * The colour is for the icon and the tone for the pill at the end of the row. 'move' and 'rename'
 * differ in their label alone.
 */
const ACTION: Readonly<Record<string, [label: string, icon: LucideIcon, colour: string, tone: Tone]>> = {
  create: ['Create', FilePlus2, 'text-success', 'success'],
  modify: ['Modify', FilePenLine, 'text-warning', 'warning'],
  delete: ['Delete', Trash2, 'text-danger', 'danger'],
  move: ['Move', FolderInput, 'text-link', 'accent'],
  rename: ['Rename', FolderInput, 'text-link', 'accent'],
  copy: ['Copy', Copy, 'text-faint', 'accent'],
};

/** The operations that an answer allowed. */
function allowed(operations: readonly Operation[], state: GenUIState, selection: readonly string[]) {
  // For operations a, b and c, an answer naming ['a', 'c'] leaves two rows, and one with
  // `approved: true` leaves three.
  const { approved, selected_operation_ids: named } = recordOf(state.action_data);
  // A cancelled card keeps its full list, so that one can still see what was turned down.
  if (state.action_type === 'cancel' || approved === true) return operations;
  // An answer without a list of ids falls back to the card's own ticks. An empty list still counts
  // as a list, and leaves no rows.
  const ids = Array.isArray(named) ? cardTexts(named) : selection;
  return operations.filter(({ id }) => ids.includes(id));
}

/** What an agent wants to do with files, for somebody to allow in whole or in part. */
export function GenUIFileChangesCard({ data, state, stepStatus, onAction }: GenUICardProps) {
  const card = readCard(data);
  const { operations } = card;
  // The first list names the ids that exist, the second those ticked at the start. Only an
  // explicit false leaves an operation unticked, so one that says nothing about `selected` begins
  // ticked. That is why the reader takes this field as it comes and not as a flag.
  const [selection, toggle] = useTicked(
    'selection',
    operations.map(({ id }) => id),
    operations.filter(({ selected }) => selected !== false).map(({ id }) => id),
  );
  // Holds the `at` of the unfolded row, or null. Being a single value, it keeps no more than one
  // row open: unfolding another folds the first.
  const [open, setOpen] = useCardState<string | null>('open', null);
  const { pending, answer } = useAnswer(onAction);
  const interactive = isInteractive({ state, stepStatus });

  // With all of three operations ticked, the button sends `{ approved: true }`; with two of them,
  // it sends those two ids under `selected_operation_ids`. `allowed` reads both shapes back, so
  // they must change together. With nothing ticked the button is disabled, and refusing everything
  // goes through Cancel.
  return (
    <GenUICard aria-label={card.title} answered={state !== null}>
      <GenUICardHeader
        icon={<FolderTree />}
        title={card.title}
        description={card.description}
        badge={state ? <GenUICompletedBadge state={state} /> : null}
      />
      <div className="space-y-1.5">
        {card.base_path ? (
          <p className="break-all font-mono text-muted-foreground text-xs">{card.base_path}</p>
        ) : null}
        <ul className="max-h-112 divide-y overflow-y-auto rounded-md border bg-raised empty:hidden">
          {(state ? allowed(operations, state, selection) : operations).map((operation) => (
            <Row
              key={operation.at}
              operation={operation}
              included={interactive ? selection.includes(operation.id) : undefined}
              onToggle={interactive && operation.selectable ? () => toggle(operation.id) : undefined}
              open={open === operation.at}
              onOpen={() => setOpen(open === operation.at ? null : operation.at)}
            />
          ))}
        </ul>
        {card.total_size ? <p className="text-muted-foreground text-xs">Total: {card.total_size}</p> : null}
      </div>
      {interactive ? (
        <GenUIActions>
          <Button
            size="sm"
            disabled={pending || selection.length === 0}
            onClick={() =>
              answer(
                'approve',
                operations.every(({ id }) => selection.includes(id))
                  ? { approved: true }
                  : { selected_operation_ids: selection },
              )
            }
          >
            {pending ? 'Applying...' : `Apply ${plural(selection.length, 'operation')}`}
          </Button>
          <Button size="sm" variant="ghost" onClick={() => answer('cancel')}>
            Cancel
          </Button>
        </GenUIActions>
      ) : null}
    </GenUICard>
  );
}

function Row({
  operation,
  included,
  onToggle,
  open,
  onOpen,
}: {
  /**
   * Its `at` serves the parent as key and as the mark of the open row; the id is what gets ticked
   * and sent.
   */
  operation: Operation;
  /** Absent once there is nothing left to decide. */
  included?: boolean;
  /**
   * Absent when the card is no longer interactive, and also for an operation that isn't
   * selectable. In the second case `included` is still given, so the row can look left out without
   * offering a box.
   */
  onToggle?: () => void;
  /**
   * Decided by the parent, which compares its one open `at` with this row's.
   */
  open: boolean;
  onOpen: () => void;
}) {
  const { action, path, new_path: target, size, content_preview: content, diff } = operation;
  // An action outside the table keeps its own word as the label, or 'Other' when it is empty, with
  // a neutral look. The check for own keys keeps out names that objects inherit.
  const [label, Icon, colour, tone]: (typeof ACTION)[string] = Object.hasOwn(ACTION, action)
    ? ACTION[action]!
    : [action || 'Other', File, 'text-faint', 'neutral'];
  // A diff counts even when both its texts are empty, since the record itself is there; an empty
  // preview doesn't.
  const detailed = Boolean(content || diff);
  // A move from a.ts to b.ts reads "a.ts → b.ts". The same words name the checkbox for screen
  // readers.
  const words = `${path}${target ? ` → ${target}` : ''}`;
  // As a label, the whole row ticks its box when clicked; without a box there is nothing to label.
  const Element = onToggle ? 'label' : 'div';
  // Compared with false on purpose: undefined means that there is no choice to show, and such a
  // row must not be dimmed.
  const row = cn(
    'flex min-w-0 flex-1 items-center gap-2.5 py-2 pl-3 text-left',
    included === false && 'bm-recedes',
  );
  const facts = (
    <>
      <Icon aria-hidden="true" className={cn('size-4 shrink-0', colour)} />
      <span className="min-w-0 flex-1 break-all font-mono text-xs">{words}</span>
      {size ? <span className="shrink-0 text-faint text-xs">{size}</span> : null}
      <StatusPill tone={tone} label={label} />
    </>
  );
  // Without a box, the whole row can be the button that unfolds it. With one, a click on the row
  // already ticks, so unfolding gets its own button, placed outside the label to keep the two
  // clicks apart.
  return (
    <li>
      <div className="flex items-center gap-1 pr-2">
        {detailed && !onToggle ? (
          <button type="button" aria-expanded={open} onClick={onOpen} className={cn('bm-focus', row)}>
            {facts}
            <FoldMark open={open} className="size-3.5 shrink-0 text-faint" />
          </button>
        ) : (
          <Element className={row}>
            {onToggle ? <Checkbox aria-label={words} checked={included} onCheckedChange={onToggle} /> : null}
            {facts}
          </Element>
        )}
        {onToggle && detailed ? (
          <IconButton size="xs" aria-expanded={open} label={`Details of ${path}`} onClick={onOpen}>
            <FoldMark open={open} />
          </IconButton>
        ) : null}
      </div>
      {open ? (
        <div className="space-y-2 px-3 pb-3">
          {content ? <CardCode className="max-h-40">{content}</CardCode> : null}
          {diff ? <BeforeAfterDiff {...diff} /> : null}
        </div>
      ) : null}
    </li>
  );
}

/**
 * Puts the two texts next to each other as they are, without comparing them line by line. They
 * stand in one column until there is width for two.
 */
const BeforeAfterDiff = ({ before, after }: { before: string; after: string }) => (
  <div className="grid gap-2 @md:grid-cols-2">
    <Side title="Before" text={before} className="text-danger" />
    <Side title="After" text={after} className="text-success" />
  </div>
);

const Side = ({ title, text: lines, className }: { title: string; text: string; className: string }) => (
  <div className="min-w-0">
    <h3 className={cn('mb-1 font-medium text-xs', className)}>{title}</h3>
    <CardCode className="max-h-60">{lines}</CardCode>
  </div>
);

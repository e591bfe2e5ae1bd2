'use client';

import {
  Check,
  CircleCheck,
  CircleHelp,
  CircleX,
  Download,
  LoaderCircle,
  type LucideIcon,
  RotateCw,
  Settings2,
  TriangleAlert,
} from 'lucide-react';
import { plural } from '@/common/text/title-case.pure';
import { groupBy } from '@/src/components/conversation/steps/work-log.pure';
import { Button, Checkbox, cn, Mono } from '@/src/components/kit';
import { cardFlag, cardRecord, cardRecords, cardText } from './card-data.pure';
import {
  CardLink,
  type CardVariant,
  GenUIActions,
  GenUICard,
  GenUICardHeader,
  GenUICompletedBadge,
  Mark,
  useAnswer,
  useTicked,
} from './card-kit';
import { type GenUICardProps, isInteractive } from './types';

/**
 * The component reads `requirements`, `status` and the other fields without a null check, so it
 * depends on this reader to give each declared field a usable value whatever the agent wrote.
 */
const readCard = cardRecord({
  title: cardText,
  description: cardText,
  overall_status: cardText,
  requirements: cardRecords({
    id: cardText,
    name: cardText,
    status: cardText,
    category: cardText,
    required_version: cardText,
    current_version: cardText,
    description: cardText,
    auto_installable: cardFlag,
    install_url: cardText,
  }),
});
/**
 * Derived from the reader, so a field added there is typed here too. An item also carries `at`,
 * which the shape above doesn't declare; the list uses it as its React key, so two items with the
 * same `id` don't clash.
 */
type Requirement = ReturnType<typeof readCard>['requirements'][number];

/**
 * The tone colours both the icon and the label of a row. The keys are the statuses a row knows;
 * `Item` looks them up and makes the icon of `checking` spin.
 */
const STATUS: Readonly<Record<string, [icon: LucideIcon, label: string, tone: string]>> = {
  checking: [LoaderCircle, 'Checking...', 'text-link'],
  installed: [CircleCheck, 'Installed', 'text-success'],
  missing: [CircleX, 'Missing', 'text-danger'],
  outdated: [TriangleAlert, 'Outdated', 'text-warning'],
  error: [CircleX, 'Error', 'text-danger'],
};
/**
 * Stands in for a status that the table above doesn't have, so that a row still gets an icon and a
 * label.
 */
const UNKNOWN: (typeof STATUS)[string] = [CircleHelp, 'Unknown', 'text-muted-foreground'];

/**
 * Other overall statuses, `checking` among them, give undefined here and leave the frame to the
 * default of `GenUICard`.
 */
const FRAME: Readonly<Record<string, CardVariant>> = { ready: 'success', issues_found: 'warning' };

/**
 * Something can be done about these two only: a row with `error`, `checking` or an unknown status
 * gets neither a checkbox nor a link.
 */
const isOpen = ({ status }: Requirement) => status === 'missing' || status === 'outdated';
/**
 * An item that is `missing` with `auto_installable` set can be ticked; the same item without the
 * flag gets a link instead, if it has an `install_url`.
 */
const isInstallable = (item: Requirement) => isOpen(item) && item.auto_installable;

/** What a piece of work needs on this computer, and what of it the agent may install. */
export function GenUIRequirementsCard({ data, state, stepStatus, onAction }: GenUICardProps) {
  const card = readCard(data);
  const { requirements, overall_status: overall } = card;
  // Decides whether the Install button is there at all, while the ticked ids decide whether it can
  // be pressed and what is sent as `install_ids`.
  const installable = requirements.filter(isInstallable).map(({ id }) => id);
  const [selected, toggle] = useTicked('selected', installable, installable);
  const { pending, answer } = useAnswer(onAction);
  // Once there is an answer, or the step is no longer in progress, the checkboxes and the buttons
  // go and the rows stay as a record.
  const interactive = isInteractive({ state, stepStatus });
  // Items with a blank category share the group "General". Headings appear only for two groups or
  // more: categories '' and 'Tools' give the headings General and Tools, while a card with nothing
  // but blank ones shows a plain list.
  const groups = groupBy(requirements, ({ category }) => category || 'General');

  // An answer takes precedence in the badge: a card whose overall status is `ready` shows the
  // completed badge once it has a `state`. An unanswered card with `issues_found` has no badge,
  // just the warning frame.
  return (
    <GenUICard aria-label={card.title} variant={FRAME[overall]} answered={state !== null}>
      <GenUICardHeader
        icon={<Settings2 />}
        title={card.title}
        description={card.description}
        badge={
          state ? (
            <GenUICompletedBadge state={state} />
          ) : overall === 'ready' ? (
            <Mark icon={<Check />} label="Ready" className="text-success" />
          ) : overall === 'checking' ? (
            <Mark icon={<LoaderCircle className="animate-spin" />} label="Checking" className="text-link" />
          ) : null
        }
      />
      {[...groups].map(([category, items]) => (
        <div key={category}>
          {groups.size > 1 ? <h3 className="mb-1 font-medium text-faint text-xs">{category}</h3> : null}
          <ul className="divide-y rounded-md border bg-raised">
            {items.map((item) => (
              <Item
                key={item.at}
                item={item}
                selected={interactive && isInstallable(item) ? selected.includes(item.id) : undefined}
                onToggle={() => toggle(item.id)}
              />
            ))}
          </ul>
        </div>
      ))}
      {interactive ? (
        <GenUIActions>
          {installable.length > 0 ? (
            <Button
              size="sm"
              disabled={pending || selected.length === 0}
              onClick={() => answer('execute', { install_ids: selected })}
            >
              <Download aria-hidden="true" />
              {pending ? 'Installing...' : `Install ${plural(selected.length, 'package')}`}
            </Button>
          ) : null}
          <Button size="sm" variant="ghost" onClick={() => answer('execute', { action: 'recheck' })}>
            <RotateCw aria-hidden="true" />
            Re-check
          </Button>
          <Button size="sm" variant="ghost" onClick={() => answer('dismiss')}>
            Skip
          </Button>
        </GenUIActions>
      ) : null}
    </GenUICard>
  );
}

/**
 * One row. The checkbox and the link exclude each other, because the first needs
 * `auto_installable` and the second needs it unset.
 */
function Item({
  item,
  selected,
  onToggle,
}: {
  item: Requirement;
  /** Absent where there is nothing to choose. */
  selected?: boolean;
  onToggle: () => void;
}) {
  // The status is the agent's own text, so only own keys count. With a plain lookup, 'constructor'
  // would find a function inherited from Object.prototype, and taking it apart as a tuple would
  // throw.
  const [Icon, label, tone] = Object.hasOwn(STATUS, item.status) ? STATUS[item.status]! : UNKNOWN;
  const { name, required_version: wanted, current_version: found, description, install_url: url } = item;
  return (
    <li className="flex items-start gap-2.5 px-3 py-2">
      {selected === undefined ? null : (
        <Checkbox aria-label={name} checked={selected} onCheckedChange={onToggle} className="mt-0.5" />
      )}
      <Icon
        aria-hidden="true"
        className={cn('mt-0.5 size-4 shrink-0', tone, item.status === 'checking' && 'animate-spin')}
      />
      <div className="min-w-0 flex-1">
        <p>
          <span className="font-medium">{name}</span>{' '}
          {wanted ? <Mono className="text-muted-foreground">{wanted}</Mono> : null}
        </p>
        {found ? <p className="text-muted-foreground text-xs">Current: {found}</p> : null}
        {description ? <p className="text-muted-foreground text-xs">{description}</p> : null}
      </div>
      <span className={cn('shrink-0 text-xs', tone)}>{label}</span>
      {isOpen(item) && !item.auto_installable && url ? (
        <CardLink url={url} className="h-[1.1875rem] shrink-0">
          <span className="sr-only">Get {name}</span>
        </CardLink>
      ) : null}
    </li>
  );
}

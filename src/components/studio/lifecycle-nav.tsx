/*
 * Draws the areas of `LIFECYCLE` as a column of buttons, marks the active one and reports a click
 * through `onSelect`; it holds no state, so the mark moves when the caller passes a new `active`.
 */
import { Activity, Database, Hammer, type LucideIcon, Rocket, ScanSearch } from 'lucide-react';
import { type AreaId, LIFECYCLE } from '@/src/components/apps/lifecycle.pure';
import { cn } from '@/src/components/kit';

/**
 * The `Record` over `AreaId` makes a new area without an icon a type error rather than an empty
 * button.
 */
const ICONS: Record<AreaId, LucideIcon> = {
  build: Hammer,
  data: Database,
  review: ScanSearch,
  release: Rocket,
  operate: Activity,
};

/** The parts of an app's life, at the left of its page. */
export function LifecycleNav({
  active,
  compact,
  onSelect,
}: {
  active: AreaId;
  /** Icons alone, for a narrow window. */
  compact: boolean;
  onSelect: (id: AreaId) => void;
}) {
  return (
    <nav
      aria-label="Lifecycle"
      className={cn('flex shrink-0 flex-col gap-1 border-r p-1.5', compact ? 'w-12' : 'w-19')}
    >
      {LIFECYCLE.map(({ id, label, hint }) => {
        // Needs its capital letter: JSX takes a lowercase tag for an HTML element.
        const Icon = ICONS[id];
        // Without the visible name, `aria-label` gives the button one and the tooltip adds it to
        // the hint. `aria-current` also carries the highlight, whose classes ask whether the
        // attribute is there, so it is left off with undefined; the text 'false' would light up
        // too.
        return (
          <button
            key={id}
            type="button"
            title={compact ? `${label} — ${hint}` : hint}
            aria-label={compact ? label : undefined}
            aria-current={id === active ? 'page' : undefined}
            onClick={() => onSelect(id)}
            className={cn(
              'bm-focus flex flex-col items-center justify-center gap-1 rounded-md text-muted-foreground transition-colors hover:bg-accent hover:text-foreground aria-[current]:bg-accent aria-[current]:text-foreground',
              compact ? 'size-9' : 'h-13',
            )}
          >
            <Icon aria-hidden="true" size={18} />
            {compact ? null : <span className="font-medium text-2xs">{label}</span>}
          </button>
        );
      })}
    </nav>
  );
}

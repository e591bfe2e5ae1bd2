/*
 * Draws the chip that names where a request goes, and the menu that changes it. The picker keeps
 * no choice of its own: the destination comes in from the caller, and a pick goes back through
 * onPick. The look of the chip and the shell of its menu are exported, so that other chips can
 * behave alike, above all in handing the focus on when the menu closes.
 */
import { ChevronDown } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn, Menu, MenuContent, MenuItem, MenuTrigger } from '@/src/components/kit';
import { DESTINATION_ICON } from './home-modes';
import { DESTINATION_EXPLANATION, DESTINATION_LABEL, type WorkDestination } from './work-intent';

/**
 * The menu lists destinations in the order in which DESTINATION_LABEL declares them, as string
 * keys keep their order of insertion. The cast is needed because Object.keys returns plain
 * strings.
 */
const ORDER = Object.keys(DESTINATION_LABEL) as WorkDestination[];

/** What the chips above the text look like: where it goes, and in which project or app. */
export const CHIP =
  'bm-focus inline-flex h-7 min-w-0 items-center gap-1.5 rounded-md px-2 text-sm transition-colors hover:bg-accent data-[state=open]:bg-accent';

/** What such a chip opens. Whoever has chosen goes on writing. */
export const ChipMenu = ({ onClosed, children }: { onClosed: () => void; children: ReactNode }) => (
  <MenuContent
    sideOffset={6}
    className="w-64"
    onCloseAutoFocus={(event) => {
      // On closing, the menu would put the focus back on its trigger. That is prevented first, so
      // that onClosed can place it elsewhere, such as in the text field.
      event.preventDefault();
      onClosed();
    }}
  >
    {children}
  </MenuContent>
);

/** Who carries the request out. */
export function DestinationPicker({
  destination,
  isOffered,
  onPick,
  onClosed,
}: {
  destination: WorkDestination;
  /**
   * Handed straight to filter, which also passes the index and the array. A function with an
   * optional second parameter would misread them.
   */
  isOffered: (destination: WorkDestination) => boolean;
  onPick: (destination: WorkDestination) => void;
  /** Takes the focus. */
  onClosed: () => void;
}) {
  // The chip shows the current destination even if isOffered would leave it out of the menu.
  const Icon = DESTINATION_ICON[destination];
  const label = DESTINATION_LABEL[destination];
  return (
    <Menu>
      <MenuTrigger
        aria-label={`Send to ${label}. Change where this goes`}
        className={cn(CHIP, 'bg-primary-soft font-medium text-link hover:bg-primary-soft')}
      >
        <Icon aria-hidden="true" className="size-3.5" />
        {label}
        <ChevronDown aria-hidden="true" className="size-3 opacity-70" />
      </MenuTrigger>
      <ChipMenu onClosed={onClosed}>
        {ORDER.filter(isOffered).map((id) => {
          const Own = DESTINATION_ICON[id];
          // Turned into undefined below when false, so that the other items carry no aria-current
          // at all.
          const chosen = id === destination;
          return (
            <MenuItem
              key={id}
              onSelect={() => onPick(id)}
              aria-current={chosen || undefined}
              className="items-start"
            >
              <Own className={cn('mt-0.5', chosen && 'text-link')} />
              <span className="min-w-0">
                <span className={cn('block font-medium', chosen && 'text-link')}>
                  {DESTINATION_LABEL[id]}
                </span>
                <span className="block text-muted-foreground text-xs">{DESTINATION_EXPLANATION[id]}</span>
              </span>
            </MenuItem>
          );
        })}
      </ChipMenu>
    </Menu>
  );
}

'use client';

import { Check, type LucideIcon } from 'lucide-react';
import {
  ContextMenu as ContextPrimitive,
  DropdownMenu as MenuPrimitive,
  Popover as PopoverPrimitive,
  Slot,
  Tooltip as TooltipPrimitive,
} from 'radix-ui';
import type { ComponentProps, ReactElement, ReactNode } from 'react';
import { cn } from './cn';
import { returnUnlessBusy } from './use-return-focus';

/**
 * Shared by the popover and both kinds of menu. Radix may focus the panel itself as it opens;
 * outline-none keeps the browser's ring off it.
 */
const PANEL = 'z-50 animate-brimlet-in rounded-lg bg-popover text-popover-foreground shadow-lg outline-none';

export const Popover = PopoverPrimitive.Root;
export const PopoverTrigger = PopoverPrimitive.Trigger;

/**
 * onCloseAutoFocus is taken out of rest to be wrapped. Left there, it would come in again with the
 * spread, after the wrapped one, and replace it. MenuContent does the same.
 */
export function PopoverContent({
  className,
  align = 'start',
  sideOffset = 6,
  collisionPadding = 8,
  onCloseAutoFocus,
  ...rest
}: ComponentProps<typeof PopoverPrimitive.Content>) {
  return (
    <PopoverPrimitive.Portal>
      <PopoverPrimitive.Content
        align={align}
        sideOffset={sideOffset}
        collisionPadding={collisionPadding}
        className={cn(PANEL, 'w-72 p-3', className)}
        onCloseAutoFocus={returnUnlessBusy(onCloseAutoFocus)}
        {...rest}
      />
    </PopoverPrimitive.Portal>
  );
}

export const Menu = MenuPrimitive.Root;
export const MenuTrigger = MenuPrimitive.Trigger;
export const ContextMenu = ContextPrimitive.Root;
export const ContextMenuTrigger = ContextPrimitive.Trigger;

/**
 * Radix sets this variable on a dropdown menu's content: the height left between the trigger and
 * the window's edge. A longer menu scrolls within itself. Context menus have a variable of another
 * name, so this string isn't for them.
 */
const MENU = 'max-h-(--radix-dropdown-menu-content-available-height) min-w-44 max-w-sm overflow-y-auto p-1';

export function MenuContent({
  className,
  align = 'start',
  sideOffset = 4,
  collisionPadding = 8,
  onCloseAutoFocus,
  ...rest
}: ComponentProps<typeof MenuPrimitive.Content>) {
  return (
    <MenuPrimitive.Portal>
      <MenuPrimitive.Content
        align={align}
        sideOffset={sideOffset}
        collisionPadding={collisionPadding}
        className={cn(PANEL, MENU, className)}
        onCloseAutoFocus={returnUnlessBusy(onCloseAutoFocus)}
        {...rest}
      />
    </MenuPrimitive.Portal>
  );
}

/**
 * It opens at the pointer, so there is no align or sideOffset to preset. A caller's
 * collisionPadding comes later, with the spread, and replaces the 8.
 */
export function ContextMenuContent({ className, ...rest }: ComponentProps<typeof ContextPrimitive.Content>) {
  return (
    <ContextPrimitive.Portal>
      <ContextPrimitive.Content
        collisionPadding={8}
        className={cn(PANEL, 'min-w-44 max-w-sm p-1', className)}
        {...rest}
      />
    </ContextPrimitive.Portal>
  );
}

/**
 * Radix sets data-highlighted for pointer and arrow keys alike; hover would miss the keys. Icons
 * get this size and colour only without a size- or text- class of their own. MenuCheckboxItem
 * needs relative to place its check.
 */
const ITEM =
  "wrap-anywhere relative flex select-none items-center gap-2 rounded-sm px-2 py-1.5 text-sm outline-none data-[disabled]:pointer-events-none data-[disabled]:opacity-40 data-[highlighted]:bg-accent [&_svg:not([class*='size-'])]:size-4 [&_svg:not([class*='text-'])]:text-muted-foreground [&_svg]:shrink-0";
const DANGER = "text-danger [&_svg:not([class*='text-'])]:text-danger data-[highlighted]:bg-danger/10";

interface ItemLook {
  variant?: 'default' | 'destructive';
  /** Keys that do the same, shown at the right. */
  shortcut?: ReactNode;
}

/**
 * With asChild the caller's element becomes the row. Slottable marks which child that is, and the
 * shortcut goes inside it, after its own content; without the mark Radix could find two children
 * where it needs one.
 */
export function MenuItem({
  variant,
  shortcut,
  className,
  children,
  ...rest
}: ComponentProps<typeof MenuPrimitive.Item> & ItemLook) {
  return (
    <MenuPrimitive.Item className={cn(ITEM, variant === 'destructive' && DANGER, className)} {...rest}>
      <Slot.Slottable>{children}</Slot.Slottable>
      {shortcut ? <span className="ml-auto shrink-0 pl-4 text-faint text-xs">{shortcut}</span> : null}
    </MenuPrimitive.Item>
  );
}

/**
 * Differs from MenuItem in the primitive alone: a Radix item finds its menu through the context of
 * its own kind and can't stand in the other. Change the two together.
 */
export function ContextMenuItem({
  variant,
  shortcut,
  className,
  children,
  ...rest
}: ComponentProps<typeof ContextPrimitive.Item> & ItemLook) {
  return (
    <ContextPrimitive.Item className={cn(ITEM, variant === 'destructive' && DANGER, className)} {...rest}>
      <Slot.Slottable>{children}</Slot.Slottable>
      {shortcut ? <span className="ml-auto shrink-0 pl-4 text-faint text-xs">{shortcut}</span> : null}
    </ContextPrimitive.Item>
  );
}

/**
 * The check isn't drawn while the item is unchecked. It lies in the room that pr-8 keeps free, so
 * the text doesn't shift as it comes and goes.
 */
export function MenuCheckboxItem({
  className,
  children,
  ...rest
}: ComponentProps<typeof MenuPrimitive.CheckboxItem>) {
  return (
    <MenuPrimitive.CheckboxItem className={cn(ITEM, 'pr-8', className)} {...rest}>
      <Slot.Slottable>{children}</Slot.Slottable>
      <MenuPrimitive.ItemIndicator className="absolute right-2">
        <Check aria-hidden="true" className="size-3.5 text-link" />
      </MenuPrimitive.ItemIndicator>
    </MenuPrimitive.CheckboxItem>
  );
}

/** A row of choices of which one holds; the menu stays open to show it. */
export function MenuChoices<V extends string>({
  label,
  value,
  onChange,
  options,
}: {
  label: string;
  value: V;
  onChange: (value: V) => void;
  options: readonly { id: V; label: string; icon: LucideIcon }[];
}) {
  return (
    <MenuPrimitive.RadioGroup
      aria-label={label}
      value={value}
      className="flex gap-0.5 rounded-md bg-muted p-0.5"
    >
      {options.map(({ id, label: name, icon: Icon }) => (
        <MenuPrimitive.RadioItem
          key={id}
          value={id}
          onSelect={(event) => {
            event.preventDefault();
            // Runs on each select, also of the option that already holds, since it hangs on
            // onSelect and not on the group's onValueChange.
            onChange(id);
          }}
          className="flex h-6.5 flex-1 select-none items-center justify-center gap-1 rounded-sm font-medium text-muted-foreground text-xs outline-none data-[state=checked]:bg-chosen data-[highlighted]:text-foreground data-[state=checked]:text-foreground data-[state=checked]:shadow-sm data-[highlighted]:ring-2 data-[highlighted]:ring-(--bm-blue-text)/50"
        >
          <Icon aria-hidden="true" className="size-3.5" />
          {name}
        </MenuPrimitive.RadioItem>
      ))}
    </MenuPrimitive.RadioGroup>
  );
}

export function MenuLabel({ className, ...rest }: ComponentProps<typeof MenuPrimitive.Label>) {
  return <MenuPrimitive.Label className={cn('px-2 pt-1.5 pb-1 text-faint text-xs', className)} {...rest} />;
}

/**
 * -mx-1 takes back the p-1 of the menu, so that the line runs from edge to edge.
 */
export function MenuSeparator({ className, ...rest }: ComponentProps<typeof MenuPrimitive.Separator>) {
  return <MenuPrimitive.Separator className={cn('-mx-1 my-1 h-px bg-border', className)} {...rest} />;
}

/** Words for a control that shows only an icon, or a text that had to be cut. */
export function Tooltip({
  label,
  side = 'top',
  children,
}: {
  label: ReactNode;
  side?: ComponentProps<typeof TooltipPrimitive.Content>['side'];
  /**
   * Must pass on the props and the ref it is given: asChild puts the trigger's on it instead of
   * drawing a button around it.
   */
  children: ReactElement;
}) {
  // When an empty label becomes a filled one, or the other way round, what stands around the child
  // changes, so React mounts the child anew and its state is lost.
  if (!label) return children;
  return (
    <TooltipPrimitive.Provider delayDuration={350} skipDelayDuration={200}>
      <TooltipPrimitive.Root>
        <TooltipPrimitive.Trigger asChild>{children}</TooltipPrimitive.Trigger>
        <TooltipPrimitive.Portal>
          <TooltipPrimitive.Content
            side={side}
            sideOffset={6}
            collisionPadding={8}
            data-theme="dark"
            className="z-50 max-w-72 animate-brimlet-in rounded-md bg-raised px-2 py-1 text-foreground text-xs shadow-lg"
          >
            {label}
          </TooltipPrimitive.Content>
        </TooltipPrimitive.Portal>
      </TooltipPrimitive.Root>
    </TooltipPrimitive.Provider>
  );
}

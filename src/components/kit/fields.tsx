'use client';

import { Check, ChevronDown } from 'lucide-react';
import {
  Checkbox as CheckboxPrimitive,
  Select as SelectPrimitive,
  Slider as SliderPrimitive,
  Switch as SwitchPrimitive,
} from 'radix-ui';
import { type ComponentProps, type ReactNode, useState } from 'react';
import { cn } from './cn';
import { FIELD } from './field';
import { returnUnlessBusy } from './use-return-focus';

/**
 * The thumb slides by just the room the track leaves it: the track is 8 units wide, the padding
 * takes half a unit on both sides, the thumb 3.5, so 8 − 1 − 3.5 = 3.5, which is
 * `translate-x-3.5`. Whoever changes one of these sizes has to work out the others again.
 * `className` is taken out of the rest so that it is merged with the look instead of replacing it.
 */
export function Switch({ className, ...rest }: ComponentProps<typeof SwitchPrimitive.Root>) {
  return (
    <SwitchPrimitive.Root
      className={cn(
        'bm-focus inline-flex h-4.5 w-8 shrink-0 items-center rounded-full bg-(--bm-border-control) p-0.5 transition-colors hover:bg-(--bm-text-tertiary)/60 disabled:opacity-50 data-[state=checked]:bg-primary',
        className,
      )}
      {...rest}
    >
      <SwitchPrimitive.Thumb className="size-3.5 rounded-full bg-white shadow-sm transition-transform duration-(--bm-motion-fast) data-[state=checked]:translate-x-3.5" />
    </SwitchPrimitive.Root>
  );
}

/**
 * Whether it is ticked is kept by the primitive, or by the caller through `checked`; the look
 * follows from `data-state`. The tick is hidden from screen readers because the root already tells
 * them its state.
 */
export function Checkbox({ className, ...rest }: ComponentProps<typeof CheckboxPrimitive.Root>) {
  return (
    <CheckboxPrimitive.Root
      className={cn(
        'bm-focus grid size-4 shrink-0 place-items-center rounded-[4px] border border-input bg-raised text-primary-foreground disabled:opacity-50 data-[state=checked]:border-primary data-[state=checked]:bg-primary',
        className,
      )}
      {...rest}
    >
      <CheckboxPrimitive.Indicator>
        <Check aria-hidden="true" className="size-3" strokeWidth={3} />
      </CheckboxPrimitive.Indicator>
    </CheckboxPrimitive.Root>
  );
}

export function Slider({ className, ...rest }: ComponentProps<typeof SliderPrimitive.Root>) {
  // One thumb is drawn per value, so the length of the array decides how many there are: `[20,
  // 80]` gives two, `[40]` one, and neither `value` nor `defaultValue` gives one, for the 0 of the
  // fallback. Thumbs carry the role of a slider, which is why the label is repeated on them and
  // not left on the root alone.
  const thumbs = rest.value ?? rest.defaultValue ?? [0];
  return (
    <SliderPrimitive.Root
      className={cn('relative flex h-5 w-full touch-none select-none items-center', className)}
      {...rest}
    >
      <SliderPrimitive.Track className="relative h-1 grow overflow-hidden rounded-full bg-secondary">
        <SliderPrimitive.Range className="absolute h-full bg-primary" />
      </SliderPrimitive.Track>
      {thumbs.map((_, index) => (
        <SliderPrimitive.Thumb
          // biome-ignore lint/suspicious/noArrayIndexKey: a thumb is its place in the range
          key={index}
          aria-label={rest['aria-label']}
          className="bm-focus block size-3.5 rounded-full border border-input bg-white shadow-sm"
        />
      ))}
    </SliderPrimitive.Root>
  );
}

export interface SelectOption {
  /**
   * Has to be unique within a list, as it is the React key too, and must not be empty: Radix
   * throws on an item with an empty value, since that stands for nothing chosen.
   */
  value: string;
  label: ReactNode;
  /**
   * Stands outside `ItemText`, so it is read in the open list but not copied into the closed box,
   * unlike `icon` and `label`.
   */
  hint?: ReactNode;
  icon?: ReactNode;
  disabled?: boolean;
}

/** A longer list is drawn only while it is open: hundreds of choices would slow down all that is typed beside them. */
const ALWAYS_DRAWN = 50;

/** One of a list. An empty `value` shows the placeholder. */
export function Select({
  value,
  onChange,
  options,
  placeholder = 'Choose…',
  disabled,
  className,
  ...rest
}: {
  value: string;
  onChange: (value: string) => void;
  options: readonly SelectOption[];
  placeholder?: string;
  disabled?: boolean;
  className?: string;
  /**
   * Goes to the trigger with the `aria-` properties below, so a label that names this id leads to
   * the part that takes the focus.
   */
  id?: string;
  'aria-label'?: string;
  'aria-invalid'?: true;
  'aria-describedby'?: string;
}) {
  // Held here and not left to Radix, because the number of items drawn depends on it.
  const [open, setOpen] = useState(false);
  // The chosen option stays drawn while a long list is closed, as Radix takes the words in the
  // trigger from the item that is mounted. Of 200 options one is left, of 50 all are; with a value
  // that is in no option, a long closed list has no items.
  const drawn =
    open || options.length <= ALWAYS_DRAWN ? options : options.filter((option) => option.value === value);
  return (
    <SelectPrimitive.Root
      value={value}
      onValueChange={onChange}
      open={open}
      onOpenChange={setOpen}
      disabled={disabled}
    >
      <SelectPrimitive.Trigger
        className={cn(
          FIELD,
          'flex h-8 items-center justify-between gap-2 text-left data-[placeholder]:text-faint [&>span]:flex [&>span]:min-w-0 [&>span]:items-center [&>span]:gap-2 [&>span]:truncate',
          className,
        )}
        {...rest}
      >
        <SelectPrimitive.Value placeholder={placeholder} />
        <SelectPrimitive.Icon asChild>
          <ChevronDown aria-hidden="true" className="size-3.5 shrink-0 text-faint" />
        </SelectPrimitive.Icon>
      </SelectPrimitive.Trigger>
      <SelectPrimitive.Portal>
        <SelectPrimitive.Content
          position="popper"
          sideOffset={4}
          onCloseAutoFocus={returnUnlessBusy()}
          className="z-50 max-h-(--radix-select-content-available-height) min-w-(--radix-select-trigger-width) max-w-(--radix-select-content-available-width) animate-brimlet-in overflow-hidden rounded-lg bg-popover p-1 shadow-lg"
        >
          <SelectPrimitive.Viewport>
            {drawn.map((option) => (
              <SelectPrimitive.Item
                key={option.value}
                value={option.value}
                disabled={option.disabled}
                className="relative flex select-none items-center gap-2 rounded-sm py-1.5 pr-7 pl-2 text-sm outline-none data-[disabled]:opacity-40 data-[highlighted]:bg-accent"
              >
                <div className="min-w-0 [&>span]:flex [&>span]:items-center [&>span]:gap-2">
                  <SelectPrimitive.ItemText>
                    {option.icon}
                    <span className="truncate">{option.label}</span>
                  </SelectPrimitive.ItemText>
                  {option.hint ? <p className="text-faint text-xs">{option.hint}</p> : null}
                </div>
                <SelectPrimitive.ItemIndicator className="absolute right-2">
                  <Check aria-hidden="true" className="size-3.5 text-link" />
                </SelectPrimitive.ItemIndicator>
              </SelectPrimitive.Item>
            ))}
          </SelectPrimitive.Viewport>
        </SelectPrimitive.Content>
      </SelectPrimitive.Portal>
    </SelectPrimitive.Root>
  );
}

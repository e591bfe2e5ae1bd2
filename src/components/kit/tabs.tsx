'use client';

import { Tabs as Primitive, RadioGroup, ToggleGroup } from 'radix-ui';
import { type ComponentProps, type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';
import { cn } from './cn';
import { isFocusFree } from './use-return-focus';

export function Tabs({ className, ...rest }: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root className={cn('flex flex-col', className)} {...rest} />;
}

/** `line`: sections of a page. `segmented`: two or three views of one small thing. */
export function TabsList({
  className,
  variant = 'line',
  ...rest
}: ComponentProps<typeof Primitive.List> & { variant?: 'line' | 'segmented' }) {
  return (
    <Primitive.List
      data-variant={variant}
      className={cn(
        'group/tabs flex items-center',
        variant === 'line' ? 'flex-wrap gap-x-5 border-b' : 'gap-0.5 rounded-md bg-muted p-0.5',
        className,
      )}
      {...rest}
    />
  );
}

const LINE =
  'group-data-[variant=line]/tabs:-mb-px group-data-[variant=line]/tabs:h-9 group-data-[variant=line]/tabs:rounded-t-sm group-data-[variant=line]/tabs:border-b-2 group-data-[variant=line]/tabs:border-transparent group-data-[variant=line]/tabs:data-[state=active]:border-primary';
const SEGMENTED =
  'group-data-[variant=segmented]/tabs:h-8 group-data-[variant=segmented]/tabs:flex-1 group-data-[variant=segmented]/tabs:rounded-sm group-data-[variant=segmented]/tabs:px-3 group-data-[variant=segmented]/tabs:data-[state=active]:bg-chosen group-data-[variant=segmented]/tabs:data-[state=active]:shadow-sm';

export function TabsTrigger({ className, ...rest }: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Trigger
      className={cn(
        "bm-focus inline-flex items-center justify-center gap-1.5 font-medium text-muted-foreground text-sm transition-colors hover:text-foreground data-[state=active]:text-foreground [&_svg:not([class*='size-'])]:size-4",
        LINE,
        SEGMENTED,
        className,
      )}
      {...rest}
    />
  );
}

export function TabsContent({ className, ...rest }: ComponentProps<typeof Primitive.Content>) {
  return <Primitive.Content className={cn('bm-focus min-h-0 flex-1 rounded-sm', className)} {...rest} />;
}

interface SegmentedOption<V extends string> {
  value: V;
  label: ReactNode;
  icon?: ReactNode;
}

interface SegmentedProps<V extends string> {
  value: V;
  onChange: (value: V) => void;
  options: readonly SegmentedOption<V>[];
  size?: 'sm' | 'md';
  /** Names the row for people who listen to the page. */
  label?: string;
  className?: string;
}

const ROW = 'inline-flex items-center gap-0.5 rounded-md bg-muted p-0.5';
const segment = (size: 'sm' | 'md', isChosen: boolean) =>
  cn(
    "bm-focus inline-flex items-center justify-center gap-1.5 whitespace-nowrap rounded-sm font-medium text-muted-foreground transition-colors hover:text-foreground [&_svg:not([class*='size-'])]:size-3.5",
    size === 'sm' ? 'h-6 px-2 text-xs' : 'h-7 px-2.5 text-sm',
    isChosen && 'bg-chosen text-foreground shadow-sm',
  );

/** Without it, the items of such a group say that they are radio buttons. */
const TAB = { role: 'tab', 'aria-checked': undefined } as const;

/** The name of a row that is just going, with the keyboard on it. */
let left: string | undefined;

/** A row that each view draws for itself is a new one as the view changes. The keyboard stays on what was pressed. */
function useKeptFocus(label: string | undefined) {
  const row = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const own = row.current;
    if (left && left === label && isFocusFree())
      own?.querySelector<HTMLElement>('[aria-selected=true]')?.focus({ preventScroll: true });
    return () => {
      if (own?.contains(document.activeElement)) left = label;
    };
  }, [label]);
  // The new row came together with that, or not at all.
  useEffect(
    () => () => {
      left = undefined;
    },
    [],
  );
  return row;
}

/** Leads from one view to another. Arrows go along the row; what opens is pressed, since it may take a while to be there. */
export function SegmentedTabs<V extends string>({
  value,
  onChange,
  options,
  size = 'md',
  label,
  className,
}: SegmentedProps<V>) {
  const row = useKeptFocus(label);
  return (
    <ToggleGroup.Root
      ref={row}
      type="single"
      role="tablist"
      value={value}
      // Pressing the chosen one again would clear it.
      onValueChange={(next) => next && onChange(next as V)}
      aria-label={label}
      className={cn(ROW, className)}
    >
      {options.map((option) => (
        <ToggleGroup.Item
          key={option.value}
          value={option.value}
          {...TAB}
          aria-selected={option.value === value}
          className={segment(size, option.value === value)}
        >
          {option.icon}
          {option.label}
        </ToggleGroup.Item>
      ))}
    </ToggleGroup.Root>
  );
}

/** A setting, a filter or a field of which exactly one value holds: arrows choose it, as with all radio buttons. */
export function SegmentedChoice<V extends string>({
  value,
  onChange,
  options,
  size = 'md',
  label,
  className,
}: SegmentedProps<V>) {
  return (
    <RadioGroup.Root
      value={value}
      onValueChange={(next) => onChange(next as V)}
      aria-label={label}
      className={cn(ROW, className)}
    >
      {options.map((option) => (
        <RadioGroup.Item
          key={option.value}
          value={option.value}
          // Home and End only lead there.
          onKeyDown={({ key, currentTarget }) => key === 'Enter' && currentTarget.click()}
          className={segment(size, option.value === value)}
        >
          {option.icon}
          {option.label}
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  );
}

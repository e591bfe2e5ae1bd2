'use client';

import { ChevronDown } from 'lucide-react';
import { Button, Menu, MenuCheckboxItem, MenuContent, MenuTrigger } from '@/src/components/kit';

/** One choice out of a list that may be long; the button shows it. */
export function FilterDropdown<V extends string>({
  label,
  value,
  options,
  onSelect,
}: {
  label: string;
  /**
   * When no option has this value, the button falls back to label and no item is checked.
   */
  value: V;
  /**
   * Each value is also the React key of its item, so values must differ within one list.
   */
  options: readonly { value: V; label: string }[];
  /**
   * Also called when the checked option is picked again: the new checked state is ignored, so a
   * choice can be changed here but not cleared.
   */
  onSelect: (value: V) => void;
}) {
  return (
    <Menu>
      <MenuTrigger asChild>
        <Button size="sm" variant="outline" aria-label={label} className="max-w-56">
          <span className="truncate">{options.find((option) => option.value === value)?.label ?? label}</span>
          <ChevronDown aria-hidden="true" className="text-faint" />
        </Button>
      </MenuTrigger>
      <MenuContent className="max-h-72">
        {options.map((option) => (
          <MenuCheckboxItem
            key={option.value}
            checked={option.value === value}
            onCheckedChange={() => onSelect(option.value)}
          >
            {option.label}
          </MenuCheckboxItem>
        ))}
      </MenuContent>
    </Menu>
  );
}

import type { ComponentProps } from 'react';
import { Button } from '@/src/components/kit';

/** A small control with an icon alone. `pressed`: what it shows is there. */
export function ToolButton({
  label,
  pressed,
  ...rest
}: { label: string; pressed?: boolean } & Omit<ComponentProps<typeof Button>, 'variant' | 'size'>) {
  return (
    <Button
      variant="ghost"
      size="icon-xs"
      title={label}
      aria-label={label}
      aria-pressed={pressed}
      {...rest}
      className={`size-7 aria-pressed:bg-secondary aria-pressed:text-foreground ${rest.className ?? ''}`}
    />
  );
}

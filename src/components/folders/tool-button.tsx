import type { ComponentProps } from 'react';
import { IconButton } from '@/src/components/kit';

/** A small control with an icon alone. `pressed`: what it shows is there. */
export function ToolButton({
  pressed,
  className = '',
  ...rest
}: { label: string; pressed?: boolean } & Omit<ComponentProps<'button'>, 'aria-label'>) {
  return (
    <IconButton
      size="tool"
      aria-pressed={pressed}
      className={`[&_svg:not([class*='size-'])]:size-3.5 aria-pressed:bg-secondary aria-pressed:text-foreground ${className}`}
      {...rest}
    />
  );
}

import { LoaderCircle } from 'lucide-react';
import type { ComponentPropsWithRef, ReactNode } from 'react';
import { Button, type ButtonProps } from './button';
import { cn } from './cn';

const SHARED =
  'inline-flex shrink-0 select-none items-center justify-center gap-2 whitespace-nowrap rounded-md font-medium text-sm bm-focus transition-[color,background-color,transform] duration-(--bm-motion-fast) ease-(--bm-ease) active:scale-[0.98] disabled:pointer-events-none disabled:opacity-40 [&_svg]:shrink-0';

const QUIET =
  'text-muted-foreground hover:bg-(--bm-fill) hover:text-foreground active:bg-(--bm-fill-strong) data-[state=open]:bg-(--bm-fill) data-[state=open]:text-foreground';

const SIZE = { md: 'h-9 px-3', lg: 'h-11 px-4' };

export type ActionProps = ComponentPropsWithRef<'button'> & {
  size?: 'md' | 'lg';
  /** Disables the button and turns its icon into a spinner. */
  loading?: boolean;
  icon?: ReactNode;
};

function Action({ size = 'lg', loading = false, icon, disabled, className, children, ...rest }: ActionProps) {
  return (
    <button
      type="button"
      {...rest}
      disabled={disabled || loading}
      aria-busy={loading || undefined}
      className={cn(SHARED, SIZE[size], className)}
    >
      {loading ? <LoaderCircle aria-hidden="true" className="size-4 animate-spin" /> : icon}
      {children}
    </button>
  );
}

/** The one thing to do next on a page or in a dialog. */
export function PrimaryAction({ className, ...rest }: ActionProps) {
  return (
    <Action
      className={cn(
        'bg-(--bm-blue) text-(--bm-text-on-accent) hover:bg-(--bm-blue-hover) active:bg-(--bm-blue-pressed)',
        className,
      )}
      {...rest}
    />
  );
}

export function QuietAction({ className, ...rest }: ActionProps) {
  return <Action className={cn(QUIET, className)} {...rest} />;
}

type IconButtonProps = Omit<ComponentPropsWithRef<'button'>, 'aria-label'> & { label: string } & (
    | { size?: 'md' | 'lg'; variant?: undefined; loading?: undefined }
    /** Within rows, bars of tools and headings. */
    | ({ size: 'xs' | 'tool' | 'sm' } & Pick<ButtonProps, 'variant' | 'loading'>)
  );

/** A square button with an icon alone; its label names it and shows as its tooltip. */
export function IconButton({
  label,
  size = 'lg',
  variant = 'ghost',
  loading,
  children,
  className,
  ...rest
}: IconButtonProps) {
  if (size !== 'md' && size !== 'lg') {
    return (
      <Button
        aria-label={label}
        title={label}
        variant={variant}
        size={`icon-${size}`}
        loading={loading}
        icon={children}
        className={className}
        {...rest}
      />
    );
  }
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      className={cn(
        SHARED,
        QUIET,
        size === 'lg' ? 'size-11' : 'size-9',
        "[&_svg:not([class*='size-'])]:size-4",
        className,
      )}
      {...rest}
    >
      {children}
    </button>
  );
}

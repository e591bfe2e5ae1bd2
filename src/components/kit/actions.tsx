import { RotateCw } from 'lucide-react';
import { Button, type ButtonProps } from './button';
import { cn } from './cn';

type ActionProps = Omit<ButtonProps, 'size' | 'variant'>;

/** What ends a dialog or leads on from a page. */
export const PrimaryAction = (props: ActionProps) => <Button size="action" {...props} />;

/** The other way out. */
export const QuietAction = (props: ActionProps) => <Button size="action" variant="ghost" {...props} />;

type IconButtonProps = Omit<ButtonProps, 'aria-label' | 'size' | 'asChild' | 'icon'> & {
  label: string;
  /** Small ones are for rows, bars of tools and headings. */
  size?: 'xs' | 'tool' | 'sm' | 'md' | 'lg';
};

/** A square button with an icon alone; its label names it and shows as its tooltip. */
export function IconButton({ label, size = 'lg', variant = 'ghost', children, ...rest }: IconButtonProps) {
  return (
    <Button
      aria-label={label}
      title={label}
      variant={variant}
      size={`icon-${size}`}
      icon={children}
      {...rest}
    />
  );
}

type RefreshButtonProps = Pick<ButtonProps, 'onClick' | 'disabled' | 'className' | 'title' | 'children'> & {
  /** Its arrow turns. */
  refreshing: boolean;
  label?: string;
  size?: 'xs' | 'sm';
};

/** Reads again what it stands beside. Without words of its own it is as small as its icon. */
export function RefreshButton({
  refreshing,
  label = 'Refresh',
  size = 'sm',
  children,
  ...rest
}: RefreshButtonProps) {
  // Pages also read by themselves. What is there at once is no reason to turn.
  const arrow = (
    <RotateCw aria-hidden="true" className={cn(refreshing && 'animate-spin [animation-delay:150ms]')} />
  );
  return children ? (
    <Button size={size} variant="ghost" icon={arrow} {...rest}>
      {children}
    </Button>
  ) : (
    <IconButton size={size} label={label} {...rest}>
      {arrow}
    </IconButton>
  );
}

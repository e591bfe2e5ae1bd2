/*
 * Turns a few props into the look of a box or of a thin dividing line, and spreads the remaining
 * ones onto the element last, so that a caller's attributes win.
 */
import type { ComponentPropsWithRef, CSSProperties, ElementType } from 'react';
import { cn } from './cn';

const ELEVATION = {
  flat: 'bg-surface',
  raised: 'bg-surface shadow-sm',
  floating: 'bg-raised shadow-lg',
};

const RADIUS = {
  none: 'rounded-none',
  sm: 'rounded-sm',
  md: 'rounded-md',
  lg: 'rounded-lg',
  xl: 'rounded-xl',
};

export type SurfaceProps = ComponentPropsWithRef<'div'> & {
  elevation?: keyof typeof ELEVATION;
  radius?: keyof typeof RADIUS;
  bordered?: boolean;
  /**
   * Whatever stands here gets className and the remaining props, so a component has to pass them
   * on to show the look.
   */
  as?: ElementType;
};

export function Surface({
  elevation = 'raised',
  radius = 'lg',
  bordered = false,
  as: Element = 'div',
  className,
  ...rest
}: SurfaceProps) {
  return (
    <Element
      className={cn(ELEVATION[elevation], RADIUS[radius], bordered && 'border border-border', className)}
      {...rest}
    />
  );
}

export type HairlineProps = ComponentPropsWithRef<'div'> & {
  orientation?: 'horizontal' | 'vertical';
  /** Pixels left free at both ends of the line. */
  inset?: number;
};

export function Hairline({
  orientation = 'horizontal',
  inset = 0,
  className,
  style,
  ...rest
}: HairlineProps) {
  // An inset of 12 leaves 12px left and right of a horizontal line, or above and below a vertical
  // one. The same margin in the caller's style replaces it.
  const margins: CSSProperties =
    orientation === 'horizontal'
      ? { marginLeft: inset, marginRight: inset }
      : { marginTop: inset, marginBottom: inset };
  // A vertical line has no height of its own: self-stretch takes it from the flex row that it
  // stands in.
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule element has no vertical form
    <div
      role="separator"
      aria-orientation={orientation}
      className={cn(
        'shrink-0 bg-border',
        orientation === 'horizontal' ? 'h-px' : 'w-px self-stretch',
        className,
      )}
      style={{ ...margins, ...style }}
      {...rest}
    />
  );
}

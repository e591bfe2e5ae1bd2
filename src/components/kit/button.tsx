/*
 * Draws buttons, badges and rows of joined controls, with looks that come from tables of class
 * names. `Button` and `Badge` turn `variant` (and for buttons `size`) into classes, and `cn` lets
 * the caller's `className` win over them. With `asChild` the look goes onto the caller's own
 * element through Radix's `Slot`, so a link can wear it. `ButtonGroup` knows nothing of its
 * children's props: it reshapes them from outside by selectors, and tells nested groups by their
 * `data-slot`.
 */
import { cva, type VariantProps } from 'class-variance-authority';
import { Slot } from 'radix-ui';
import type { ComponentProps, ReactNode } from 'react';
import { cn } from './cn';
import { Spinner } from './spinner';

/**
 * Shared by each variant and size. `aria-disabled` looks like `disabled` and also stops the mouse,
 * but the element keeps its focus and still answers the keyboard, so whoever sets it has to take
 * away the handler too, as `ConfirmDialog` does. Some sizes set again what stands here, such as
 * `text-xs` over `text-sm`. `cva` only joins the two; it is `cn` that drops the earlier one, so
 * pass the result through it.
 */
const control =
  'inline-flex shrink-0 select-none items-center justify-center gap-1.5 whitespace-nowrap font-medium text-sm transition-colors duration-(--bm-motion-fast) bm-focus disabled:pointer-events-none disabled:opacity-50 aria-disabled:pointer-events-none aria-disabled:opacity-50 aria-invalid:border-destructive aria-invalid:ring-2 aria-invalid:ring-destructive/25 [&_svg]:pointer-events-none [&_svg]:shrink-0';

/** The class names of a button, also for links and other elements that have to look like one. */
export const buttonVariants = cva(control, {
  variants: {
    variant: {
      default:
        'border border-transparent bg-primary text-primary-foreground hover:bg-(--bm-blue-hover) active:bg-(--bm-blue-pressed)',
      destructive:
        'border border-transparent bg-destructive text-white hover:bg-(--bm-danger-fill-hover) active:bg-(--bm-danger-fill-hover)',
      outline:
        'border border-input bg-surface hover:bg-accent hover:text-accent-foreground active:bg-secondary',
      secondary: 'border border-transparent bg-secondary text-secondary-foreground hover:bg-secondary/80',
      ghost:
        'border border-transparent text-muted-foreground hover:bg-accent hover:text-accent-foreground active:bg-secondary data-[state=open]:bg-accent data-[state=open]:text-accent-foreground',
      link: 'text-link underline-offset-4 hover:underline',
    },
    size: {
      default: "h-9 rounded-md px-4 has-[>svg]:px-3 [&_svg:not([class*='size-'])]:size-4",
      xs: "h-6 gap-1 rounded-sm px-2 text-xs [&_svg:not([class*='size-'])]:size-3",
      sm: "h-8 rounded-md px-3 has-[>svg]:px-2.5 [&_svg:not([class*='size-'])]:size-4",
      action:
        "h-9 gap-2 rounded-md px-[11px] transition-[color,background-color,transform] ease-(--bm-ease) active:scale-[0.98] disabled:opacity-40 [&_svg:not([class*='size-'])]:size-4",
      lg: "h-10 rounded-md px-6 has-[>svg]:px-4 [&_svg:not([class*='size-'])]:size-4",
      'icon-xs': "size-6 rounded-sm [&_svg:not([class*='size-'])]:size-3.5",
      'icon-tool': "size-7 rounded-md [&_svg:not([class*='size-'])]:size-4",
      'icon-sm': "size-8 rounded-md [&_svg:not([class*='size-'])]:size-4",
      'icon-md': "size-9 rounded-md [&_svg:not([class*='size-'])]:size-4",
      'icon-lg': "size-11 rounded-md [&_svg:not([class*='size-'])]:size-4",
    },
  },
  defaultVariants: { variant: 'default', size: 'default' },
});

/**
 * `IconButton`, `RefreshButton` and the two actions cut their props out of this type by name.
 * `Omit` accepts names that don't exist, so a prop renamed here has to be renamed there by hand.
 */
export type ButtonProps = ComponentProps<'button'> &
  VariantProps<typeof buttonVariants> & {
    /**
     * The single child element becomes the button: it takes over the classes and attributes, and
     * no `button` is drawn around it.
     */
    asChild?: boolean;
    /** What it does is under way: it can't be pressed, and a wheel turns in the place of its icon. */
    loading?: boolean;
    /**
     * Stands before the words. It is a prop of its own, not part of the children, so that the
     * wheel can replace it; without an icon, the wheel is added in front while loading.
     */
    icon?: ReactNode;
  };

/** On these the wheel is as quiet as elsewhere; on the others it has the colour of the words. */
const QUIET: ButtonProps['variant'][] = ['outline', 'secondary', 'ghost'];

/**
 * `disabled`, `loading` and `type` are taken out of the props here, so `rest`, which is spread
 * last, can't undo what is worked out from them. Other attributes in `rest` do win, `data-slot`
 * and `aria-busy` among them.
 */
export function Button({
  className,
  variant,
  size,
  asChild = false,
  type,
  loading = false,
  icon,
  disabled,
  children,
  ...rest
}: ButtonProps) {
  const Element = asChild ? Slot.Root : 'button';
  // A missing variant isn't in `QUIET`, which is right: it is drawn as `default`, on a filled
  // ground, where the wheel has to take the colour of the words.
  const wheel = <Spinner label="" className={QUIET.includes(variant) ? undefined : 'text-inherit'} />;
  // A `button` in a form submits it unless told otherwise, so the type falls back to `button`; one
  // that sends has to say `type="submit"`, which is also what `sendForm` looks for. With `asChild`
  // no type is made up, since a link has no use for it. `Slottable` marks which part is the
  // caller's element: the icon or wheel is then put inside that element, where `Slot` would
  // otherwise face two children and not know which to become.
  return (
    <Element
      data-slot="button"
      data-variant={variant ?? 'default'}
      data-size={size ?? 'default'}
      type={asChild ? type : (type ?? 'button')}
      disabled={disabled || loading || undefined}
      aria-busy={loading || undefined}
      className={cn(buttonVariants({ variant, size }), className)}
      {...rest}
    >
      {loading ? wheel : icon}
      <Slot.Slottable>{children}</Slot.Slottable>
    </Element>
  );
}

/**
 * `[a&]:hover` only applies where the badge itself is an `a`, which takes `asChild` around a link.
 * A plain `span` doesn't react to the mouse and so doesn't look as if it could be pressed.
 */
const badgeVariants = cva(
  "inline-flex w-fit shrink-0 items-center justify-center gap-1 overflow-hidden whitespace-nowrap rounded-full border px-2 py-px font-medium text-xs bm-focus [&>svg:not([class*='size-'])]:size-3 [&>svg]:pointer-events-none",
  {
    variants: {
      variant: {
        default: 'border-transparent bg-primary text-primary-foreground [a&]:hover:bg-(--bm-blue-hover)',
        secondary: 'border-transparent bg-secondary text-secondary-foreground [a&]:hover:bg-secondary/80',
        destructive: 'border-transparent bg-destructive text-white [a&]:hover:bg-(--bm-danger-fill-hover)',
        outline: 'border-border text-muted-foreground [a&]:hover:bg-accent [a&]:hover:text-accent-foreground',
        ghost:
          'border-transparent text-muted-foreground [a&]:hover:bg-accent [a&]:hover:text-accent-foreground',
        link: 'border-transparent text-link underline-offset-4 [a&]:hover:underline',
      },
    },
    defaultVariants: { variant: 'default' },
  },
);

export type BadgeProps = ComponentProps<'span'> & VariantProps<typeof badgeVariants> & { asChild?: boolean };

/**
 * The children travel in `rest`. No `Slottable` is needed as in `Button`, because nothing is added
 * beside them; with `asChild` there must be one child element.
 */
export function Badge({ className, variant, asChild = false, ...rest }: BadgeProps) {
  const Element = asChild ? Slot.Root : 'span';
  return (
    <Element
      data-slot="badge"
      data-variant={variant ?? 'default'}
      className={cn(badgeVariants({ variant }), className)}
      {...rest}
    />
  );
}

/**
 * Of three buttons in a row, the first loses its right corners, the middle one all four, the last
 * its left ones; the second and third also lose their left border, so that one line and not two
 * stands between neighbours. A lone button is first and last at once and keeps everything. Nested
 * groups are left out, since they keep their own shape.
 */
const JOINED = {
  horizontal:
    '[&>*:not([data-slot=button-group]):not(:first-child)]:rounded-l-none [&>*:not([data-slot=button-group]):not(:first-child)]:border-l-0 [&>*:not([data-slot=button-group]):not(:last-child)]:rounded-r-none',
  vertical:
    'flex-col [&>*:not([data-slot=button-group]):not(:first-child)]:rounded-t-none [&>*:not([data-slot=button-group]):not(:first-child)]:border-t-0 [&>*:not([data-slot=button-group]):not(:last-child)]:rounded-b-none',
};

/**
 * A group that holds other groups sets them apart by a gap. The child with the focus is raised, or
 * its neighbour could cover part of the ring.
 */
export function ButtonGroup({
  className,
  orientation = 'horizontal',
  ...rest
}: ComponentProps<'div'> & { orientation?: 'horizontal' | 'vertical' }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring its own layout and legend
    <div
      role="group"
      data-slot="button-group"
      data-orientation={orientation}
      className={cn(
        'flex w-fit items-stretch has-[>[data-slot=button-group]]:gap-2 [&>*:focus-visible]:relative [&>*:focus-visible]:z-10 [&>input]:flex-1',
        JOINED[orientation],
        className,
      )}
      {...rest}
    />
  );
}

/**
 * Words or a unit between the controls of a `ButtonGroup`. As a direct child it has its corners
 * and borders joined by the group like a button; with `asChild` it can be a `label`.
 */
export function ButtonGroupText({
  className,
  asChild = false,
  ...rest
}: ComponentProps<'div'> & { asChild?: boolean }) {
  const Element = asChild ? Slot.Root : 'div';
  return (
    <Element
      className={cn(
        "flex items-center gap-2 rounded-md border border-input bg-muted px-3 font-medium text-muted-foreground text-sm [&_svg:not([class*='size-'])]:size-4",
        className,
      )}
      {...rest}
    />
  );
}

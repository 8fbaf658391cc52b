/*
 * Builds the class strings of buttons and badges from named variants. Each `cva` call returns a
 * function that joins the base classes with one entry per group, taking the defaults for groups
 * left out. It only joins: `circle` adds `rounded-full` beside the size's `rounded-md`, and
 * dropping one of them is left to whoever uses the string. The shared lists feed several variants,
 * so an edit to one reaches them all. The exported types are derived from the tables and follow
 * their keys.
 */
import { cva, type VariantProps } from 'class-variance-authority'

// The fill of a button is a layer behind its content (::before), so that pressing can move the fill alone.
// To recolour one, address the layer: class="before:bg-brand hover:before:bg-brand-hover".
const layer = [
  'before:absolute before:inset-0 before:-z-1 before:rounded-[inherit]',
  'before:transition-[background-color,opacity,scale] before:duration-100',
]
/**
 * Hover and press lower the opacity of the layer alone, so the label keeps its full strength.
 */
const filled = [
  ...layer,
  'text-primary-foreground before:bg-primary hover:before:opacity-88 active:before:opacity-78',
]
/**
 * The border sits on the layer as well, which is positioned absolutely, so it adds nothing to the
 * button's size.
 */
const framed = [
  ...layer,
  'text-foreground before:border before:border-input before:bg-field',
  'hover:before:bg-accent active:before:bg-selected data-[state=open]:before:bg-accent dark:hover:before:bg-hover',
]
/**
 * `h-auto` and `px-0` contradict the height and padding of the default size, `h-9` and `px-3.5`.
 * They come later in the joined string, which counts only if a merge keeps the last of two rivals.
 */
const link = 'h-auto gap-1 rounded-xs px-0 text-muted-foreground hover:text-foreground'

/**
 * `relative` anchors the absolute layer to the button, and `isolate` gives it a stacking context;
 * without that, `-z-1` could slip behind the page's own background. A disabled button fades to 40
 * percent unless it is loading. Icons get `size-4` unless their class already names a size.
 */
export const buttonVariants = cva(
  [
    'relative isolate inline-flex shrink-0 cursor-pointer items-center justify-center whitespace-nowrap',
    'font-[450] text-control select-none outline-hidden focus-visible:ring-2 focus-visible:ring-focus',
    'disabled:pointer-events-none disabled:not-data-loading:opacity-40',
    "[&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg:not([class*='size-'])]:size-4",
  ],
  {
    variants: {
      size: {
        default: 'h-9 gap-2 rounded-md px-3.5',
        sm: 'h-8 gap-1.5 rounded-md px-3',
        lg: 'h-10 gap-2 rounded-md px-4.5',
        icon: 'size-9 gap-2 rounded-md',
        'icon-sm': 'size-8 gap-2 rounded-md',
        'icon-lg': 'size-10 gap-2 rounded-md',
        text: "h-auto gap-1 rounded-xs px-0.5 leading-none [&_svg:not([class*='size-'])]:size-3",
      },
      variant: {
        default: filled,
        primary: filled,
        destructive:
          'bg-destructive text-destructive-foreground transition-colors duration-100 hover:bg-destructive/90 active:bg-destructive/80',
        outline: framed,
        secondary: framed,
        ghost: [
          ...layer,
          'text-foreground hover:before:bg-hover active:before:scale-[0.974] active:before:bg-selected',
          'data-[state=open]:before:bg-selected',
        ],
        quiet: 'text-muted-foreground transition-colors duration-100 hover:text-foreground',
        link: [link, 'transition-colors duration-150'],
        'link-static': [
          link,
          'underline decoration-muted-foreground underline-offset-4 transition-colors duration-150 hover:decoration-foreground',
        ],
        'link-draw': link,
        brand:
          'bg-brand-fill text-brand-foreground transition-colors duration-100 hover:bg-brand-hover active:bg-brand-hover/90',
      },
      shape: {
        default: '',
        circle: 'rounded-full',
      },
    },
    defaultVariants: { variant: 'default', size: 'default', shape: 'default' },
  },
)

/**
 * `VariantProps` also admits null and undefined, which `NonNullable` removes, leaving just the
 * keys of the table.
 */
export type ButtonVariant = NonNullable<VariantProps<typeof buttonVariants>['variant']>
export type ButtonSize = NonNullable<VariantProps<typeof buttonVariants>['size']>

/**
 * The `[a&]:hover` classes apply only when the badge is rendered as an anchor, so a plain one does
 * not react to the pointer. Unlike in buttons, icons are set to `size-3` with no exception for a
 * size of their own.
 */
export const badgeVariants = cva(
  [
    'inline-flex w-fit shrink-0 items-center justify-center gap-1 overflow-hidden rounded-full font-medium text-caption whitespace-nowrap',
    '[&_svg]:pointer-events-none [&_svg]:size-3 [&_svg]:shrink-0',
  ],
  {
    variants: {
      variant: {
        default: 'bg-selected text-foreground/80 [a&]:hover:bg-foreground/15',
        secondary: 'bg-hover text-foreground/75 [a&]:hover:bg-selected',
        destructive: 'bg-destructive-soft text-destructive-strong [a&]:hover:bg-destructive/20',
        success: 'bg-success-soft text-success-strong [a&]:hover:bg-success/22',
        warning: 'bg-warning-soft text-warning-strong [a&]:hover:bg-warning/26',
        info: 'bg-info-soft text-info-strong [a&]:hover:bg-info/22',
        outline: 'border border-border bg-background text-foreground [a&]:hover:bg-accent',
      },
      size: {
        default: 'h-5 px-2',
        sm: 'h-4 px-1.5',
      },
      font: {
        sans: 'font-sans',
        mono: 'font-mono',
      },
    },
    defaultVariants: { variant: 'default', size: 'default', font: 'sans' },
  },
)

/**
 * Covers the colour variants only; `size` and `font` get no named type here.
 */
export type BadgeVariant = NonNullable<VariantProps<typeof badgeVariants>['variant']>

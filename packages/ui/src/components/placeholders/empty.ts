import { cva } from 'class-variance-authority'
import { styledPart } from '../../lib/styled-part'

export const Empty = styledPart(
  'empty',
  'div',
  'flex min-w-0 flex-1 flex-col items-center justify-center gap-6 rounded-lg p-6 text-center text-balance md:p-12',
)
export const EmptyHeader = styledPart(
  'empty-header',
  'div',
  'flex max-w-sm flex-col items-center gap-2 text-center',
)
export const EmptyTitle = styledPart('empty-title', 'div', 'text-control font-medium tracking-tight')
export const EmptyDescription = styledPart('empty-description', 'p', [
  'text-body leading-relaxed text-muted-foreground',
  '[&_a]:underline [&_a]:underline-offset-4 [&_a:hover]:text-primary',
])
export const EmptyContent = styledPart(
  'empty-content',
  'div',
  'flex w-full max-w-sm min-w-0 flex-col items-center gap-4 text-body',
)

export const emptyMediaVariants = cva(
  'mb-2 flex shrink-0 items-center justify-center [&_svg]:pointer-events-none [&_svg]:shrink-0',
  {
    variants: {
      variant: {
        default: '',
        icon: "size-10 rounded-lg bg-muted text-foreground [&_svg]:stroke-[1.5] [&_svg:not([class*='size-'])]:size-6",
      },
    },
    defaultVariants: { variant: 'default' },
  },
)

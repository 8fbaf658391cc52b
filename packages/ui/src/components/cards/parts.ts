import { styledPart } from '../../lib/styled-part'

export const AlertTitle = styledPart(
  'alert-title',
  'div',
  'col-start-2 line-clamp-1 min-h-4 font-medium wrap-anywhere',
)
export const AlertDescription = styledPart(
  'alert-description',
  'div',
  'col-start-2 grid justify-items-start gap-1 text-body leading-relaxed text-muted-foreground wrap-anywhere',
)

// An action takes the corner of the header, beside title and description.
export const CardHeader = styledPart('card-header', 'div', [
  'grid auto-rows-min items-start gap-1.5 px-4 has-data-[slot=card-action]:grid-cols-[minmax(0,1fr)_auto]',
  '*:data-[slot=card-action]:col-start-2 *:data-[slot=card-action]:row-start-1',
  'has-data-[slot=card-description]:*:data-[slot=card-action]:row-[1/span_2]',
])
export const CardTitle = styledPart('card-title', 'h3', 'text-title leading-none font-semibold wrap-anywhere')
export const CardDescription = styledPart(
  'card-description',
  'p',
  'text-body text-muted-foreground wrap-anywhere',
)
export const CardContent = styledPart('card-content', 'div', 'px-4')
export const CardFooter = styledPart('card-footer', 'div', 'flex items-center px-4')

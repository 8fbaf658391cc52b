import { styledPart } from '../../lib/styled-part'

export const TableHeader = styledPart('table-header', 'thead', '')
export const TableBody = styledPart('table-body', 'tbody', '*:last:border-b-0')
export const TableFooter = styledPart(
  'table-footer',
  'tfoot',
  'border-t border-hairline font-medium *:last:border-b-0',
)

// The first and last column line up with the rows of settings cards.
const cell = 'px-3 align-middle whitespace-nowrap first:pl-4 last:pr-4'
export const TableHead = styledPart('table-head', 'th', [
  cell,
  'h-10 text-left font-medium text-muted-foreground',
])
export const TableCell = styledPart('table-cell', 'td', [cell, 'py-2.5'])

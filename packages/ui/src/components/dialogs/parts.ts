import {
  DialogClose as Close,
  DialogOverlay as Overlay,
  DialogTitle as Title,
  DialogTrigger as Trigger,
} from 'reka-ui'
import { styledPart } from '../../lib/styled-part'
import { scrimClass } from './classes'

export const DialogTrigger = styledPart('dialog-trigger', Trigger)
export const DialogClose = styledPart('dialog-close', Close)
export const DialogOverlay = styledPart('dialog-overlay', Overlay, scrimClass)
export const DialogTitle = styledPart(
  'dialog-title',
  Title,
  // The margin takes back what the leading adds above and below.
  '-my-0.5 text-title leading-tight font-semibold wrap-anywhere',
)
export const DialogHeader = styledPart(
  'dialog-header',
  'div',
  'flex min-w-0 flex-col gap-2 text-center sm:text-start',
)
export const DialogFooter = styledPart(
  'dialog-footer',
  'div',
  'flex flex-col-reverse gap-2 sm:flex-row sm:flex-wrap sm:justify-end',
)

import { ChevronsLeft, ChevronsRight } from '@lucide/vue'
import {
  PaginationFirst as First,
  PaginationLast as Last,
  PaginationList,
  PaginationNext as Next,
  PaginationPrev as Previous,
} from 'reka-ui'
import { h, type Component, type FunctionalComponent } from 'vue'
import type { ClassValue } from '../../lib'
import { styledPart } from '../../lib/styled-part'
import type { ButtonSize } from '../buttons'
import { BackIcon, ForwardIcon, withUiStroke } from '../icons'
import PageButton from './PageButton.vue'

export const PaginationContent = styledPart(
  'pagination-content',
  PaginationList,
  'flex flex-wrap items-center justify-center gap-1',
)

type StepProps = { size?: ButtonSize; class?: ClassValue }

/** A control that moves to another page, drawn as a quiet button around its glyph. */
function step(slot: string, control: Component, label: string, glyph: Component) {
  const Step: FunctionalComponent<StepProps> = (props, { slots }) =>
    h(control, { 'data-slot': slot, 'aria-label': label, asChild: true }, () =>
      h(
        PageButton,
        { variant: 'ghost', size: props.size ?? 'icon', class: props.class },
        () => slots.default?.() ?? h(glyph),
      ),
    )
  Step.props = ['size', 'class']
  Step.displayName = slot
  return Step
}

export const PaginationFirst = /* @__PURE__ */ step(
  'pagination-first',
  First,
  'Go to first page',
  withUiStroke(ChevronsLeft),
)
export const PaginationPrevious = /* @__PURE__ */ step(
  'pagination-previous',
  Previous,
  'Go to previous page',
  BackIcon,
)
export const PaginationNext = /* @__PURE__ */ step('pagination-next', Next, 'Go to next page', ForwardIcon)
export const PaginationLast = /* @__PURE__ */ step(
  'pagination-last',
  Last,
  'Go to last page',
  withUiStroke(ChevronsRight),
)

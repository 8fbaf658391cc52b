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
import { type KitLabels, useKitLabels } from '../../lib/labels'

export const PaginationContent = styledPart(
  'pagination-content',
  PaginationList,
  'flex flex-wrap items-center justify-center gap-1',
)

type StepProps = { size?: ButtonSize; class?: ClassValue }

/** A control that moves to another page, drawn as a quiet button around its glyph. */
function step(slot: string, control: Component, label: keyof KitLabels, glyph: Component) {
  const Step: FunctionalComponent<StepProps> = (props, { slots }) =>
    h(control, { 'data-slot': slot, 'aria-label': useKitLabels().value[label], asChild: true }, () =>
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
  'firstPage',
  withUiStroke(ChevronsLeft),
)
export const PaginationPrevious = /* @__PURE__ */ step(
  'pagination-previous',
  Previous,
  'previousPage',
  BackIcon,
)
export const PaginationNext = /* @__PURE__ */ step('pagination-next', Next, 'nextPage', ForwardIcon)
export const PaginationLast = /* @__PURE__ */ step(
  'pagination-last',
  Last,
  'lastPage',
  withUiStroke(ChevronsRight),
)

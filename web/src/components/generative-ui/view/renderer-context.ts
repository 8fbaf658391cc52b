import { defineComponent, inject, type InjectionKey, provide, type Ref, type VNode } from 'vue'
import type { OpenRecord } from '@/utils/records'
import type { ElementProps, ElementType } from '../document/catalog'
import type { GenerativeUiElement } from '../document/spec-elements'

/** What an element keeps for as long as it is shown. */
export type GenerativeUiElementHost = {
  /** Ties a control to its label. */
  fieldId: string
  setState: (pointer: string, value: unknown) => void
  /** The tab or the sections that the user chose, where no state holds that. */
  choice: Ref<string | string[] | undefined>
}

export type RendererContext<Type extends ElementType = ElementType> = {
  element: GenerativeUiElement
  props: ElementProps<Type> & OpenRecord
  bindings: Record<string, string>
  state: OpenRecord
  children: () => VNode[]
  slots: Map<string, () => VNode[]>
  /** Runs the actions bound to an event. */
  emit: (event: 'press' | 'change') => void
  host: GenerativeUiElementHost
  insideCard: boolean
  /** The document is still arriving. */
  loading: boolean
}

/** Draws one element, or nothing if it has no usable content. */
export type Renderer<Type extends ElementType = ElementType> = (
  context: RendererContext<Type>,
) => VNode | undefined
export type Registry = Record<ElementType, Renderer>

const INSIDE_CARD: InjectionKey<boolean> = Symbol('inside a generated card')

export const useInsideGenerativeUiCard = () => inject(INSIDE_CARD, false)

/** Tells the elements inside that there is a card around them already. */
export const GenerativeUiScope = defineComponent((_props, { slots }) => {
  provide(INSIDE_CARD, true)
  return () => slots.default?.()
})

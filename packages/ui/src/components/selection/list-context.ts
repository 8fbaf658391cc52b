import type { InjectionKey } from 'vue'

/** What a select's list tells its rows. */
export interface SelectListContext {
  scroller: () => HTMLElement | undefined
  textClass: () => string
}
export const SELECT_LIST: InjectionKey<SelectListContext> = Symbol('select-list')

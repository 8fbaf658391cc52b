import type { ComputedRef, InjectionKey } from 'vue'

export type TabsListVariant = 'underline' | 'pill'

/** How a list of tabs is drawn, for its triggers. */
export const TABS_LIST_VARIANT: InjectionKey<ComputedRef<TabsListVariant>> = Symbol('tabs-list-variant')

import type { ComputedRef, InjectionKey } from 'vue'

/** The text size that a select's list gives its rows. */
export const SELECT_TEXT: InjectionKey<ComputedRef<string>> = Symbol('select-text')

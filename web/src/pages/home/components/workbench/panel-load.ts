import type { InjectionKey } from 'vue'

/** Loads the code of the surrounding pane once more. */
export const retryPanelLoadKey: InjectionKey<() => void> = Symbol('retryPanelLoad')

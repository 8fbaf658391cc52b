/** The names of the kit's parts for screen readers. The page gives them in its language to `ConfigProvider`. */
import { computed, inject, type InjectionKey, provide, type Ref, shallowRef } from 'vue'

const ENGLISH = {
  back: 'Back',
  close: 'Close',
  loading: 'Loading',
  notifications: 'Notifications',
  dismissNotification: 'Dismiss notification',
  morePages: 'More pages',
  firstPage: 'Go to first page',
  previousPage: 'Go to previous page',
  nextPage: 'Go to next page',
  lastPage: 'Go to last page',
}

export type KitLabels = typeof ENGLISH

const labelsKey: InjectionKey<Readonly<Ref<KitLabels>>> = Symbol('kit-labels')
const english = shallowRef(ENGLISH)

export function provideKitLabels(given: () => Partial<KitLabels> | undefined) {
  provide(
    labelsKey,
    computed(() => ({ ...ENGLISH, ...given() })),
  )
}

export const useKitLabels = () => inject(labelsKey, english)

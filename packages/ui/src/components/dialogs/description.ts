import { inject, onBeforeUnmount, provide, ref, computed, type InjectionKey, type Ref } from 'vue'

const DESCRIPTIONS: InjectionKey<Ref<number>> = Symbol('dialog-descriptions')

/** Attributes for a dialog's card: without a description part inside, it names none. */
export function useDescribedCard() {
  const count = ref(0)
  provide(DESCRIPTIONS, count)
  return computed(() => (count.value ? {} : { 'aria-describedby': undefined }))
}

/** Tells the card around that it has a description. */
export function useCardDescription() {
  const count = inject(DESCRIPTIONS, undefined)
  if (!count) return
  count.value++
  onBeforeUnmount(() => count.value--)
}

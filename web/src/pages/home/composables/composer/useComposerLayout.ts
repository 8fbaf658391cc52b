import { clamp, useResizeObserver } from '@vueuse/core'
import { computed, type MaybeRefOrGetter, ref, toValue } from 'vue'

const MODEL_TRIGGER_MAX = 240
const MODEL_TRIGGER_MIN = 72
/** The width that the other controls of the row need. */
const RESERVED_WIDTH = 100

/** How wide the model button may grow in a composer of the given inner width. */
export const modelTriggerWidthFor = (innerWidth: number) =>
  innerWidth <= 1
    ? MODEL_TRIGGER_MAX
    : clamp(innerWidth - RESERVED_WIDTH, MODEL_TRIGGER_MIN, MODEL_TRIGGER_MAX)

export function useComposerLayout(composerEl: MaybeRefOrGetter<HTMLElement | null>) {
  const innerWidth = ref(0)
  useResizeObserver(
    computed(() => toValue(composerEl)),
    ([entry]) => {
      // A composer that is hidden behind a question keeps the width it had.
      if (entry && entry.contentRect.width > 1) innerWidth.value = entry.contentRect.width
    },
  )
  return { modelTriggerMaxWidth: computed(() => modelTriggerWidthFor(innerWidth.value)) }
}

import { reactive, watch } from 'vue'

/** A font family while it is typed. On commit, the text becomes what was stored of it. */
export function useFamilyText(stored: () => string, store: (text: string) => void) {
  const family = reactive({
    text: stored(),
    commit() {
      store(family.text)
      family.text = stored()
    },
  })
  watch(stored, (text) => void (family.text = text))
  return family
}

export type FamilyText = ReturnType<typeof useFamilyText>

import { computed, type Ref } from 'vue'

/**
 * False until a panel first opens. A closed panel is several components that draw nothing, and a list has some in each
 * row. Once opened they stay, so that the panel can fade out.
 */
export const useWasOpened = (root: { open: Readonly<Ref<boolean>> }) =>
  computed<boolean>((wasOpened) => wasOpened || root.open.value)

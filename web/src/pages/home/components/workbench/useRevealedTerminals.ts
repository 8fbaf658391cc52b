import { type Ref, shallowRef, watch } from 'vue'
import type { WorkbenchTabs } from '@/workbench'

/**
 * The terminals that were shown since the bot was opened. A terminal connects as soon as its pane is made, so a tab
 * gets its pane when it is first shown, and keeps it from then on.
 */
export function useRevealedTerminals(
  botId: Readonly<Ref<string>>,
  tabs: Readonly<Ref<WorkbenchTabs>>,
  isVisible: (tabId: string) => boolean,
) {
  const revealed = shallowRef<ReadonlySet<string>>(new Set())
  watch(
    [botId, tabs, () => Object.keys(tabs.value).filter(isVisible).join('\n')],
    ([bot], [formerBot]) => {
      const known = bot === formerBot ? revealed.value : new Set<string>()
      const terminals = Object.values(tabs.value).filter(({ target }) => target.kind === 'terminal')
      revealed.value = new Set(
        terminals.map(({ id }) => id).filter((id) => bot && (known.has(id) || isVisible(id))),
      )
    },
    { immediate: true },
  )
  return revealed
}

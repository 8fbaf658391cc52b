/** How the texts of replies are drawn, set up once for all of them. */
import { nextTick, readonly, ref } from 'vue'
import ChatCodeBlock from '@/components/chat-code-block/index.vue'
import MdImage from '@/components/markdown/md-image.vue'
import { setGlobalNodeComponents } from '@/components/markdown/renderer/component-tables'
import { registerSharedMarkdownComponents } from '@/components/markdown/shared-components'
import ThemedMermaidBlock from '@/components/themed-mermaid-block/index.vue'
import ChatFencedBlock from './chat-fenced-block.vue'

export const CHAT_RENDER_ID = 'chat-msg'
setGlobalNodeComponents({ mermaid: ThemedMermaidBlock })
registerSharedMarkdownComponents(CHAT_RENDER_ID, {
  code_block: ChatFencedBlock,
  shell: ChatCodeBlock,
  image: MdImage,
})

const pulse = ref(false)
/** True for one drawing after the window is shown again: text that arrived meanwhile isn't typed out then. */
export const streamRevealPulse = readonly(pulse)

document.addEventListener('visibilitychange', async () => {
  if (document.visibilityState !== 'visible') return
  pulse.value = true
  await nextTick()
  pulse.value = false
})

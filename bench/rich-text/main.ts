import { createPinia } from 'pinia'
import { createApp, defineComponent, h, ref } from 'vue'
import { createI18n } from 'vue-i18n'
import ChatCodeBlock from '@/components/chat-code-block/index.vue'
import MdImage from '@/components/markdown/md-image.vue'
import { setGlobalNodeComponents } from '@/components/markdown/renderer/component-tables'
import MarkdownRender from '@/components/markdown/renderer/MarkdownRender'
import { registerSharedMarkdownComponents } from '@/components/markdown/shared-components'
import ThemedMermaidBlock from '@/components/themed-mermaid-block/index.vue'
import common from '@/i18n/locales/en/common.json'
import errors from '@/i18n/locales/en/errors.json'
import { useSettingsStore } from '@/store/settings'
import { withLiteralSingleDollars } from '@/utils/single-dollar-masking'
import './style.css'

const texts = import.meta.glob<string>('./texts/*.txt', { query: '?raw', import: 'default', eager: true })
const query = new URLSearchParams(location.search)
const text = texts[`./texts/${query.get('text') ?? 'reply'}.txt`] ?? ''

setGlobalNodeComponents({ mermaid: ThemedMermaidBlock })
registerSharedMarkdownComponents('chat-msg', {
  code_block: ChatCodeBlock,
  shell: ChatCodeBlock,
  image: MdImage,
})

const Page = defineComponent(() => {
  const settings = useSettingsStore()
  settings.setTheme(query.get('theme') === 'dark' ? 'dark' : 'light')
  settings.setColorScheme((query.get('scheme') ?? 'tavro') as 'tavro')
  document.documentElement.lang = query.get('lang') ?? 'en'

  const shown = ref(query.has('stream') ? 0 : text.length)
  const timer = setInterval(() => {
    shown.value = Math.min(shown.value + 20, text.length)
    if (shown.value === text.length) clearInterval(timer)
  }, 5)
  return () =>
    h('main', { class: 'mx-auto min-h-screen max-w-170 bg-surface px-6 py-10' }, [
      h(MarkdownRender, {
        content: text.slice(0, shown.value),
        customId: 'chat-msg',
        mode: 'chat',
        customizeParser: withLiteralSingleDollars,
        isDark: settings.isDark,
        streaming: shown.value < text.length,
        effects: shown.value < text.length,
      }),
    ])
})

const i18n = createI18n({ legacy: false, locale: 'en', messages: { en: { common, errors } } })
createApp(Page).use(createPinia()).use(i18n).mount('#app')

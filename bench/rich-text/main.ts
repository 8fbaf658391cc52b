/*
 * Shows one sample text in the real chat renderer, as plain text or as a file's preview, with
 * everything else chosen in the page's address. The text and its streaming state are two refs that
 * `show` sets and the render functions read, so each piece that `follow` hands over redraws the
 * page. The text grows either at once, with `stream` in the address, or when a script calls
 * `window.followReply`. The custom components are registered before the app is mounted, so the
 * first drawing already has them.
 */
import { client } from '@tavro/sdk'
import { createPinia } from 'pinia'
import { createApp, defineComponent, h, ref } from 'vue'
import { createI18n } from 'vue-i18n'
import ChatCodeBlock from '@/components/chat-code-block/index.vue'
import MdImage from '@/components/markdown/md-image.vue'
import { setGlobalNodeComponents } from '@/components/markdown/renderer/component-tables'
import MarkdownPreview from '@/components/markdown-preview/index.vue'
import MarkdownRender from '@/components/markdown/renderer/markdown-render'
import { registerSharedMarkdownComponents } from '@/components/markdown/shared-components'
import ThemedMermaidBlock from '@/components/themed-mermaid-block/index.vue'
import common from '@/i18n/locales/en/common.json'
import errors from '@/i18n/locales/en/errors.json'
import { useSettingsStore } from '@/store/settings'
import { withLiteralSingleDollars } from '@/utils/single-dollar-masking'
import { follow } from './follow'
import './style.css'

declare global {
  interface Window {
    /** For `measure.ts`: writes a text of this length. */
    followReply: (length: number) => ReturnType<typeof follow>
  }
}

const texts = import.meta.glob<string>('./texts/*.txt', { query: '?raw', import: 'default', eager: true })
const query = new URLSearchParams(location.search)
/**
 * The file names are fixed when the page is built, so `text` can only pick one of the bundled
 * texts.
 */
const sample = texts[`./texts/${query.get('text') ?? 'reply'}.txt`] ?? ''

// There is no server behind this page, and no site has an icon.
client.setConfig({ fetch: () => Promise.resolve(Response.json({})) })
setGlobalNodeComponents({ mermaid: ThemedMermaidBlock })
registerSharedMarkdownComponents('chat-msg', {
  code_block: ChatCodeBlock,
  shell: ChatCodeBlock,
  image: MdImage,
})

const text = ref(sample)
const streaming = ref(false)
/**
 * Both refs change in the same tick, so Vue draws the last piece together with the end of
 * streaming.
 */
function show(next: string, isWhole: boolean) {
  text.value = next
  streaming.value = !isWhole
}
// The sample is repeated until it is long enough, then cut. `repeat` drops the fraction: for
// 60,000 characters from a sample of 7,000, 9.57 becomes 9 copies, and their 63,000 characters are
// cut to 60,000.
window.followReply = (length) => follow(sample.repeat(length / sample.length + 1).slice(0, length), show)
if (query.has('stream')) void follow(sample, show)

const Page = defineComponent(() => {
  // The store can be used here because setup runs at `mount`, after Pinia has been installed.
  const settings = useSettingsStore()
  settings.setTheme(query.get('theme') === 'dark' ? 'dark' : 'light')
  settings.setColorScheme((query.get('scheme') ?? 'tavro') as 'tavro')
  document.documentElement.lang = query.get('lang') ?? 'en'

  const richText = () =>
    h(MarkdownRender, {
      content: text.value,
      customId: 'chat-msg',
      mode: 'chat',
      customizeParser: withLiteralSingleDollars,
      isDark: settings.isDark,
      streaming: streaming.value,
      effects: streaming.value,
    })
  const plainText = () => h('p', { class: 'text-reading whitespace-pre-wrap' }, text.value)
  // The choice of preview is made once, in setup; the text is still read at each drawing.
  if (query.has('file')) return () => h(MarkdownPreview, { content: text.value, class: 'h-screen' })
  return () =>
    h('main', { class: 'mx-auto min-h-screen max-w-170 bg-surface px-6 py-10' }, [
      query.has('plain') ? plainText() : richText(),
    ])
})

const i18n = createI18n({ legacy: false, locale: 'en', messages: { en: { common, errors } } })
createApp(Page).use(createPinia()).use(i18n).mount('#app')

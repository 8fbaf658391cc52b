import { watch } from 'vue'
import { useShikiHighlighter } from '@/composables/useShikiHighlighter'

export const CODE_SAMPLE = `function greet(name: string) {
  return \`Good morning, \${name}!\`
}`

/** The highlighted sample in one theme, whatever mode the page is in. */
export function useCodeSample(theme: () => string) {
  const { html, highlightLanguage } = useShikiHighlighter()
  watch(theme, (id) => void highlightLanguage(CODE_SAMPLE, 'typescript', { theme: id }), { immediate: true })
  return html
}

import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { createI18n } from 'vue-i18n'
import ChatCodeBlock from '@/components/chat-code-block/index.vue'
import type { highlightCode as HighlightCode } from '@/lib/highlighter'
import CodeBlock from './index.vue'

const highlightCode = vi.hoisted(() => vi.fn())
vi.mock('@/lib/highlighter', () => ({ highlightCode }))

/** Colours each line, and says in which language. */
const inColours: typeof HighlightCode = ({ code, language }) => {
  const lines = code.split('\n').map((line) => `<span class="line"><i class="${language}">${line}</i></span>`)
  return Promise.resolve(`<pre><code>${lines.join('\n')}</code></pre>`)
}

const global = {
  plugins: [createPinia(), createI18n({ legacy: false, missingWarn: false, fallbackWarn: false })],
}

it('shows plain code until the colours are there, and keeps them until there are newer ones', async () => {
  highlightCode.mockImplementation(inColours)
  const block = mount(CodeBlock, { props: { code: 'a\n\nb', lang: 'css', filename: 'src/x.ts' }, global })
  expect(block.get('code').text()).toBe('a\n\nb')
  expect(block.find('i').exists()).toBe(false)
  await flushPromises()
  expect(block.findAll('i.typescript')).toHaveLength(3)
  expect(block.element.textContent.trimEnd()).toBe('a\n\nb')

  const [first] = block.findAll('i')
  await block.setProps({ code: 'a\n\nb + c' })
  expect(block.findAll('i')).toHaveLength(3)
  await flushPromises()
  expect(block.findAll('i').at(-1)!.text()).toBe('b + c')
  expect(block.findAll('i')[0]!.element).toBe(first!.element)

  await block.setProps({ code: '' })
  expect(block.text()).toBe('')
})

it('colours thousands of lines piece by piece, and shows all of them from the start', async () => {
  const frames: FrameRequestCallback[] = []
  vi.stubGlobal('requestAnimationFrame', (callback: FrameRequestCallback) => frames.push(callback))
  highlightCode.mockImplementation(inColours)
  const code = Array.from({ length: 1000 }, (_, line) => `line ${line}`).join('\n')
  const block = mount(CodeBlock, { props: { code }, global })
  await flushPromises()
  const coloured = block.findAll('i').length
  expect(coloured).toBeLessThan(1000)
  expect(block.text()).toContain('line 999')
  while (frames.length > 0) {
    frames.shift()!(0)
    await nextTick()
  }
  expect(block.findAll('i')).toHaveLength(1000)
  vi.unstubAllGlobals()
})

it.each([
  [{ code: 'x', language: ' JSON ' }, 'x', 'json'],
  [{ raw: 'y' }, 'y', 'text'],
  [{}, '', undefined],
])('draws the code node %j', async (node, code, language) => {
  highlightCode.mockReset().mockImplementation(inColours)
  const panel = mount(ChatCodeBlock, { props: { node }, global })
  await flushPromises()
  expect(panel.get('pre').text()).toBe(code)
  expect(highlightCode.mock.calls[0]?.[0].language).toBe(language)
})

import { flushPromises } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { h, reactive, ref } from 'vue'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import TextFile from './text-file.vue'

let reload = () => {}
const state = reactive({ content: '', conflictState: 'chip', diskState: 'available', hasBase: true })

vi.mock('./useTextBuffer', () => ({
  useTextBuffer: () => ({
    state,
    ...Object.fromEntries(
      ['isDirty', 'isSaving', 'isReadonly', 'isGarbled'].map((name) => [name, ref(false)]),
    ),
    async acceptDiskVersion() {
      await new Promise<void>((resolve) => (reload = resolve))
      state.conflictState = 'none'
    },
  }),
}))
vi.mock('@/components/code-editor/lazy', () => ({
  LazyCodeEditor: {
    setup(_: object, { expose }: { expose: (exposed: object) => void }) {
      const editor = ref<HTMLElement>()
      expose({ focus: () => editor.value?.focus() })
      return () => h('textarea', { ref: editor })
    },
  },
}))

it.each([
  ['goes on in the editor', false],
  ['stays in the field where one has gone on meanwhile', true],
])('the focus %s once a file is read again', async (_case, hasLeft) => {
  state.conflictState = 'chip'
  const props = { botId: 'mira', path: '/a.txt', name: 'a.txt', visible: true, keyboardActive: true }
  const { wrapper } = await mountWithAnswers(TextFile, { ...props, readonly: false }, {})
  const other = document.body.appendChild(document.createElement('input'))
  const button = wrapper.findAll('button').find((each) => each.text() === 'Reload')!
  button.element.focus()
  await button.trigger('click')
  if (hasLeft) other.focus()
  reload()
  await flushPromises()
  expect(document.activeElement).toBe(hasLeft ? other : wrapper.get('textarea').element)
  other.remove()
})

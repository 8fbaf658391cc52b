/*
 * Mounts the line that shows an error's id and checks which id it picks, how it splits the label
 * by script, and how its copy button behaves. The clipboard is a stub whose writes end only when
 * the test says so, which lets it act while a copy is pending.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { createI18n } from 'vue-i18n'
import ErrorCorrelation from './index.vue'

const common = {
  requestId: 'Request ID',
  traceId: 'Trace ID',
  copyErrorId: 'Copy error ID',
  copied: 'Copied',
  copyFailed: 'Failed to copy',
}
const show = (error: unknown) =>
  mount(ErrorCorrelation, {
    props: { error },
    global: { plugins: [createI18n({ legacy: false, locale: 'en', messages: { en: { common } } })] },
  })

afterEach(() => void vi.unstubAllGlobals())

// The request id wins when both are there; a trace id is also found inside `body`, in snake case.
it.each([
  [{ requestId: 'r1', traceId: 't1' }, 'Request ID: r1'],
  [{ body: { trace_id: 't1' } }, 'Trace ID: t1'],
  [new Error('no ids'), ''],
])('shows the id to quote for %o', (error, text) => {
  expect(show(error).text()).toBe(text)
})

it('gives each script its own look in a chat', () => {
  const messages = { zh: { common: { ...common, requestId: '请求 ID' } } }
  const line = mount(ErrorCorrelation, {
    props: { error: { requestId: 'r1' }, typography: 'chat' },
    global: { plugins: [createI18n({ legacy: false, locale: 'zh', messages })] },
  })
  expect([line.get('.chat-cjk').text(), line.get('.chat-latin').text()]).toEqual(['请求', 'ID: r1'])
})

it('copies once at a time, and says nothing about an id that is no longer shown', async () => {
  // One resolver for each pending write, in the order of the clicks.
  const answers: (() => void)[] = []
  const writeText = vi.fn(() => new Promise<void>((done) => answers.push(done)))
  vi.stubGlobal('navigator', { clipboard: { writeText } })
  const line = show({ requestId: 'r1' })
  await line.get('button').trigger('click')
  await line.get('button').trigger('click')
  // The second click fell into the pending first copy and wrote nothing.
  expect(writeText.mock.calls).toEqual([['r1']])

  await line.setProps({ error: { requestId: 'r2' } })
  // The copy of r1 ends while r2 is shown, so the status must stay empty.
  answers[0]!()
  await Promise.resolve()
  expect(line.get('[role=status]').text()).toBe('')

  await line.get('button').trigger('click')
  answers[1]!()
  await vi.waitFor(() => expect(line.get('[role=status]').text()).toBe('Copied'))
})

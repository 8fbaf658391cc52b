import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { createI18n } from 'vue-i18n'
import type { UserInputState } from '@/store/chat/types'
import ChatUserInputForm from './chat-user-input-form.vue'

const chat = vi.hoisted(() => ({ respondUserInput: vi.fn(() => true) }))
vi.mock('@/store/chat-list', () => ({ useChatStore: () => chat }))
vi.mock('@/composables/useWorkspaceLink', () => ({ useWorkspaceLink: () => () => {} }))

const asked = (id: string): UserInputState => ({
  user_input_id: id,
  status: 'pending',
  can_respond: true,
  questions: [{ id: 'name', text: 'What should it be called?', kind: 'text' }],
})
const show = (id: string) =>
  mount(ChatUserInputForm, {
    props: { userInput: asked(id) },
    global: { plugins: [createI18n({ legacy: false, missingWarn: false, fallbackWarn: false })] },
  })
const answerIn = (form: ReturnType<typeof show>) => form.get('input').element.value

it('keeps a half-typed answer while the pane shows another chat, until it is given', async () => {
  const form = show('first')
  await form.get('input').setValue('Harbour')
  form.unmount()
  expect(answerIn(show('second'))).toBe('')

  const again = show('first')
  expect(answerIn(again)).toBe('Harbour')
  await again.get('input').trigger('keydown', { key: 'Enter' })
  expect(chat.respondUserInput).toHaveBeenCalledOnce()
  again.unmount()
  expect(answerIn(show('first'))).toBe('')
})

it('keeps an answer that could not be given', async () => {
  chat.respondUserInput.mockReturnValueOnce(false)
  const form = show('third')
  await form.get('input').setValue('Harbour')
  await form.get('input').trigger('keydown', { key: 'Enter' })
  form.unmount()
  expect(answerIn(show('third'))).toBe('Harbour')
})

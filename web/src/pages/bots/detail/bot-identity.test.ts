/*
 * Checks when the head of a bot's page sends a new picture or name, and when it must not. The
 * component is mounted with canned answers, and the tests count its PUT requests while answers are
 * late, the focus moves or the window is left.
 */
import { toast } from '@tavro/ui'
import { flushPromises } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import AvatarEditDialog from '@/components/avatar-edit-dialog/index.vue'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import BotIdentity from './bot-identity.vue'

it('never sends a picture again over a newer one', async () => {
  const bot = { id: 'b', name: 'mira', avatar_url: 'https://a.example/old' }
  const newer = { ...bot, avatar_url: 'https://a.example/newer' }
  let lose = () => {}
  // Stays open until lose() is called, so the older picture can fail after the newer one was
  // chosen.
  const first = new Promise<never>((_, reject) => (lose = () => reject(new TypeError('Failed to fetch'))))
  const answers = [first, newer]
  const { wrapper, calls } = await mountWithAnswers(
    BotIdentity,
    { bot, identifier: 'b', editable: true },
    {
      'GET /bots/b': newer,
      // A getter, so that each look at the answer takes the next one: the open promise first, then
      // `newer`.
      get 'PUT /bots/b'() {
        return answers.shift() ?? {}
      },
    },
  )
  vi.spyOn(toast, 'error')
  const choose = (name: string) =>
    wrapper.getComponent(AvatarEditDialog).vm.$emit('update:avatarUrl', `https://a.example/${name}`)
  choose('older')
  choose('newer')
  await flushPromises()
  lose()
  await flushPromises()
  // One request for each choice. A third would be the lost picture sent again, which would replace
  // the newer one.
  expect(calls.filter((call) => call === 'PUT /bots/b')).toHaveLength(2)
})

async function typeName() {
  const props = { bot: { id: 'mira', display_name: 'Mira' }, identifier: 'mira', editable: true }
  const answers = { 'PUT /bots/mira': { display_name: 'Mira of the harbour' } }
  const { wrapper, calls } = await mountWithAnswers(BotIdentity, props, answers)
  await wrapper.get('h2 + button').trigger('click')
  await flushPromises()
  await wrapper.get('input').setValue('Mira of the harbour')
  return { wrapper, calls }
}

it('leaves the focus where one has gone on while a name was saved', async () => {
  const { wrapper } = await typeName()
  const next = document.body.appendChild(document.createElement('input'))
  // Not awaited, so the focus moves on before the save has ended.
  void wrapper.get('input').trigger('keydown', { key: 'Enter' })
  next.focus()
  await flushPromises()
  expect(wrapper.find('input').exists()).toBe(false)
  expect(document.activeElement).toBe(next)
  next.remove()
})

it('saves no half-typed name when one looks at another window', async () => {
  const { wrapper, calls } = await typeName()
  // The field loses the focus, but is still the one that has it in the page.
  await wrapper.get('input').trigger('blur')
  await flushPromises()
  expect(calls).toEqual([])
  // Unlike the event alone, this really takes the focus from the field, and so the name is saved.
  wrapper.get('input').element.blur()
  await flushPromises()
  expect(calls).toContain('PUT /bots/mira')
})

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
  const first = new Promise<never>((_, reject) => (lose = () => reject(new TypeError('Failed to fetch'))))
  const answers = [first, newer]
  const { wrapper, calls } = await mountWithAnswers(
    BotIdentity,
    { bot, identifier: 'b', editable: true },
    {
      'GET /bots/b': newer,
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
  expect(calls.filter((call) => call === 'PUT /bots/b')).toHaveLength(2)
})

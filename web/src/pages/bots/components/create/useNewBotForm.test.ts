import { expect, it } from 'vitest'
import { nextTick } from 'vue'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import { currentTeamId } from '@/lib/api-client'
import { useNewBotForm } from './useNewBotForm'

it('takes no model and nobody along when another window switches the team', async () => {
  currentTeamId.value = 'harbour'
  let page!: ReturnType<typeof useNewBotForm>
  function setup() {
    page = useNewBotForm()
    return () => null
  }
  await mountWithAnswers({ setup }, {}, {})
  page.form.display_name = 'Kai'
  page.form.chat_model_id = 'model-of-harbour'
  page.memberGrants.value = [...page.memberGrants.value, { id: 'g', user_id: 'ann', permissions: ['chat'] }]
  expect(page.createStartOptions()).toMatchObject({
    settings: { chat_model_id: 'model-of-harbour' },
    grants: [{ user_id: 'ann' }],
  })

  currentTeamId.value = 'lighthouse'
  await nextTick()
  expect(page.createStartOptions()).toMatchObject({
    display: { display_name: 'Kai' },
    settings: { memory_enabled: true },
    grants: [],
  })
  expect(page.createStartOptions().settings).not.toHaveProperty('chat_model_id')
})

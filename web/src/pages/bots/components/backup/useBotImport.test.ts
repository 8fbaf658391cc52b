import { flushPromises } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import { currentTeamId } from '@/lib/api-client'
import BackupFileField from './backup-file-field.vue'
import BotImportPanel from './bot-import-panel.vue'

const PREVIEW = { profile: { display_name: 'Kai' }, sections: [] }

it.each([
  { when: 'while its preview loads', isLoading: true },
  { when: 'before it is imported', isLoading: false },
])(
  "drops a team's archive when another window switches the team $when, which would get the bot",
  async ({ isLoading }) => {
    currentTeamId.value = 'anna'
    let answer!: (preview: object) => void
    const preview = new Promise<object>((resolve) => (answer = resolve))
    const answers = { 'POST /bots/backup/import/preview': preview }
    const { wrapper } = await mountWithAnswers(BotImportPanel, {}, answers)
    wrapper.getComponent(BackupFileField).vm.$emit('change', new File(['zip'], 'kai.tavro.zip'))
    if (!isLoading) answer(PREVIEW)
    await flushPromises()
    expect(wrapper.text()).toContain(isLoading ? 'kai.tavro.zip' : 'Kai')
    currentTeamId.value = 'bert'
    answer(PREVIEW)
    await flushPromises()
    expect(wrapper.text()).not.toMatch(/kai/i)
  },
)

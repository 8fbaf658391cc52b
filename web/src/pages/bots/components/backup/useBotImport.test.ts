import { flushPromises } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import { currentTeamId } from '@/lib/api-client'
import BackupFileField from './backup-file-field.vue'
import BotImportPanel from './bot-import-panel.vue'

it("drops a team's archive when another window switches the team, which would get the bot", async () => {
  currentTeamId.value = 'anna'
  const answers = { 'POST /bots/backup/import/preview': { profile: { display_name: 'Kai' }, sections: [] } }
  const { wrapper } = await mountWithAnswers(BotImportPanel, {}, answers)
  wrapper.getComponent(BackupFileField).vm.$emit('change', new File(['zip'], 'kai.tavro.zip'))
  await flushPromises()
  expect(wrapper.text()).toContain('Kai')
  currentTeamId.value = 'bert'
  await flushPromises()
  expect(wrapper.text()).not.toMatch(/kai/i)
})

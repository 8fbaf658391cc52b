import { expect, it } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { freshWorkbench } from '@/store/workspace-tabs/workspace-tabs.fixtures'
import { useHalfWrittenSchedule } from './half-written-schedule'
import { draftOf } from './schedule-draft'

it('has a half-written new schedule again in another tab once its own is gone', async () => {
  const { workbench } = freshWorkbench()
  workbench.openSchedule()
  async function open(tabId: string, typed = '') {
    const draft = ref(draftOf(undefined))
    const scope = effectScope()
    scope.run(() => useHalfWrittenSchedule({ botId: 'mira', tabId }, draft, ref(undefined)))
    if (typed) draft.value.name = typed
    await nextTick()
    scope.stop()
    return draft.value.name
  }
  await open('schedule:new:1', 'Tides')
  expect(await open('schedule:new:2')).toBe('')
  workbench.closeTab('schedule:new:1')
  expect(await open('schedule:new:2')).toBe('Tides')
  expect(await open('schedule:new:2')).toBe('Tides')
})

/*
 * Checks which form gets back what was typed and not saved: one in the same tab, one in another
 * tab, or one in a new window. A form here is the composable run in an effect scope with a draft
 * of its own, so whatever a second form shows must have been kept outside the first. The order
 * matters throughout: open the form, type, let a tick pass, and only then look from elsewhere.
 */
import { flushPromises } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { freshWorkbench } from '@/store/workspace-tabs/workspace-tabs.fixtures'
import { clearKeptValues, keepValue } from '@/utils/kept-values'
import { keepSave, runningSave, useHalfWrittenSchedule } from './half-written-schedule'
import { draftOf } from './schedule-draft'

/**
 * The scope is not stopped, so this form stays open. The record is undefined, as for a new
 * schedule.
 */
const openForm = (tabId: string, draft = ref(draftOf(undefined))) =>
  effectScope().run(() => useHalfWrittenSchedule({ botId: 'mira', tabId }, draft, ref(undefined)))

it('has a half-written new schedule again in another tab once its own is gone', async () => {
  const { workbench } = freshWorkbench()
  workbench.openSchedule()
  async function open(tabId: string, typed = '') {
    const draft = ref(draftOf(undefined))
    const scope = effectScope()
    scope.run(() => useHalfWrittenSchedule({ botId: 'mira', tabId }, draft, ref(undefined)))
    if (typed) draft.value.name = typed
    // Watchers run in this tick; stopping the scope before it would drop them with the change
    // still unseen.
    await nextTick()
    scope.stop()
    return draft.value.name
  }
  await open('schedule:new:1', 'Tides')
  // The first tab is still open in the workbench and keeps its text to itself.
  expect(await open('schedule:new:2')).toBe('')
  workbench.closeTab('schedule:new:1')
  expect(await open('schedule:new:2')).toBe('Tides')
  // Taking the text over does not use it up: opened again, the form still has it.
  expect(await open('schedule:new:2')).toBe('Tides')
})

it('has changes of a schedule again in another tab once that in which it was created is gone', async () => {
  freshWorkbench()
  const record = ref({ id: 'tides', name: 'Tides' })
  const open = (tabId: string) => {
    const draft = ref(draftOf(record.value))
    effectScope().run(() => useHalfWrittenSchedule({ botId: 'mira', tabId }, draft, record))
    return draft.value
  }
  open('schedule:new:5').name = 'High tides'
  await nextTick()
  expect(open('schedule:tides').name).toBe('High tides')
})

it('goes on with the save of a new schedule in another tab, too', async () => {
  freshWorkbench()
  const draft = ref(draftOf(undefined))
  openForm('schedule:new:3', draft)
  draft.value.name = 'Berths'
  await nextTick()
  // The promise never settles, so the save is still under way when the other tab asks for it.
  const save = { sent: draft.value, answer: new Promise<never>(() => {}) }
  keepSave({ botId: 'mira', tabId: 'schedule:new:3' }, save)
  openForm('schedule:new:4')
  expect(runningSave({ botId: 'mira', tabId: 'schedule:new:4' })).toBe(save)
})

it('has what a closed window left, also when the form has already chosen a model by itself', async () => {
  freshWorkbench()
  clearKeptValues()
  const tab = { botId: 'mira', tabId: 'schedule:new:5' }
  const left = { ...draftOf(undefined), name: 'Buoys' }
  // Puts the value in place by hand, under a key and a window id other than this window's own, as
  // a closed window would have left it.
  keepValue('half-written-schedule:closed:mira:schedule:new:5', { ...tab, windowId: 'closed', draft: left })
  const draft = ref(draftOf(undefined))
  openForm(tab.tabId, draft)
  // Set before the kept value has arrived. This change alone must not count as typing that keeps
  // the older draft out.
  draft.value.execution.modelId = 'deep'
  await flushPromises()
  expect(draft.value.name).toBe('Buoys')
})

import { flushPromises } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import { currentTeamId } from '@/lib/api-client'
import AddProvider from './index.vue'

it('takes another provider while a slow server still makes the one before', async () => {
  const answers = { 'POST /providers': new Promise<never>(() => {}) }
  const { wrapper, calls } = await mountWithAnswers(AddProvider, { providers: [], open: true }, answers)
  for (const field of document.querySelectorAll<HTMLInputElement>('form input')) {
    field.value = 'https://vendor.example'
    field.dispatchEvent(new Event('input'))
  }
  await flushPromises()
  const isBusy = () => document.querySelector('[type=submit]')!.getAttribute('aria-busy') === 'true'
  document.querySelector('form')!.dispatchEvent(new Event('submit', { cancelable: true }))
  await flushPromises()
  expect([calls, isBusy()]).toEqual([['POST /providers'], true])
  await wrapper.setProps({ open: false })
  await wrapper.setProps({ open: true })
  await flushPromises()
  expect(isBusy()).toBe(false)
})

it('closes when another window switches the team, which would get the key that was typed for this one', async () => {
  currentTeamId.value = 'anna'
  const { wrapper } = await mountWithAnswers(AddProvider, { providers: [], open: true }, {})
  expect(document.querySelector('form')).not.toBeNull()
  currentTeamId.value = 'bert'
  await flushPromises()
  expect(wrapper.emitted('update:open')).toEqual([[false]])
})

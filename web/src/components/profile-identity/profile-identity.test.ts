/*
 * Checks how the inline name editor treats a typed name that hasn't been saved: it must survive a
 * failed save and a spell of being read-only, and be dropped only on Escape. Both tests mount the
 * component, type into its input and watch the emitted update.
 */
import { mount } from '@vue/test-utils'
import { beforeAll, expect, it } from 'vitest'
import { i18n } from '@/i18n'
import { loadLocaleMessages } from '@/i18n/catalogs'
import ProfileIdentity from './index.vue'

// The tests find the button by its English label, so the messages must be loaded first.
beforeAll(() => loadLocaleMessages('en'))

it('offers a name again whose save has failed, until it is given up', async () => {
  const props = { avatarUrl: '', displayName: 'Elena', username: 'elena', fallback: 'E' }
  const row = mount(ProfileIdentity, { props, attachTo: document.body, global: { plugins: [i18n] } })
  const edit = async () => {
    await row.get('[aria-label="Edit"]').trigger('click')
    return row.get('input')
  }
  const field = await edit()
  await field.setValue('Elena K.')
  await field.trigger('keydown', { key: 'Enter' })
  // The displayName prop stays "Elena" from here on, just as it would after a failed save.
  expect(row.emitted('update:displayName')).toEqual([['Elena K.']])

  const again = await edit()
  expect(again.element.value).toBe('Elena K.')
  await again.trigger('keydown', { key: 'Escape' })
  // With the draft given up, the editor starts from the prop again.
  expect((await edit()).element.value).toBe('Elena')
})

it('keeps a name that is confirmed while the picture is being saved', async () => {
  const props = { avatarUrl: '', displayName: 'Harbour', username: 'Owner', fallback: 'H' }
  const row = mount(ProfileIdentity, { props, global: { plugins: [i18n] } })
  await row.get('[aria-label="Edit"]').trigger('click')
  const field = row.get('input')
  await field.setValue('Harbour crew')
  // Turns read-only with the editor open: Enter must emit nothing yet keep the text, so that the
  // second Enter can send it.
  await row.setProps({ readonly: true })
  await field.trigger('keydown', { key: 'Enter' })
  expect(row.emitted('update:displayName')).toBeUndefined()
  await row.setProps({ readonly: false })
  await field.trigger('keydown', { key: 'Enter' })
  expect(row.emitted('update:displayName')).toEqual([['Harbour crew']])
})

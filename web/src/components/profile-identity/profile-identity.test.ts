import { mount } from '@vue/test-utils'
import { beforeAll, expect, it } from 'vitest'
import { i18n } from '@/i18n'
import { loadLocaleMessages } from '@/i18n/catalogs'
import ProfileIdentity from './index.vue'

beforeAll(() => loadLocaleMessages('en'))

it('keeps a name that is confirmed while the picture is being saved', async () => {
  const props = { avatarUrl: '', displayName: 'Harbour', username: 'Owner', fallback: 'H' }
  const row = mount(ProfileIdentity, { props, global: { plugins: [i18n] } })
  await row.get('[aria-label="Edit"]').trigger('click')
  const field = row.get('input')
  await field.setValue('Harbour crew')
  await row.setProps({ readonly: true })
  await field.trigger('keydown', { key: 'Enter' })
  expect(row.emitted('update:displayName')).toBeUndefined()
  await row.setProps({ readonly: false })
  await field.trigger('keydown', { key: 'Enter' })
  expect(row.emitted('update:displayName')).toEqual([['Harbour crew']])
})

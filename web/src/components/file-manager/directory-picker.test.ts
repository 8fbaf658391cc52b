/*
 * Mounts the directory picker on an API client that hands out three scripted answers in order: a
 * 503, a listing of /home and a listing of /home/src without folders. One session runs through
 * failure, retry, selection, expanding and collapsing, so each step relies on the state that the
 * one before it left.
 */
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { i18n, i18nReady } from '@/i18n'
import { setupApiClient } from '@/lib/api-client'
import DirectoryPicker from './directory-picker.vue'

it('says why a computer can not be listed, and after a retry offers its visible folders', async () => {
  await i18nReady
  // The dot in ".git", the blank third name and the missing path of "lost" each keep an entry out,
  // so the root row and "src" remain.
  const directories = ['src', '.git', '  '].map((name) => ({ name, path: `/home/${name}` }))
  const answers = [
    Response.json({}, { status: 503 }),
    Response.json({ path: '/home', directories: [...directories, { name: 'lost' }] }),
    Response.json({ path: '/home/src' }),
  ]
  setupApiClient({ baseUrl: 'http://localhost/api', fetch: async () => answers.shift()! })
  const picker = mount(DirectoryPicker, {
    props: { botId: 'mira', targetId: 'laptop', rootLabel: 'Laptop' },
    global: { plugins: [i18n] },
  })
  const rows = () => picker.findAll('[role=button]')
  await vi.waitFor(() => expect(picker.text()).toContain('Couldn’t reach this computer'))
  await rows()[0]!.trigger('click')
  expect(picker.emitted('select')).toBeUndefined()

  await picker.get('button').trigger('click')
  await vi.waitFor(() => expect(rows().map((row) => row.text())).toEqual(['Laptop', 'src']))
  // Two key presses on "src", yet the final list holds /home/src once: one of them selects and the
  // other doesn't.
  await rows()[1]!.trigger('keydown', { key: 'Enter', shiftKey: true })
  await rows()[1]!.trigger('keydown', { key: ' ' })
  await vi.waitFor(() => expect(picker.text()).toContain('No folders inside'))
  await rows()[0]!.trigger('click')
  expect(rows()[0]!.attributes('aria-expanded')).toBe('true')
  await picker.get('[data-tree-toggle]').trigger('click')
  expect(rows()[0]!.attributes('aria-expanded')).toBe('false')
  expect(picker.emitted('select')).toEqual([['/home/src'], ['/home']])
})

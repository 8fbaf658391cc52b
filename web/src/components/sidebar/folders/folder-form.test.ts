import { expect, it } from 'vitest'
import { createFolderForm } from './folder-form'

const newForm = () =>
  createFolderForm(() => [
    { target_id: 'native', kind: 'native' },
    { target_id: 'laptop', kind: 'remote' },
    { target_id: 'away', kind: 'remote', online: false },
  ])

it.each([
  [' site ', '/data/site'],
  ['a/b', ''],
  ['a\\b', ''],
  ['..', ''],
  [' ', ''],
])('makes of the name "%s" the directory "%s"', (name, path) => {
  const form = newForm()
  form.fields.name = name
  expect([form.path.value, form.canSubmit.value]).toEqual([path, path !== ''])
})

it('takes its name from a picked directory, and none from the root', () => {
  const form = newForm()
  form.chooseDirectory('/data/harbour/test')
  expect([form.name.value, form.path.value]).toEqual(['test', '/data/harbour/test'])
  form.chooseDirectory('/data')
  expect(form.fields).toMatchObject({ name: '', browsePath: '/data' })
})

it('takes any name on a computer that is connected, with a path of that computer', () => {
  const form = newForm()
  form.fields.name = 'a/b'
  form.chooseTarget('laptop')
  form.chooseDirectory('/home/elena')
  expect(form.canSubmit.value).toBe(true)
  form.chooseTarget('away')
  expect(form.path.value).toBe('')
  form.fields.remotePath = '/home/elena'
  expect(form.canSubmit.value).toBe(false)
})

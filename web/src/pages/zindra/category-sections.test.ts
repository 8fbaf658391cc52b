/*
 * Mounts the category sections on canned answers, lets a second reading of the apps fail and
 * expects the old sections next to the error.
 */
import { useQueryCache } from '@pinia/colada'
import { flushPromises } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { type Answers, mountWithAnswers } from '@/lib/answering-server.fixtures'
import { useCategorySections } from './useCategorySections'

it('keeps the sections on screen when they are read again and that fails', async () => {
  const answers: Answers = {
    'GET /zindra/categories': { data: [{ id: 'mail', app_count: 1 }] },
    'GET /zindra/apps': { data: [{ app_id: 'triage' }], total: 1 },
  }
  let readAgain!: () => Promise<unknown>
  function setup() {
    const cache = useQueryCache()
    readAgain = () => cache.invalidateQueries()
    const { sections, error } = useCategorySections()
    // Puts the sections and the error into one text, so a single comparison shows that both are
    // there.
    return () => [...sections.value.map(({ apps }) => apps[0]?.app_id), error.value ? 'failed' : ''].join(' ')
  }
  const { wrapper } = await mountWithAnswers({ setup }, {}, answers)
  expect(wrapper.text()).toBe('triage')
  // Changed in place, so the next reading meets the failure.
  answers['GET /zindra/apps'] = 503
  await readAgain()
  await flushPromises()
  expect(wrapper.text()).toBe('triage failed')
})

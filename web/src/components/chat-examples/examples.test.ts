/*
 * Tests how examples are chosen and how a bot's starter prompts are kept up to date. The first
 * group runs the selection on the real built-in list, so a change to priorities, categories or
 * requirements there can alter the expected ids. The second checks the rule for replacing a prompt
 * set, then mounts a small component to run the query against a mocked SDK. That last test depends
 * on the order in which its answers arrive.
 */
import { PiniaColada } from '@pinia/colada'
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { describe, expect, it, vi } from 'vitest'
import { defineComponent } from 'vue'
import { createI18n } from 'vue-i18n'
import { BUILTIN_CHAT_EXAMPLES } from './builtin-examples'
import {
  capabilitySnapshotFrom,
  type ExampleSelection,
  seededRank,
  selectChatExamples,
} from './select-examples'
import { resolveStarterPromptSet, useStarterPromptsQuery } from './useStarterPromptsQuery'

/**
 * Vitest moves vi.mock above the imports, so the object it returns must be hoisted too or it would
 * not exist yet.
 */
const api = vi.hoisted(() => ({
  getBotsByBotIdStarterPrompts: vi.fn(),
  postBotsByBotIdStarterPromptsRefresh: vi.fn(),
}))
vi.mock('@tavro/sdk', () => api)

describe('choosing examples', () => {
  const ids = (options: Partial<ExampleSelection>) =>
    selectChatExamples(BUILTIN_CHAT_EXAMPLES, { surface: 'gallery', ...options }).map(({ id }) => id)

  // In the last case both memory examples match the category, but evening-journal also requires a
  // schedule and is hidden.
  it.each<[Partial<ExampleSelection>, string[]]>([
    [{ surface: 'onboarding', limit: 3 }, ['polish-writing', 'plan-my-week', 'explain-concept']],
    [{ spreadCategories: true, limit: 3 }, ['personal-blog', 'github-trending-brief', 'local-docs-site']],
    [
      { category: 'memory', capabilities: { schedule: false }, hideUnavailable: true },
      ['remember-preference'],
    ],
  ])('%j', (options, expected) => {
    expect(ids(options)).toEqual(expected)
  })

  it('puts last what the bot is known to lack, and only that', () => {
    const capabilities = capabilitySnapshotFrom({ settings: { search_provider_id: '' } })
    expect(capabilities).toEqual({ schedule: true, web_search: false })
    // Without any answers only the schedule is known. Other capabilities stay out of the snapshot
    // and so count as available.
    expect(capabilitySnapshotFrom({})).toEqual({ schedule: true })
    // It is the one example that requires web search; its priority of 85 would otherwise place it
    // well before the end.
    expect(ids({ capabilities }).at(-1)).toBe('research-brief')
    const shuffled = ids({ capabilities, seed: 'a' })
    // pop also removes it, so that the next line compares only the available examples, which must
    // follow their seeded rank.
    expect(shuffled.pop()).toBe('research-brief')
    expect(shuffled).toEqual(shuffled.toSorted((a, b) => seededRank('a', a) - seededRank('a', b)))
  })
})

describe('starter prompts', () => {
  const set = (hash: string) => ({ hash, items: [{ title: hash, prompt: `Ask ${hash}` }] })

  it('keeps the set it has unless a whole new one comes', () => {
    const held = set('old')
    // toBe demands the very same object, not just an equal one.
    expect(resolveStarterPromptSet(held, { unchanged: true })).toBe(held)
    expect(resolveStarterPromptSet(held, { hash: 'new', items: [] })).toBe(held)
    expect(resolveStarterPromptSet(held, set('new'))).toEqual(set('new'))
    expect(resolveStarterPromptSet(undefined, { unchanged: true })).toEqual({ hash: '', items: [] })
  })

  it('avoids the prompts on screen, and lets no slow read undo a refresh', async () => {
    const { getBotsByBotIdStarterPrompts: read, postBotsByBotIdStarterPromptsRefresh: askAgain } = api
    read.mockResolvedValueOnce({ data: set('first') })
    let prompts!: ReturnType<typeof useStarterPromptsQuery>
    const Host = defineComponent(() => {
      // The composable needs a running setup function and the plugins given to mount, hence the
      // host component.
      prompts = useStarterPromptsQuery('bot')
      return () => null
    })
    mount(Host, {
      global: { plugins: [createPinia(), PiniaColada, createI18n({ legacy: false, locale: 'ja' })] },
    })
    await flushPromises()

    let answerRead!: (answer: object) => void
    // Keeps the second read pending until answerRead is called, so that a refresh can overtake it.
    read.mockReturnValueOnce(new Promise((resolve) => (answerRead = resolve)))
    // Not awaited, because it can't finish before answerRead runs further down.
    void prompts.refetch()
    // The first refresh brings a new set. The second brings none, must report false and must leave
    // the data alone.
    askAgain.mockResolvedValueOnce({ data: set('second') }).mockResolvedValueOnce({ data: {} })
    expect(await prompts.refresh()).toBe(true)
    // This read began before the refresh but answers after it, so its set must not replace the
    // newer one.
    answerRead({ data: set('late') })
    expect(await prompts.refresh()).toBe(false)
    await flushPromises()

    expect(prompts.data.value).toEqual(set('second'))
    // The first read has no hash to send; the refetch sends the hash of the set it holds.
    expect(read.mock.calls.map(([{ query }]) => query.known_hash)).toEqual([undefined, 'first'])
    expect(askAgain.mock.calls[0]![0].body).toEqual({ locale: 'ja', avoid: ['Ask first'] })
  })
})

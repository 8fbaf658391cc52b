import { getBotsNameAvailability } from '@tavro/sdk'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ref } from 'vue'
import { slugifyName, useBotName } from './useBotName'

vi.mock('@tavro/sdk', () => ({ getBotsNameAvailability: vi.fn() }))
beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

/** The server takes a second for each answer. */
function nameField(reasonAgainst: (name: string) => string | undefined) {
  const asked: string[] = []
  vi.mocked(getBotsNameAvailability).mockImplementation((async ({ query }: { query: { name: string } }) => {
    asked.push(query.name)
    await new Promise((resolve) => setTimeout(resolve, 1000))
    const reason = reasonAgainst(query.name)
    return { data: { available: !reason, reason } }
  }) as never)
  const displayName = ref('Neko')
  return { asked, displayName, ...useBotName(() => displayName.value) }
}

it.each([
  ['My Cool Bot!', 'my-cool-bot'],
  ['猫', ''],
  [`${'a'.repeat(47)} b`, 'a'.repeat(47)],
])('derives from %s', (text, slug) => {
  expect(slugifyName(text)).toBe(slug)
})

it.each([
  [
    'the first free number',
    (name: string) => (name === 'neko' ? 'taken' : undefined),
    'neko-2',
    'available',
    3,
  ],
  ['nothing after fifty', () => 'taken', 'neko', 'taken', 50],
  ['no number for an invalid name', () => 'invalid', 'neko', 'invalid', 1],
])('finds %s', async (_, reasonAgainst, name, status, probes) => {
  const field = nameField(reasonAgainst)
  await vi.runAllTimersAsync()
  expect([field.name.value, field.nameStatus.value, field.asked.length]).toEqual([name, status, probes])
})

it('leaves a typed name alone, whatever answers or display names come later', async () => {
  const field = nameField((name) => (name === 'neko-2' ? undefined : 'taken'))
  await vi.advanceTimersByTimeAsync(1500)
  field.handleNameInput('mira')
  field.displayName.value = 'Tama'
  await vi.runAllTimersAsync()
  expect([field.name.value, field.nameStatus.value]).toEqual(['mira', 'taken'])
  expect(field.asked).toEqual(['neko', 'neko-2', 'mira'])
})

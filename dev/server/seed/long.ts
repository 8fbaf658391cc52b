/*
 * Makes up a long chat by arithmetic, with nothing random, so that every load gives the same text.
 * One step number picks an address, a wording and the figures in it, and exchange turns it into a
 * question, at times a tool run, and an answer. The steps are then laid end to end, in the same
 * form that a parsed chat file has.
 */
import type { ChatHead } from './read'
import type { Section } from './sections'

/** A chat of 1,000 turns, in which an old API is moved over, one address after the other. */

const QUESTIONS = 500

const RECORDS = [
  'berths',
  'vessels',
  'visits',
  'tariffs',
  'invoices',
  'pilots',
  'tides',
  'locks',
  'crews',
  'permits',
]
const CALLS = ['list', 'read', 'create', 'update', 'archive']

type Words = (call: string, name: string, step: number) => string

const EXCHANGES: [Words, Words][] = [
  [
    (call, name) => `Next: \`${call} ${name}\`. Same approach as before.`,
    (
      call,
      name,
      step,
    ) => `Done. \`${call} ${name}\` now goes through the new router, and the old address redirects to it until ${1 + (step % 28)} June.

\`\`\`ts
router.on('${call} ${name}', async ({ port, query }) => {
  const found = await ${name}.${call}({ port: port.id, limit: query.limit ?? 50 })
  return found.map(withOldNames)
})
\`\`\``,
  ],
  [
    (call, name) => `What is left to do for \`${call} ${name}\`?`,
    (call, name, step) => `Three things were left, all of them small:

1. the page size was read as text, so \`limit=100\` sorted before \`limit=20\`
2. nobody closed the database cursor after an error
3. the test for \`${call}\` used the live port

All ${8 + (step % 17)} tests of \`${name}\` pass.`,
  ],
  [
    (call, name) => `\`${call} ${name}\` answers 500 when the port is closed. Can you look?`,
    (
      call,
      name,
      step,
    ) => `Yes, that is a real fault: a closed port has no time zone, and \`${call} ${name}\` asked for it anyway.

| Port | Before | Now |
|---|---|---|
| open | 200 | 200 |
| closed | **500** | 200, empty list |
| unknown | 404 | 404 |

The answer takes ${20 + (step % 60)} ms, as before.`,
  ],
  [
    (call, name) => `Does anything in the documentation change for \`${call} ${name}\`?`,
    () => 'Two sentences on how the answers are paged. I added them.',
  ],
]

/**
 * Wraps round at the end of the list: index 7 in CALLS gives entry 2, 'create'. The list must not
 * be empty, because the cast would hide the undefined.
 */
const pick = <Item>(items: readonly Item[], index: number) => items[index % items.length] as Item

function exchange(step: number): Section[] {
  // The record changes after every five calls, so 50 steps go through all 50 pairs before one
  // repeats. Step 7 gives 'create vessels'.
  const name = pick(RECORDS, Math.floor(step / CALLS.length))
  const call = pick(CALLS, step)
  // toolBlock splits this body at the line of dashes into input and output. The doubled backslash
  // stays an escape inside the JSON string; a real line break there would make JSON.parse fail.
  const tool = {
    kind: 'tool',
    name: 'exec',
    body: `{"command": "npx vitest run ${name}"}\n---\n{"structuredContent": {"exit_code": 0, "stdout": "${8 + (step % 17)} passed\\n"}}`,
  }
  // Steps of 3 through four exchanges give the order 0, 3, 2, 1, and the second term shifts it
  // every seven steps: step 6 gives 18 and step 7 gives 22, both exchange 2.
  const [ask, reply] = pick(EXCHANGES, step * 3 + Math.floor(step / 7))
  return [
    { kind: 'user', name: '', body: ask(call, name, step) },
    ...(step % 3 === 0 ? [tool] : []),
    { kind: 'assistant', name: '', body: reply(call, name, step) },
  ]
}

export const longChat: { head: ChatHead; sections: Section[] } = {
  head: { title: 'Move the harbour API, address by address', bot: 'atlas', by: 'elena', days: 0.9 },
  sections: Array.from({ length: QUESTIONS }, (_, step) => exchange(step)).flat(),
}

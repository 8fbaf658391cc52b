import type { ChatHead, Section } from './read'

/** A chat of 1,000 turns: somebody moves an old API over, one address after the other. */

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

const asks = [
  (call: string, name: string) => `Next: \`${call} ${name}\`. Same approach as before.`,
  (call: string, name: string) => `Please move \`${call} ${name}\` over and keep the old field names.`,
  (call: string, name: string) => `What is left to do for \`${call} ${name}\`?`,
  (call: string, name: string) => `\`${call} ${name}\` answers 500 when the port is closed. Can you look?`,
]

const replies = [
  (
    call: string,
    name: string,
    step: number,
  ) => `Done. \`${call} ${name}\` now goes through the new router, and the old address redirects to it until ${1 + (step % 28)} June.

\`\`\`ts
router.on('${call} ${name}', async ({ port, query }) => {
  const found = await ${name}.${call}({ port: port.id, limit: query.limit ?? 50 })
  return found.map(withOldNames)
})
\`\`\``,
  (call: string, name: string, step: number) => `Three things were left, all of them small:

1. the page size was read as text, so \`limit=100\` sorted before \`limit=20\`
2. nobody closed the database cursor after an error
3. the test for \`${call}\` used the live port

All ${8 + (step % 17)} tests of \`${name}\` pass.`,
  (
    call: string,
    name: string,
    step: number,
  ) => `Yes, that is a real fault: a closed port has no time zone, and \`${call} ${name}\` asked for it anyway.

| Port | Before | Now |
|---|---|---|
| open | 200 | 200 |
| closed | **500** | 200, empty list |
| unknown | 404 | 404 |

The answer takes ${20 + (step % 60)} ms, as before.`,
  (call: string, name: string) =>
    `Nothing but the documentation. I wrote two sentences on how \`${call} ${name}\` pages its answers.`,
]

const pick = <Item>(items: readonly Item[], index: number) => items[index % items.length] as Item

function exchange(step: number): Section[] {
  const name = pick(RECORDS, Math.floor(step / CALLS.length))
  const call = pick(CALLS, step)
  const tool = {
    kind: 'tool',
    argument: 'exec',
    body: `{"command": "npx vitest run ${name}"}\n---\n{"structuredContent": {"exit_code": 0, "stdout": "${8 + (step % 17)} passed\\n"}}`,
  }
  return [
    { kind: 'user', argument: '', body: pick(asks, step * 3 + Math.floor(step / 7))(call, name) },
    ...(step % 3 === 0 ? [tool] : []),
    { kind: 'assistant', argument: '', body: pick(replies, step + Math.floor(step / 9))(call, name, step) },
  ]
}

export const longChat: { head: ChatHead; sections: Section[] } = {
  head: { title: 'Move the harbour API, address by address', bot: 'atlas', by: 'elena', days: 0.9 },
  sections: Array.from({ length: QUESTIONS }, (_, step) => exchange(step)).flat(),
}

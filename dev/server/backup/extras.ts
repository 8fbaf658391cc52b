/** Backs up what has no section of its own: each kind is one more entry of the section nearest to it. */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import type { State } from '../core/state'
import { type Bot, expandPermissions } from '../world/bots'
import { accessOf } from '../world/channels/access'
import { memoryOf, type StoredMemory } from '../world/memories'
import { teams } from '../world/teams'
import { damaged } from './archive'
import type { Section } from './sections'

interface Extra<Item> {
  label: string
  item: z.ZodType<Item>
  read(state: State, bot: Bot): Item[]
  /** Always merges, also under "replace". */
  restore(state: State, bot: Bot, items: Item[]): void
}

function carrying<Item>({ label, item, read, restore }: Extra<Item>) {
  const marked = z.object({ extra: z.literal(label), items: z.unknown() })
  return (section: Section): Section => ({
    ...section,
    read(state, bot) {
      const items = read(state, bot)
      const own = items.length > 0 ? [{ label, value: { extra: label, items } }] : []
      return [...section.read(state, bot), ...own]
    },
    restore(state, bot, entry) {
      const own = marked.safeParse(entry.value).data
      if (!own) return section.restore(state, bot, entry)
      const items = z.array(item).safeParse(own.items).data
      if (!items) throw damaged()
      restore(state, bot, items)
    },
  })
}

/** Restoring removes no grant, which could lock out the user who imports, and adds none outside the bot's team. */
export const withGrants = carrying({
  label: 'Team members',
  item: z.object({ userId: z.string(), permissions: z.array(z.string()) }),
  read: (_state, bot) => bot.grants,
  restore(state, bot, grants) {
    const members = teams(state).get(bot.teamId)?.members
    for (const { userId, permissions } of grants) {
      const hasAccess = userId === bot.ownerId || bot.grants.some((grant) => grant.userId === userId)
      if (!hasAccess && (userId === 'everyone' || members?.has(userId)))
        bot.grants.push({ id: randomUUID(), userId, permissions: expandPermissions(permissions) })
    }
  },
})

export const withManagers = carrying({
  label: 'Channel managers',
  item: z.tuple([z.string(), z.boolean()]),
  read: (state, bot) => [...accessOf(state, bot).overrides],
  restore(state, bot, overrides) {
    for (const [identityId, granted] of overrides) accessOf(state, bot).overrides.set(identityId, granted)
  },
})

export const withMemories = carrying<StoredMemory>({
  label: 'Memories',
  item: z.object({
    id: z.string(),
    memory: z.string(),
    created_at: z.string(),
    updated_at: z.string(),
    metadata: z.looseObject({ tags: z.array(z.string()).optional() }),
  }),
  read: (state, bot) => memoryOf(state, bot).entries,
  restore(state, bot, entries) {
    const memory = memoryOf(state, bot)
    const byId = new Map([...memory.entries, ...entries].map((entry) => [entry.id, entry]))
    memory.entries = [...byId.values()].sort((a, b) => b.created_at.localeCompare(a.created_at))
    for (const entry of entries) memory.ingested.add(entry.memory)
  },
})

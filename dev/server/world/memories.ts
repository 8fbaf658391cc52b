/** The memories of each bot, and the memory files of its workspace. */
import { randomUUID } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { MemoryGraphEdge, MemoryGraphNode, MemoryItem } from '@tavro/sdk'
import { slice, type State } from '../core/state'
import { seededMemories } from '../seed/memories'
import type { Bot } from './bots'
import { workspaceFolder } from './workspace'

export type StoredMemory = Required<
  Pick<MemoryItem, 'id' | 'memory' | 'created_at' | 'updated_at' | 'metadata'>
>

export interface BotMemory {
  /** Newest first. */
  entries: StoredMemory[]
  /** The lines of the memory files that have been read in. Any other line means that the index is behind. */
  ingested: Set<string>
}

const GRAPH_LIMIT = 500

const memories = slice('memories', () => new Map<string, BotMemory>())

export function memoryOf(state: State, bot: Bot): BotMemory {
  const memory = memories(state).get(bot.id) ?? { entries: seededMemories(bot.id), ingested: new Set() }
  memories(state).set(bot.id, memory)
  return memory
}

export function newMemory(text: string): StoredMemory {
  const now = new Date().toISOString()
  return { id: randomUUID(), memory: text, created_at: now, updated_at: now, metadata: { layer: 'note' } }
}

/** Each list item of `/data/memory*.md` is one memory. Links are not followed: they may lead out of the workspace. */
export function readMemoryFiles(state: State, bot: Bot) {
  const folder = workspaceFolder(state, bot)
  const files = readdirSync(folder, { withFileTypes: true }).filter(
    (entry) => entry.isFile() && /^memory.*\.md$/i.test(entry.name),
  )
  const lines = files
    .flatMap(({ name }) => [...readFileSync(join(folder, name), 'utf8').matchAll(/^[-*] +(\S.*)$/gm)])
    .map(([, text = '']) => text.trim())
  return { fileCount: files.length, lines: [...new Set(lines)] }
}

/** Adds the lines that no entry holds, and answers how many those were. */
export function takeInLines(memory: BotMemory, lines: string[]): number {
  const known = new Set(memory.entries.map((entry) => entry.memory))
  const missing = lines.filter((line) => !known.has(line))
  memory.entries.unshift(...missing.map(newMemory))
  for (const line of lines) memory.ingested.add(line)
  return missing.length
}

/** Scored by the share of the query's words that an entry or its tags hold. */
export function searchMemories(entries: StoredMemory[], query: string) {
  const words = query.toLowerCase().trim().split(/\s+/)
  return entries
    .map((entry) => {
      const text = [entry.memory, ...(entry.metadata.tags ?? [])].join(' ').toLowerCase()
      return { ...entry, score: words.filter((word) => text.includes(word)).length / words.length }
    })
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
}

const subjectOf = ({ metadata }: StoredMemory) => metadata.tags?.[0] ?? ''

/** Merges entries into the newest of their subject, those before `decayBefore` first, until the share is reached. */
export function compactMemories(entries: StoredMemory[], ratio: number, decayBefore: string): StoredMemory[] {
  const heads = new Map(entries.toReversed().map((entry) => [subjectOf(entry), entry]))
  const weight = ({ created_at, metadata }: StoredMemory) =>
    created_at < decayBefore ? 0 : Number(metadata.confidence ?? 0.5)
  const merged = new Set(
    entries
      .filter((entry) => heads.get(subjectOf(entry)) !== entry)
      .sort((a, b) => weight(a) - weight(b))
      .slice(0, entries.length - Math.ceil(entries.length * ratio)),
  )
  for (const entry of merged) {
    const head = heads.get(subjectOf(entry))!
    head.memory += `\n${entry.memory}`
    head.updated_at = new Date().toISOString()
  }
  return entries.filter((entry) => !merged.has(entry))
}

/** The graph of the newest entries. Each links to the one before it of the same subject, day or second tag. */
export function graphOf(entries: StoredMemory[]) {
  const shown = entries.slice(0, GRAPH_LIMIT)
  const edges: MemoryGraphEdge[] = []
  const latest = new Map<string, string>()
  for (const entry of shown) {
    const [subject, ...others] = entry.metadata.tags ?? []
    const links = [
      ['same_topic', subject],
      ['same_day', entry.created_at.slice(0, 10)],
      ...others.map((tag) => ['refs', tag]),
    ]
    for (const [rel, key] of links.filter(([, value]) => value)) {
      const target = latest.get(`${rel} ${key}`)
      if (target) edges.push({ source: entry.id, target, rel })
      latest.set(`${rel} ${key}`, entry.id)
    }
  }
  const nodes = shown.map((entry): MemoryGraphNode => ({
    id: entry.id,
    memory: entry.memory,
    subject: subjectOf(entry),
    count: entry.metadata.tags?.length ?? 1,
  }))
  return { nodes, edges }
}

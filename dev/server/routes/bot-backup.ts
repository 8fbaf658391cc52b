/** Saves a bot as an archive, and brings it back as a new bot or over an existing one. */
import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { BackupImportResult } from '@tavro/sdk'
import { z } from 'zod'
import { damaged, type Files, jsonFile, openArchive, readJson, writeArchive } from '../backup/archive'
import { type Entry, SECTIONS } from '../backup/sections'
import type { Call } from '../core/call'
import { Failure } from '../core/failure'
import { bytes } from '../core/reply'
import { dataPlane, get, post } from '../core/route'
import { slice } from '../core/state'
import { freeName } from '../world/bot-names'
import { addBot, type Bot, botOf, permissionsOn } from '../world/bots'

/**
 * The part of a call that the import helpers need. The import routes have no bot in their path, so
 * the target comes from the form.
 */
type Caller = Pick<Call, 'state' | 'team' | 'user' | 'form'>

const MANAGE = { needs: 'manage' } as const
const PROFILE = 'profile.json'
/**
 * Export and import both build the paths from here. A change would make existing archives lose
 * their sections without an error, as import passes over files it doesn't find.
 */
const sectionFile = (key: string) => `sections/${key}.json`
const labelsOf = (entries: Entry[]) => entries.map(({ label }) => label)

/**
 * The id only tells the preview where the archive came from; a restored bot doesn't take it over.
 */
const profileSchema = z.object({
  id: z.string(),
  display_name: z.string(),
  avatar_url: z.string(),
  timezone: z.string(),
})
/**
 * Only the label is checked here, as it serves the previews, conflicts and warnings. The value
 * stays unknown until the section's own restore reads it.
 */
const entriesSchema = z.array(z.object({ label: z.string(), value: z.unknown() }))
/**
 * Keyed by section, plus 'profile' for the bot's own fields. Any other word than these three fails
 * the whole upload.
 */
const choicesSchema = z.record(z.string(), z.enum(['skip', 'merge', 'replace']))

/** Finished imports, keyed by team, user and idempotency key: an import that is sent again gets the first answer. */
const finished = slice('bot-imports', () => new Map<string, BackupImportResult>())

/**
 * A missing file reaches the schema as undefined and is refused like a wrong shape. The test on
 * data works because these schemas yield objects and arrays, which are truthy even when empty; one
 * that allows 0 or false would need another test.
 */
function parseFile<Value>(schema: z.ZodType<Value>, file: Uint8Array | undefined): Value {
  const { data } = schema.safeParse(file && readJson(file))
  if (!data) throw damaged()
  return data
}

/** Reads every section before anything is changed. */
const readContent = (files: Files) => ({
  profile: parseFile(profileSchema, files.get(PROFILE)),
  sections: SECTIONS.filter(([key]) => files.has(sectionFile(key))).map(([key, section]) => ({
    key,
    section,
    entries: parseFile(entriesSchema, files.get(sectionFile(key))),
  })),
})

/**
 * A caller without any permission on the bot gets the same 404 as for an unknown id, so the answer
 * doesn't give away that the bot exists. Only someone who holds a lesser permission sees the 403.
 */
function targetOf({ state, team, user }: Caller, id: string): Bot {
  const bot = botOf(state, team.id, id)
  const held = bot ? permissionsOn(bot, user) : []
  if (!bot || held.length === 0) throw new Failure(404, 'bot.not_found')
  if (!held.includes('manage')) throw new Failure(403, 'http.forbidden')
  return bot
}

async function readUpload(call: Caller) {
  const form = await call.form()
  const text = (name: string) => String(form.get(name) ?? '')
  const file = form.get('file')
  // A plain text field named "file" is a string and is refused as well.
  if (!(file instanceof Blob)) throw new Failure(400, 'request.field_required', { field: 'file' })
  // The target is resolved first, so a caller without rights on it is refused before the archive
  // is opened. Any mode other than 'overwrite' means a new bot, and an absent "sections" field
  // means no choices.
  return {
    target: text('mode') === 'overwrite' ? targetOf(call, text('target_bot_id')) : undefined,
    opened: openArchive(Buffer.from(await file.arrayBuffer()), text('passphrase')),
    choices: parseFile(choicesSchema, Buffer.from(text('sections') || '{}')),
  }
}

function emptyBot({ state, team, user }: Caller, displayName: string): Bot {
  // The importing user becomes the owner, whoever owned the bot in the archive.
  const bot = addBot(state, { teamId: team.id, ownerId: user.id, name: freeName(state, team, displayName) })
  // With this folder, the bot doesn't get the first files of a seeded bot of the same name.
  mkdirSync(join(state.options.files, bot.id), { recursive: true })
  return bot
}

export default dataPlane(
  get('/bots/{bot_id}/backup/summary', MANAGE, ({ state, bot }) => ({
    sections: SECTIONS.map(([key, { read, sensitive }]) => {
      const items = labelsOf(read(state, bot))
      return { key, count: items.length, items, sensitive }
    }),
  })),

  post('/bots/{bot_id}/backup/export', MANAGE, (call) => {
    const { state, bot } = call
    const { sections, passphrase } = call.body('sections')
    const profile = {
      id: bot.id,
      display_name: bot.displayName,
      avatar_url: bot.avatarUrl,
      timezone: bot.timezone,
    }
    // The profile is always written, whichever sections are asked for, because an import can't do
    // without it.
    const files: Files = new Map([[PROFILE, jsonFile(profile)]])
    // Walks the known sections and not the requested ones, so an unknown name in the request has
    // no effect.
    for (const [key, { read }] of SECTIONS) {
      if (sections.includes(key)) files.set(sectionFile(key), jsonFile(read(state, bot)))
    }
    return bytes(writeArchive(files, passphrase), 'application/zip')
  }),

  post('/bots/backup/import/preview', async (call) => {
    const { opened, target } = await readUpload(call)
    // A locked or foreign archive is a normal answer here, so the client can ask for the
    // passphrase or explain the problem. The import itself refuses both.
    if (opened.kind === 'locked') return { requires_passphrase: true }
    if (opened.kind === 'foreign') return { conflicts: ['This archive is not a backup of a Tavro bot.'] }
    const { profile, sections } = readContent(opened.files)
    return {
      manifest: { source_bot_id: profile.id },
      profile,
      sections: sections.map(({ key, section: { read, sensitive }, entries }) => {
        const items = labelsOf(entries)
        // For a new bot nothing is held yet, so target_count is 0 and there is no conflict.
        const held = target ? labelsOf(read(call.state, target)) : []
        // Entries collide by label: 'a' and 'b' in the archive against 'b' and 'c' on the target
        // is a conflict, with a target_count of 2.
        const conflict = items.some((label) => held.includes(label))
        return { key, count: items.length, items, sensitive, target_count: held.length, conflict }
      }),
    }
  }),

  post('/bots/backup/import', async (call) => {
    const { state, team, user } = call
    const { opened, target, choices } = await readUpload(call)
    // Without the header a random key takes its place, so such a request matches no earlier one
    // and runs in full.
    const attempt = `${team.id} ${user.id} ${call.header('idempotency-key') || randomUUID()}`
    const earlier = finished(state).get(attempt)
    if (earlier) return earlier
    if (opened.kind !== 'open') throw damaged()

    // Has to come before emptyBot: a damaged section would otherwise leave a new, empty bot
    // behind.
    const { profile, sections } = readContent(opened.files)
    const bot = target ?? emptyBot(call, profile.display_name)
    // A new bot always takes the archived name and picture, an existing one only if 'profile' is
    // set to 'merge'. The time zone of an existing bot is left alone in either case.
    if (!target || choices.profile === 'merge')
      Object.assign(bot, { displayName: profile.display_name, avatarUrl: profile.avatar_url })
    if (!target) bot.timezone = profile.timezone

    const result = { bot_id: bot.id, imported: {} as Record<string, number>, warnings: [] as string[] }
    for (const { key, section, entries } of sections) {
      // A section without a choice is skipped, for a new bot too, so an import without choices
      // restores only the profile.
      if ((choices[key] ?? 'skip') === 'skip') continue
      // Clearing is optional: a section that has no clear is restored on top of what is there, as
      // with 'merge'.
      if (choices[key] === 'replace') section.clear?.(state, bot)
      for (const entry of entries) {
        try {
          section.restore(state, bot, entry)
          result.imported[key] = (result.imported[key] ?? 0) + 1
        } catch (error) {
          // An entry that is refused becomes a warning and the rest goes on. Any other error ends
          // the import before its result is stored. A section of which no entry succeeds has no
          // count in "imported".
          if (!(error instanceof Failure)) throw error
          result.warnings.push(`${key}: ${entry.label}`)
        }
      }
    }
    finished(state).set(attempt, result)
    return result
  }),
)

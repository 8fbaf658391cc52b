import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { BackupImportResult, BackupSummary } from '@tavro/sdk'
import { unzipSync, zipSync } from 'fflate'
import { afterAll, beforeEach, expect, test } from 'vitest'
import { startTestServer } from '../testing'
import { findUser, openSession } from '../world/accounts'
import { botIds, bots } from '../world/bots'
import { accessOf } from '../world/channels/access'
import { memoryOf } from '../world/memories'
import { NORTHWIND } from '../world/teams'
import { jsonFile, openArchive, writeArchive } from './archive'
import { SECTIONS } from './sections'

const server = await startTestServer()
afterAll(() => server.close())
beforeEach(() => server.control({ do: 'reseed' }))

const post = (user: string, path: string, body: string | FormData) =>
  fetch(`${server.url}/api/tavro/bots/${path}?team_id=${NORTHWIND}`, {
    method: 'POST',
    headers: { Cookie: `tavro_session=${openSession(server.state, findUser(server.state, user)!.id)}` },
    body,
  })

async function exported(bot: string) {
  const sections = SECTIONS.map(([key]) => key)
  return (await post('elena', `${bot}/backup/export`, JSON.stringify({ sections }))).blob()
}

async function restore(file: Blob, sections: object, { target = '', user = 'elena' } = {}) {
  const form = new FormData()
  const fields = {
    file,
    mode: target ? 'overwrite' : 'create',
    target_bot_id: target,
    sections: JSON.stringify(sections),
  }
  for (const [name, value] of Object.entries(fields)) form.set(name, value)
  const answer = await post(user, 'backup/import', form)
  return { status: answer.status, ...((await answer.json()) as BackupImportResult) }
}

async function holdings(bot = '') {
  const path = `/api/tavro/bots/${bot}/backup/summary`
  const { body } = await server.as('elena').call<Required<BackupSummary>>('GET', path)
  return Object.fromEntries(body.sections.map(({ key, items }) => [key, items]))
}

function handMade(sections: Record<string, unknown>) {
  const profile = { id: 'other', display_name: 'Other', avatar_url: '', timezone: '' }
  const files = Object.entries(sections).map(
    ([key, entries]) => [`sections/${key}.json`, jsonFile(entries)] as const,
  )
  return new Blob([new Uint8Array(writeArchive(new Map([['profile.json', jsonFile(profile)], ...files])))])
}

const everything = Object.fromEntries(SECTIONS.map(([key]) => [key, 'merge']))

test.each(['mira', 'atlas'])('a copy of %s holds the same, also after a second merge', async (bot) => {
  const archive = await exported(bot)
  const { bot_id } = await restore(archive, everything)
  await restore(archive, everything, { target: bot_id })
  expect(await holdings(bot_id)).toEqual(await holdings(bot))
})

test('an overwrite replaces, merges or leaves each section as chosen', async () => {
  const [mira, atlas] = [await holdings('mira'), await holdings('atlas')]
  await restore(
    await exported('mira'),
    { mcp: 'replace', history: 'merge', channels: 'skip' },
    { target: botIds.atlas },
  )
  expect(await holdings('atlas')).toMatchObject({
    mcp: [],
    channels: atlas.channels,
    history: [...atlas.history!, ...mira.history!],
  })
  expect(bots(server.state).get(botIds.atlas)?.displayName).toBe('Atlas')
})

test('a damaged section, or a person who may not manage the bot, changes nothing', async () => {
  const before = await holdings('atlas')
  const target = botIds.atlas
  const choices = { mcp: 'replace', history: 'replace' }
  expect((await restore(handMade({ mcp: [], history: 'no list' }), choices, { target })).status).toBe(400)
  expect((await restore(handMade({ mcp: [] }), choices, { target, user: 'tomas' })).status).toBe(403)
  expect(await holdings('atlas')).toEqual(before)
})

test('a file that would leave the workspace is skipped', async () => {
  const workspace = ['../outside.txt', 'inside.txt'].map((label) => ({ label, value: 'aGk=' }))
  const result = await restore(handMade({ workspace }), { workspace: 'merge' })
  expect(result).toMatchObject({ imported: { workspace: 1 }, warnings: ['workspace: ../outside.txt'] })
  expect(existsSync(join(server.state.options.files, 'outside.txt'))).toBe(false)
})

test('a copy has the memories, the managers and the grants, except those of strangers to the team', async () => {
  const { state } = server
  const atlas = bots(state).get(botIds.atlas)!
  atlas.grants = ['everyone', findUser(state, 'tomas')!.id, 'stranger'].map((userId) => ({
    id: userId,
    userId,
    permissions: ['chat'],
  }))
  accessOf(state, atlas).overrides.set('slack-ruth', true)
  const archive = await exported('atlas')
  const { bot_id = '' } = await restore(archive, everything)
  await restore(archive, everything, { target: bot_id })
  const copy = bots(state).get(bot_id)!
  expect(memoryOf(state, copy).entries).toEqual(memoryOf(state, atlas).entries)
  expect([...accessOf(state, copy).overrides]).toEqual([['slack-ruth', true]])
  expect(copy.grants).toMatchObject(atlas.grants.slice(0, 2).map(({ id: _id, ...grant }) => grant))
})

test('an archive whose content changed is damaged, even if it still reads as JSON', () => {
  const files = unzipSync(writeArchive(new Map([['note.json', jsonFile('Berth 7')]])))
  expect(openArchive(Buffer.from(zipSync(files))).kind).toBe('open')
  files['note.json'] = jsonFile('Berth 1')
  expect(() => openArchive(Buffer.from(zipSync(files)))).toThrow()
})

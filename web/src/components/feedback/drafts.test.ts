/*
 * Tests the drafts of tickets and replies against a stubbed fetch whose requests stay open until
 * the test answers them. This lets a test switch teams, send twice or leave the page while a
 * request is under way. Calling start() again within a test plays a new page: the composables are
 * created afresh, while the kept values remain. These are cleared after each test.
 */
import { useQueryCache } from '@pinia/colada'
import { toast } from '@tavro/ui'
import { flushPromises } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { ref } from 'vue'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import { currentTeamId } from '@/lib/api-client'
import { clearKeptValues } from '@/utils/kept-values'
import { fileExtension } from '@/utils/paths'
import { useTicketDraft } from './form/useTicketDraft'
import { cachedTickets, timelineKey } from './support-tickets'
import { useReplyDrafts } from './thread/useReplyDrafts'

/**
 * Holds both a ticket and a message, so one answer serves either kind of request.
 */
const STORED = { ticket: { ticket_id: 'ticket' }, message: { message_id: 'message' } }

afterEach(() => {
  // Otherwise a draft kept by one test would turn up in the next.
  clearKeptValues()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const useDesk = () => ({
  draft: useTicketDraft(ref([{ id: 'b1', name: 'mira', display_name: 'Mira' }])),
  replyOf: useReplyDrafts(),
  cache: useQueryCache(),
})

async function start() {
  currentTeamId.value = 'north'
  const sent: { team: string | null; fields: Record<string, string>; answer: (status: number) => void }[] = []
  vi.stubGlobal(
    'fetch',
    (_url: string, { headers, body }: { headers: Headers; body: string }) =>
      new Promise((resolve) => {
        const answer = (status: number) => resolve(Response.json(STORED, { status }))
        // The team is read from the header of the request itself, so a later switch doesn't change
        // what was recorded.
        sent.push({ team: headers.get('X-Team-Id'), fields: JSON.parse(body), answer })
      }),
  )
  let desk!: ReturnType<typeof useDesk>
  // The composables need a component's setup to run in, so they are created there and handed out
  // through `desk`.
  const setup = () => {
    desk = useDesk()
    return () => null
  }
  const { wrapper } = await mountWithAnswers({ setup }, {}, {})

  // Answers the newest request right after the call, so draft.send() has to reach fetch before it
  // first waits.
  async function send(status: number) {
    const sending = desk.draft.send()
    sent.at(-1)!.answer(status)
    await sending
    return sent.at(-1)!
  }
  return { ...desk, sent, send, leave: () => wrapper.unmount(), errors: vi.spyOn(toast, 'error') }
}

async function switchTeam(id: string) {
  currentTeamId.value = id
  await flushPromises()
}

it('keeps a request id for the same content in the same team, until it has arrived', async () => {
  const { draft, send } = await start()
  const idOf = async (status: number) => (await send(status)).fields.request_id
  draft.suggestBot('b1')
  draft.applyPrefill({ subject: 'Late', body: 'An hour' })
  // A failed send keeps its id. The same content in the other team gets a different one, and back
  // in the first team the old id is used until the 200.
  const first = await idOf(500)
  await switchTeam('south')
  // The chosen bot does not follow the user into another team.
  expect(draft.botId.value).toBe('__none__')
  expect(await idOf(500)).not.toBe(first)
  await switchTeam('north')
  expect(await idOf(200)).toBe(first)

  draft.applyPrefill({ subject: 'Late', body: 'An hour' })
  // The same content gets a new id once the first request has arrived, and an edit after the 400
  // gives a third.
  const second = await idOf(400)
  draft.body.value += '!'
  expect(new Set([first, second, await idOf(200)]).size).toBe(3)
})

it('sends the same again after the dialog was closed and opened in another chat', async () => {
  const { draft, send } = await start()
  draft.suggestBot('b1')
  draft.applyPrefill({ subject: 'Late', body: ' An hour ' })
  const { fields } = await send(503)
  // The text is trimmed before the line about the bot is added.
  expect(fields.body).toBe('An hour\n\n---\nBot: Mira (b1)')
  draft.dropUntouchedPrefill()
  draft.suggestBot(null)
  // After a failed send the draft is no longer an untouched prefill, so it survives the close. The
  // new chat's missing bot doesn't replace the old one, and the fields are equal down to the
  // request id.
  expect((await send(200)).fields).toEqual(fields)
  expect(draft.subject.value).toBe('')
})

it('files a late answer under its own team, and opens nothing in the other', async () => {
  const { draft, sent, cache } = await start()
  draft.applyPrefill({ subject: 'Late', body: 'An hour' })
  const sending = draft.send()
  await switchTeam('south')
  sent[0]!.answer(200)
  // The sender gets undefined instead of a ticket to open, because the team on screen has changed.
  expect([await sending, sent[0]!.team]).toEqual([undefined, 'north'])
  expect([cachedTickets(cache, 'north'), cachedTickets(cache, 'south')]).toEqual([[STORED.ticket], undefined])
})

it('cuts a prepared subject between characters, drops it untouched, and never replaces what was typed', async () => {
  const { draft } = await start()
  // The tree takes two UTF-16 units, 201 with the letters before it. A cut at 200 would leave half
  // of it, so the whole character goes.
  draft.applyPrefill({ subject: `${'a'.repeat(199)}🌲`, body: 'Report' })
  expect(draft.subject.value).toBe('a'.repeat(199))
  draft.dropUntouchedPrefill()
  expect(draft.body.value).toBe('')

  draft.subject.value = 'Mine'
  draft.applyPrefill({ subject: 'Theirs', body: 'Report' })
  draft.dropUntouchedPrefill()
  // The typed subject stays while the empty body is filled, and dropping the prefill then removes
  // neither.
  expect([draft.subject.value, draft.body.value]).toEqual(['Mine', 'Report'])
})

it('counts bytes, those of the line about the bot too', async () => {
  const { draft, sent, send } = await start()
  // 10,922 characters of 3 bytes and 2 of one byte make 32,768 bytes. The line about the bot goes
  // beyond that, so nothing is sent until the bot is taken away.
  draft.applyPrefill({ subject: 'Long', body: `${'森'.repeat(10_922)}ab` })
  draft.pickBot('b1')
  await draft.send()
  expect([draft.isTooLong.value, sent.length]).toEqual([true, 0])
  draft.pickBot('__none__')
  expect((await send(200)).fields.body).toHaveLength(10_924)
})

it('takes the files that fit, and names the others', async () => {
  const { draft, errors } = await start()
  // The size is only claimed, so no file of 10 MB has to be built.
  const file = (name: string, size = 1) => Object.defineProperty(new File([], name), 'size', { value: size })
  const limit = 10 * 1024 ** 2
  draft.attachments.add([
    file('a', limit),
    file('x', limit + 1),
    file('y', limit + 1),
    file('b'),
    file('c'),
    file('d'),
  ])
  // Four files are held by now, as one of exactly the limit is accepted; "e" takes the last place
  // and "f" is refused.
  draft.attachments.add([file('e'), file('f')])
  expect(draft.attachments.files.value.map(({ name }) => name).join('')).toBe('abcde')
  expect(errors.mock.calls).toEqual([['x, y are larger than 10 MB'], ['Attach up to 5 files']])
  expect(['a.tar.gz', '.env', 'end.', 'Makefile'].map(fileExtension)).toEqual(['GZ', '', '', ''])
})

it('sends a reply once, and shows it once when a poll brought it first', async () => {
  const { replyOf, sent, cache } = await start()
  replyOf('ticket').text.value = 'Thanks'
  const sending = [replyOf('ticket').send(), replyOf('ticket').send()]
  // Plays a poll that delivers the message before the reply's own request is answered; the
  // timeline must not gain it twice.
  cache.setQueryData(timelineKey('north', 'ticket'), [{ message: STORED.message }])
  sent[0]!.answer(200)
  // The second call finds the first still pending and gives false.
  expect(await Promise.all(sending)).toEqual([true, false])
  expect(replyOf('ticket').text.value).toBe('')
  expect(cache.getQueryData(timelineKey('north', 'ticket'))).toHaveLength(1)
})

it('has a half-written text again after the page has ended, but no prepared one', async () => {
  const { draft } = await start()
  draft.applyPrefill({ subject: 'Late', body: 'Prepared' })
  await flushPromises()
  // A prefill that nobody edited is not kept.
  expect((await start()).draft.subject.value).toBe('')

  draft.body.value = 'An hour'
  await flushPromises()
  const next = await start()
  // Typing into the body makes the whole draft worth keeping, with the prepared subject.
  expect([next.draft.subject.value, next.draft.body.value]).toEqual(['Late', 'An hour'])
  await next.send(200)
  await flushPromises()
  expect((await start()).draft.body.value).toBe('')
})

it('has a half-written reply again after the page has ended, until it is sent', async () => {
  const first = await start()
  first.replyOf('ticket').text.value = 'Since noon'
  await flushPromises()
  const { replyOf, sent } = await start()
  const reply = replyOf('ticket')
  await flushPromises()
  // Replies are kept for each ticket separately, so another ticket starts empty.
  expect([reply.text.value, replyOf('other').text.value]).toEqual(['Since noon', ''])
  const sending = reply.send()
  sent[0]!.answer(200)
  await sending
  await flushPromises()
  expect((await start()).replyOf('ticket').text.value).toBe('')
})

it('has nothing again that arrived after the user had left for another page', async () => {
  const { draft, replyOf, sent, leave } = await start()
  draft.applyPrefill({ subject: 'Late', body: 'An hour' })
  const reply = replyOf('ticket')
  reply.text.value = 'Since noon'
  const sending = [draft.send(), reply.send()]
  await flushPromises()
  // The component is gone before the answers come, yet the texts that were sent must still be
  // removed from what is kept.
  leave()
  for (const { answer } of sent) answer(200)
  await Promise.all(sending)
  await flushPromises()
  const next = await start()
  const { text } = next.replyOf('ticket')
  await flushPromises()
  expect([next.draft.body.value, text.value]).toEqual(['', ''])
})

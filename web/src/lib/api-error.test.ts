/*
 * Pins down how failures of many shapes are read: which text may reach the screen, which ids and
 * status are found, when a retry keeps its key and when a failed creation counts as done after
 * all. Plain objects and errors go straight to the parsers, while `answer` builds responses for
 * the functions that turn one into an error. The wording is compared in English, so the catalog
 * has to be loaded before any case runs.
 */
import { beforeAll, describe, expect, it } from 'vitest'
import { loadLocaleMessages } from '@/i18n/catalogs'
import {
  apiErrorCorrelation,
  apiErrorStatus,
  isApiErrorAnswered,
  madeOnce,
  parsePlatformError,
  parseTavroError,
  shouldPreserveIdempotencyKeyOnError,
  UserFacingError,
} from './api-error'
import { NoAnswerError } from './api-error-request'
import { apiErrorFromResponse, resolveApiErrorMessage } from './api-error-text'
import { platformApiErrorFromResponse } from './platform-api'

/**
 * A string goes out as it stands, so that a case can send a body that isn't JSON, such as
 * `<html>`.
 */
const answer = (status: number, body: unknown, headers: Record<string, string> = {}) =>
  new Response(typeof body === 'string' ? body : JSON.stringify(body), { status, headers })

// The promise is returned, which makes vitest wait for the catalog.
beforeAll(() => loadLocaleMessages('en'))

describe('the text to show', () => {
  const internal = 'Something went wrong on the server. Please try again.'
  // A numeric `code` beside a string `reason` is the control plane's shape, so `readStatus` takes
  // 402 from `code`.
  const declined = { code: 402, reason: 'PAYMENT_DECLINED', message: 'raw text of the server' }
  // An empty expected text means that nothing is to be shown: `toastApiError` opens no toast for
  // it. "Fallback" means that the failure had no words fit for the screen.
  it.each<[string, unknown, string]>([
    [
      'the code of a data-plane body',
      { code: 'workspace_file.revision_conflict', message: 'raw' },
      'This file was changed or deleted after you opened it. Reload or compare the latest version before saving.',
    ],
    [
      'an unknown code falls back to the status',
      { code: 'new.code', status: 409 },
      "We couldn't complete this action in the current state.",
    ],
    ['a stream error without text of its own', { type: 'error', code: 'new.code' }, internal],
    ['a canceled stream is not shown', { type: 'error', code: 'new.code', fault: 'canceled' }, ''],
    ['a canceled request is not shown', { status: 499 }, ''],
    ['our own check', new UserFacingError(' Name is taken '), 'Name is taken'],
    ['a plain error keeps its text to itself', new Error('socket hang up at 10.0.0.3'), 'Fallback'],
    [
      'our own check inside another error',
      new Error('x', { cause: new UserFacingError('inner') }),
      'Fallback',
    ],
    [
      'no answer at all',
      new NoAnswerError('Failed to fetch'),
      'Network connection failed. Check your connection and try again.',
    ],
    [
      'a member of no team',
      { code: 403, reason: 'NOT_TEAM_MEMBER', metadata: {} },
      'You are not a member of this workspace',
    ],
    ['a slip in our own code', new TypeError('x is undefined'), 'Fallback'],
    ['a silent server', new DOMException('', 'TimeoutError'), 'The server took too long to respond'],
    ['an answer of somebody else', new SyntaxError('Unexpected token <'), 'Fallback'],
    ['nothing that can be read', undefined, 'Fallback'],
  ])('%s', (_name, failure, expected) => expect(resolveApiErrorMessage(failure, 'Fallback')).toBe(expected))

  it('chooses the wording that an argument names', () => {
    // `platformErrorOf` turns the metadata into arguments, which is how `decline_reason` reaches
    // the choice of wording.
    const withReason = (decline_reason: string) =>
      resolveApiErrorMessage({ ...declined, metadata: { decline_reason } }, '')
    expect(withReason('insufficient-funds')).not.toBe(withReason('something-new'))
    // An unlisted decline reason has to read just like a missing one.
    expect(withReason('something-new')).toBe(resolveApiErrorMessage(declined, ''))
  })

  it('never shows the name of a missing argument', () => {
    // Empty metadata leaves no arguments, so an unfilled placeholder would show up by its braces.
    for (const reason of ['PAYMENT_GATEWAY_REJECTED', 'PROMOTION_CODE_MIN_SUBTOTAL_NOT_MET']) {
      expect(resolveApiErrorMessage({ code: 400, reason, metadata: {} }, 'Fallback')).not.toMatch(/[{}]/)
    }
  })

  it('puts what was tried before the reason', () => {
    expect(resolveApiErrorMessage({ status: 404 }, 'Saving failed.', { prefixFallback: true })).toBe(
      'Saving failed: The requested resource was not found.',
    )
  })
})

it('finds the arguments in the body of an error that only knows the reason', async () => {
  // The code is in capitals, so it counts as a reason and not as a data-plane code. The ids differ
  // on purpose: r1 of the body has to win over r2 of the header.
  const body = { status: 400, code: 'INVALID_ARGUMENT', args: { field: 'name' }, request_id: 'r1' }
  const error = await platformApiErrorFromResponse(answer(400, body, { 'X-Request-ID': 'r2' }))
  expect(error).toMatchObject({ status: 400, reason: 'INVALID_ARGUMENT', requestId: 'r1' })
  expect(parsePlatformError(error)?.args).toEqual({ field: 'name' })
})

it('takes the ids from the headers when no body has them', async () => {
  const error = await apiErrorFromResponse(answer(502, '<html>', { 'X-Trace-ID': 't1' }), 'Bad Gateway')
  expect(apiErrorCorrelation(error)).toEqual({ requestId: undefined, traceId: 't1' })
  expect(apiErrorStatus(error)).toBe(502)
})

// Without its set of visited records, `collectErrorRecords` would follow `cause` in a circle until
// the stack overflows.
it('survives a failure that contains itself', () => {
  const failure: Record<string, unknown> = { code: 'bot.name_taken' }
  failure.cause = failure
  expect(parseTavroError({ error: failure })?.code).toBe('bot.name_taken')
})

// No status, 408, 429 and 500 to 599 leave the outcome open. With 402 or 409 the server has
// decided, so the next try may take a new key.
it.each([
  [new TypeError(), true],
  [{ status: 408 }, true],
  [{ status: 429 }, true],
  [{ status: 503 }, true],
  [{ status: 402 }, false],
  [{ status: 409 }, false],
])('a retry after %o reuses its key: %s', (failure, expected) =>
  expect(shouldPreserveIdempotencyKeyOnError(failure)).toBe(expected),
)

// The list read afterwards holds 1 and 2. If only 1 was there before, 2 is new and counts as made;
// if both were, the failure stands. After a 500, or without a former list, `madeOnce` doesn't read
// the list at all.
it.each([
  ['no answer', new TypeError(), ['1'], 'made'],
  ['a conflict', { status: 409 }, ['1'], 'made'],
  ['an impatient gateway', { status: 504 }, ['1'], 'made'],
  ['a refusal', { status: 500 }, ['1'], 'failed'],
  ['a conflict with a record that was there', { status: 409 }, ['1', '2'], 'failed'],
  ['no answer, and no former list', new TypeError(), undefined, 'failed'],
])(
  'after %s, a new record that equals what was sent is the answer',
  async (_case, failure, former, outcome) => {
    const read = async () => [{ id: '1' }, { id: '2' }]
    // `isSame` accepts every record, so the ids alone decide.
    const creation = madeOnce(Promise.reject(failure), { former, read, isSame: () => true })
    // Any other record gives false, and so does any other error than the one thrown first; neither
    // equals an expected outcome.
    expect(
      await creation.then(
        ({ id }) => id === '2' && 'made',
        (problem: unknown) => problem === failure && 'failed',
      ),
    ).toBe(outcome)
  },
)

it('knows when the outcome is open', () => {
  expect(isApiErrorAnswered(new TypeError())).toBe(false)
  // The canceled fault outweighs the status: a 500 alone would count as answered.
  expect(isApiErrorAnswered({ status: 500, fault: 'canceled' })).toBe(false)
  expect(isApiErrorAnswered({ status: 400 })).toBe(true)
})

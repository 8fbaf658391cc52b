/*
 * Follows a failure from its cause to the text a user reads, in a toast or in a form. The toast
 * function is replaced by one that collects its texts in `shown`, which is emptied before each
 * test along with loading the English catalog. The dialog tests check what `run` returns and
 * reports, the others how the form state keeps text, ids and language together.
 */
import { toast } from '@tavro/ui'
import { beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { i18n } from '@/i18n'
import { loadLocaleMessages } from '@/i18n/catalogs'
import { useApiErrorState, useFormError } from './useApiErrorState'
import { useDialogMutation } from './useDialogMutation'

const { run } = useDialogMutation()
const fallbackMessage = 'Could not save'
const forbidden = `${fallbackMessage}: You do not have permission to perform this action.`
let shown: string[]

beforeEach(async () => {
  await loadLocaleMessages('en')
  shown = []
  vi.spyOn(toast, 'error').mockImplementation((text) => String(shown.push(String(text))))
})

it('reports a failed write once, and lets nothing go on', async () => {
  const onSuccess = vi.fn()
  const refused = () => Promise.reject({ status: 403 })
  expect(await run(refused, { onSuccess, fallbackMessage })).toBe(false)
  expect(onSuccess).not.toHaveBeenCalled()
  expect(shown).toEqual([forbidden])
})

// Status 499 stands for a canceled request here. When the write succeeds but onSuccess fails, the
// result is false as well, and the toast has the fallback without the inner text "internals".
it('says nothing of a canceled write, but of a failure after the write', async () => {
  expect(await run(() => Promise.reject({ status: 499 }), { fallbackMessage })).toBe(false)
  expect(shown).toEqual([])
  const onSuccess = () => Promise.reject(new Error('internals'))
  expect(await run(() => 1, { onSuccess, fallbackMessage })).toBe(false)
  expect(shown).toEqual([fallbackMessage])
})

it('never shows the ids of one failure beside the text of another', () => {
  const { error, message, setError, setErrorMessage } = useApiErrorState()
  const cause = { code: 'x.unknown', request_id: 'r1' }
  setError(cause, 'Failed')
  expect(error.value).toMatchObject({ message: 'Failed', code: 'x.unknown', requestId: 'r1' })
  setErrorMessage(cause, 'Our own words')
  expect(error.value).toMatchObject({ message: 'Our own words', requestId: 'r1' })
  message.value = 'Name is missing'
  // A text set by hand replaces the whole state, so neither the code nor the request id may be
  // left.
  expect(error.value).toEqual({ message: 'Name is missing' })
})

it('tells a failure that still stands there in the language chosen since', async () => {
  await loadLocaleMessages('ja')
  const { message, setError } = useApiErrorState()
  // The empty fallback makes sure that the text compared below comes from the catalog.
  setError({ status: 403 }, () => '')
  const inEnglish = message.value
  i18n.global.locale.value = 'ja'
  localStorage.setItem('language', 'ja')
  expect([inEnglish, message.value]).toEqual([
    expect.stringMatching(/[a-z]/),
    expect.stringMatching(/[ぁ-ん]/),
  ])
  // The fallback is a getter that returns the locale itself, so the message must turn from "ja" to
  // "en" without another call of setError.
  setError({}, () => i18n.global.locale.value)
  expect(message.value).toBe('ja')
  i18n.global.locale.value = 'en'
  localStorage.removeItem('language')
  expect(message.value).toBe('en')
})

it('tells of a failure in the form that sent it, and in a toast once that is closed', () => {
  const scope = effectScope()
  let isOpen = true
  const { message, reportError } = scope.run(() => useFormError(() => isOpen))!
  reportError({ status: 403 }, () => fallbackMessage)
  expect([message.value, shown]).toEqual([expect.stringMatching(/permission/), []])
  isOpen = false
  reportError({ status: 403 }, () => fallbackMessage)
  // The form counts as open again, so the second toast can only come from the stopped scope.
  isOpen = true
  scope.stop()
  reportError({ status: 403 }, () => fallbackMessage)
  expect(shown).toEqual([forbidden, forbidden])
})

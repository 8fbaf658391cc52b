/** The failure texts of the chat store, in the stored language at the moment of the call. */
import { renderI18nMessage } from '@/i18n/catalogs'

export const userInputConnectionLostMessage = () => renderI18nMessage('chat.tools.userInputConnectionLost')
export const sendFailedMessage = () => renderI18nMessage('chat.sendFailed')
export const sendOutcomeUnknownMessage = () => renderI18nMessage('chat.sendOutcomeUnknown')
export const workdirMismatchMessage = () => renderI18nMessage('chat.sendWorkdirUnsupported')
export const forkFailedMessage = () => renderI18nMessage('chat.forkFailed')

type ChatFailure =
  | 'approvalNotSent'
  | 'answerNotSent'
  | 'notApplied'
  | 'botNotReady'
  | 'botNotSelected'
  | 'sessionNotSelected'
  | 'sessionBeingCreated'
export const failureMessage = (failure: ChatFailure) => renderI18nMessage(`chat.failures.${failure}`)

type CatalogLookup = (key: string) => string

/** The text of a command error's code; codes without one share a general text. */
export function resolveCommandErrorMessage(error: { code?: string }, lookup: CatalogLookup): string {
  const code = error.code?.trim()
  return (code && lookup(`errors.${code}`)) || lookup('chat.slash.errorMessages.generic')
}

export const commandActionErrorMessage = (error: { code?: string }) =>
  resolveCommandErrorMessage(error, renderI18nMessage)

export const commandErrorMessage = (code: string) => commandActionErrorMessage({ code })

/*
 * Words the title and the detail of a bot check for display.
 */
import type { BotCheck } from '@tavro/sdk'
import { recordedErrorText } from './recorded-error'
import { trimmedText } from './records'
import type { Translate } from './translate'

export function checkTitleLabel(check: BotCheck, t: Translate): string {
  const key = trimmedText(check.title_key)
  const title = key && t(key)
  // A translation equal to its key counts as missing, so the type, then the id, then a dash stands
  // in.
  return (title !== key && title) || trimmedText(check.type) || trimmedText(check.id) || '-'
}

export function botCheckDetail({ metadata, detail }: BotCheck, t: Translate): string {
  // A setup error code wins over a delete error code.
  const code = trimmedText(metadata?.setup_error_code) || trimmedText(metadata?.delete_error_code)
  return recordedErrorText(code, detail, t)
}

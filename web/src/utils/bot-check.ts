import type { BotCheck } from '@tavro/sdk'
import { trimmedText } from './records'

type Translate = (key: string) => string

export function checkTitleLabel(check: BotCheck, t: Translate): string {
  const key = trimmedText(check.title_key)
  const title = key && t(key)
  return (title !== key && title) || trimmedText(check.type) || trimmedText(check.id) || '-'
}

/** An error code has a translated text, which the server's own detail has not. */
export function botCheckDetail({ metadata, detail }: BotCheck, t: Translate): string {
  const code = trimmedText(metadata?.setup_error_code) || trimmedText(metadata?.delete_error_code)
  return code ? t(`errors.${code}`) : trimmedText(detail)
}

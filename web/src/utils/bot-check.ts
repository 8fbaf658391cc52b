import type { BotCheck } from '@tavro/sdk'
import { firstText, trimmedText } from './records'

/** Why a check failed: the catalog's words for its code, or the text that an older server sends instead. */
export function botCheckDetail(
  { detail, metadata }: Pick<BotCheck, 'detail' | 'metadata'>,
  translate: (key: string) => string,
): string {
  const code = firstText(metadata?.setup_error_code, metadata?.delete_error_code)
  return code ? translate(`errors.${code}`) : trimmedText(detail)
}

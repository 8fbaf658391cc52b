/*
 * Copies text to the clipboard and reports success or failure in a toast, translated from message
 * keys.
 */
import { toast, useClipboard } from '@tavro/ui'
import { renderI18nMessage } from '@/i18n/catalogs'

export async function copyWithToast(
  text: string,
  copiedKey = 'common.copied',
  failedKey = 'common.copyFailed',
) {
  if (await useClipboard().copyText(text)) toast.success(renderI18nMessage(copiedKey))
  else toast.error(renderI18nMessage(failedKey))
}

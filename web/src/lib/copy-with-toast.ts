import { toast, useClipboard } from '@tavro/ui'
import { renderI18nMessage } from '@/i18n/catalogs'

export async function copyWithToast(text: string) {
  if (await useClipboard().copyText(text)) toast.success(renderI18nMessage('common.copied'))
  else toast.error(renderI18nMessage('common.copyFailed'))
}

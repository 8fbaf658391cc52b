import type { Model } from '@tavro/sdk'
import { modelAccepts } from '@/utils/models'

const nativePdfMaxBytes = 12 * 1024 * 1024

/** The catalog key that says why the model will get only the path of one of these files. */
export function pdfWarningFor(files: readonly Pick<File, 'name' | 'type' | 'size'>[], model: Model) {
  const pdfs = files.filter(({ name, type }) => type === 'application/pdf' || /\.pdf$/i.test(name))
  if (pdfs.length === 0) return undefined
  if (!modelAccepts(model.config, 'pdf')) return 'chat.pdfUnsupportedByModel'
  return pdfs.some(({ size }) => size > nativePdfMaxBytes) ? 'chat.pdfTooLargeForNative' : undefined
}

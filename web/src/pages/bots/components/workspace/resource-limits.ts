/** Converts a workspace's size between the server's units and the texts of the resource dialog. */
import type { ComputerClassCatalog, ComputerUsage } from '@tavro/sdk'
import { readFigure } from '@tavro/ui'
import { bytesPerGiB } from '@/utils/computer-capacity'

export const DEFAULT_DISK_GIB = 20

/** Writes figures in the form of the system's language, as the whole page does. */
const limitFormat = (maximumFractionDigits: number) =>
  new Intl.NumberFormat(undefined, { useGrouping: false, maximumFractionDigits })

export const limitInputFromMillicores = (millicores = 0) =>
  millicores > 0 ? limitFormat(3).format(millicores / 1000) : ''

export const limitInputFromBytes = (bytes = 0) =>
  bytes > 0 ? limitFormat(2).format(bytes / bytesPerGiB) : ''

/** Reads a limit: zero, which means unlimited, for an empty field; undefined if the text is no amount. */
export function parseLimitInput(text: string): number | undefined {
  const amount = text.trim() ? Number(readFigure(text.trim(), limitFormat(3)) ?? NaN) : 0
  return Number.isFinite(amount) && amount >= 0 ? amount : undefined
}

export const wholeGiB = (bytes = 0) => Math.ceil(bytes / bytesPerGiB)

/** The possible sizes of a disk in GiB. It only grows, and at most by what the plan has left, if that is known. */
export function diskBounds(storageBytes = 0, catalog?: ComputerClassCatalog, usage?: ComputerUsage) {
  const own = wholeGiB(storageBytes)
  const min = Math.max(1, own)
  const limit = catalog ? Math.floor((catalog.max_storage_bytes ?? 0) / bytesPerGiB) : DEFAULT_DISK_GIB
  if (!catalog || !usage || usage.storage_complete === false || own <= 0) {
    return { min, max: Math.max(min, limit) }
  }
  const used = wholeGiB(usage.storage_bytes)
  return {
    min,
    max: Math.max(min, Math.min(limit, limit - (used - own))),
    team: { used, limit, remaining: Math.max(0, limit - used) },
  }
}

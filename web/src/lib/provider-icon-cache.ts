/** Remote logos as data addresses, loaded once for the whole page. */
import { type Ref, shallowRef } from 'vue'

type IconLoader = (address: string) => Promise<string>
/** Empty while it loads; null when there is nothing to draw. */
type IconCell = Ref<string | null>

const MAX_ENTRIES = 128
const MAX_BYTES = 512 * 1024
const RETRY_AFTER_MS = 30_000

/** The least recently used entry comes first. */
const entries = new Map<string, { cell: IconCell; retryAt?: number }>()
let loader: IconLoader | undefined

export const isRemoteIcon = (icon: unknown): icon is string =>
  typeof icon === 'string' && /^https?:\/\//.test(icon)

export function configureProviderIconLoader(next: IconLoader | undefined) {
  loader = next
}

export function providerIconSource(address: string): Readonly<IconCell> {
  const known = entries.get(address)
  if (known && (known.retryAt === undefined || known.retryAt > Date.now())) {
    entries.delete(address)
    entries.set(address, known)
    return known.cell
  }
  const cell = shallowRef<string | null>('')
  entries.set(address, { cell })
  const [oldest] = entries.keys()
  if (oldest && entries.size > MAX_ENTRIES) entries.delete(oldest)
  void load(address, cell)
  return cell
}

export function preloadProviderIcons(icons: readonly unknown[]) {
  if (typeof Image === 'undefined') return
  for (const address of icons.filter(isRemoteIcon)) providerIconSource(address)
}

async function load(address: string, cell: IconCell) {
  try {
    const data = await (loader ?? download)(address)
    const image = new Image()
    image.src = data
    await image.decode()
    cell.value = data
  } catch {
    // Without a loader, use the address itself: a browser may draw an image that it may not read.
    cell.value = loader ? null : address
    const entry = entries.get(address)
    if (entry?.cell === cell) entry.retryAt = Date.now() + RETRY_AFTER_MS
  }
}

async function download(address: string): Promise<string> {
  const response = await fetch(address)
  if (!response.ok) throw new Error('Icon request failed')
  const body = await response.blob()
  if (!body.type.startsWith('image/') || body.size > MAX_BYTES) throw new Error('Icon cannot be cached')
  const bytes = Array.from(new Uint8Array(await body.arrayBuffer()), (byte) => String.fromCharCode(byte))
  return `data:${body.type};base64,${btoa(bytes.join(''))}`
}

/** Something unsaved of which each window has its own. What a closed window left goes to the first one that asks. */
import { keepValue, keptValues, readKeptValue } from './kept-values'
import { openWindowIds, windowId } from './window-identity'

interface OfWindow<Value> {
  windowId: string
  value: Value
}

/** The wanted values below the prefix, without those of other open windows. */
export async function keptForThisWindow<Value extends { windowId: string }>(
  prefix: string,
  isWanted: (value: Value) => boolean = () => true,
): Promise<Value[]> {
  const wanted = () => (keptValues(prefix) as Value[]).filter(isWanted)
  if (wanted().length === 0) return []
  const open = await openWindowIds()
  // Read again, since another window may just have taken one.
  return wanted().filter((value) => value.windowId === windowId() || !open.has(value.windowId))
}

export function keptByWindow<Value>(name: string) {
  const keyOf = (window: string) => `${name}:${window}`

  function keep(value: Value | undefined) {
    const own = value === undefined ? undefined : { windowId: windowId(), value }
    keepValue(keyOf(windowId()), own)
  }

  async function read(): Promise<Value | undefined> {
    const own = readKeptValue(keyOf(windowId())) as OfWindow<Value> | undefined
    if (own) return own.value
    const [left] = await keptForThisWindow<OfWindow<Value>>(keyOf(''))
    if (!left) return undefined
    keepValue(keyOf(left.windowId), undefined)
    keep(left.value)
    return left.value
  }

  return { keep, read }
}

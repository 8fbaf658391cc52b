/** Something unsaved of which each window has its own. What a closed window left goes to the first one that asks. */
import { keepValue, keptValues, readKeptValue } from './kept-values'
import { openWindowIds, windowId } from './window-identity'

interface OfWindow<Value> {
  windowId: string
  value: Value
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
    const all = keptValues(keyOf('')) as OfWindow<Value>[]
    if (all.length === 0) return undefined
    const open = await openWindowIds()
    const left = all.find((each) => !open.has(each.windowId))
    if (!left) return undefined
    keepValue(keyOf(left.windowId), undefined)
    keep(left.value)
    return left.value
  }

  return { keep, read }
}

/**
 * Changes single parameters of the page's address. Each change of an address is a navigation, and a later one cancels
 * what is still on its way: so the changes of one moment leave together, and none of them stops a navigation that the
 * person began.
 */
import { shallowReactive } from 'vue'
import {
  isNavigationFailure,
  type LocationQuery,
  type LocationQueryRaw,
  NavigationFailureType,
  type RouteLocationNormalized,
  type Router,
} from 'vue-router'
import { queryText } from '@/utils/query-values'

type Change = { value: string | undefined; path: string }
type QueryWriter = {
  /** Without a value, the parameter goes. */
  write: (key: string, value: string | undefined) => void
  isWriting: (key: string) => boolean
  /** The query as it will be once every change has arrived. */
  comingQuery: () => LocationQueryRaw
  /** A navigation is on its way: another one would cancel it. */
  isNavigating: () => boolean
}

const writers = new WeakMap<Router, QueryWriter>()

/** Call once before the router's guards are set, so that it knows of every navigation from the start. */
export function installQueryWriter(router: Router): QueryWriter {
  const known = writers.get(router)
  if (known) return known
  const writer = createQueryWriter(router)
  writers.set(router, writer)
  return writer
}

/** The parameter's text; the first one where an address has several. */
export const readQueryValue = (query: LocationQuery, key: string) => queryText(query[key])

function createQueryWriter(router: Router): QueryWriter {
  const changes = shallowReactive(new Map<string, Change>())
  let isSending = false
  let navigation: RouteLocationNormalized | undefined
  let onNavigationEnd: (() => void) | undefined

  const noteEnd = (to: RouteLocationNormalized) => {
    if (to !== navigation) return
    navigation = undefined
    onNavigationEnd?.()
  }
  router.beforeEach((to) => {
    navigation = to
  })
  router.afterEach(noteEnd)
  router.onError((_error, to) => noteEnd(to))

  async function send() {
    await Promise.resolve()
    while (changes.size > 0) {
      if (navigation) {
        await new Promise<void>((resolve) => (onNavigationEnd = resolve))
        continue
      }
      const sent = [...changes]
      const failure = await sendNow(sent)
      if (isNavigationFailure(failure, NavigationFailureType.cancelled)) continue
      for (const [key, change] of sent) if (changes.get(key) === change) changes.delete(key)
    }
  }

  async function sendNow(sent: [string, Change][]) {
    const { path, query, hash } = router.currentRoute.value
    const next = changedQuery(sent)
    if (sent.every(([key]) => next[key] === query[key])) return undefined
    return router.replace({ path, query: next, hash }).catch(() => undefined)
  }

  function changedQuery(given: Iterable<[string, Change]>): LocationQueryRaw {
    const { path, query } = router.currentRoute.value
    // The others were meant for a page that is gone.
    const own = [...given].filter(([, change]) => change.path === path)
    return { ...query, ...Object.fromEntries(own.map(([key, { value }]) => [key, value])) }
  }

  return {
    write(key, value) {
      changes.set(key, { value, path: router.currentRoute.value.path })
      if (isSending) return
      isSending = true
      void send().finally(() => (isSending = false))
    },
    isWriting: (key) => changes.has(key),
    comingQuery: () => changedQuery(changes),
    isNavigating: () => navigation !== undefined,
  }
}

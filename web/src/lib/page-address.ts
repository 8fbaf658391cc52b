/**
 * The only writer of the page's address. Users and links navigate; whatever only corrects the address, its bot or
 * single parameters, goes through here. A correction is a navigation too, and each navigation cancels the one before:
 * so the corrections of one moment leave together, and wait until no other navigation is under way.
 */
import { shallowReactive } from 'vue'
import {
  isNavigationFailure,
  type LocationQuery,
  type LocationQueryRaw,
  NavigationFailureType,
  type RouteParamsRaw,
  type Router,
} from 'vue-router'
import { queryText } from '@/utils/query-values'

/** `path` is the page for which the change was written. On another page the change is dropped. */
type Change = { value: string | undefined; path: string; replaces?: string }
type PageName = { name: string; params?: RouteParamsRaw }
type Move = { page: PageName; path: string; dropsQuery: boolean }

export interface PageAddress {
  /** Sets a parameter; without a value, removes it. */
  write: (key: string, value: string | undefined) => void
  isWriting: (key: string) => boolean
  /** The query as it will be once every correction has arrived. */
  comingQuery: () => LocationQueryRaw
  /** Reads parameters that ask for something once, and removes them. Empty for those that aren't there. */
  take: <Key extends string>(...keys: Key[]) => Record<Key, string>
  /** Puts another name of the shown page into the address, as after a bot's rename. Resolves once it stands there. */
  rename: (page: PageName, options?: { dropsQuery?: boolean }) => Promise<void>
  /** Whether a navigation between these paths was such a rename, and led to no other page. */
  isRename: (to: string, from: string) => boolean
  /** Resolves once no navigation is under way. */
  whenIdle: () => Promise<void>
}

const addresses = new WeakMap<Router, PageAddress>()

/** The first call has to come before the first navigation. */
export function pageAddressOf(router: Router): PageAddress {
  const known = addresses.get(router)
  if (known) return known
  const address = createPageAddress(router)
  addresses.set(router, address)
  return address
}

/** The parameter's text; the first one where an address has several. */
export const readQueryValue = (query: LocationQuery, key: string) => queryText(query[key])

function createPageAddress(router: Router): PageAddress {
  const changes = shallowReactive(new Map<string, Change>())
  let move: Move | undefined
  let latestRename: { to: string; from: string } | undefined
  let sending: Promise<void> | undefined
  const { replace, whenIdle } = followNavigations(router)

  function send(): Promise<void> {
    sending ??= sendAll().finally(() => (sending = undefined))
    return sending
  }

  async function sendAll() {
    await Promise.resolve()
    while (changes.size > 0 || move) {
      await whenIdle()
      const { path, query, hash } = router.currentRoute.value
      const [sentChanges, sentMove] = [new Map(changes), move]
      const renaming = move?.path === path ? move : undefined
      if (renaming) latestRename = { to: router.resolve(renaming.page).path, from: path }
      const coming = renaming?.dropsQuery ? {} : comingQuery()
      const isChanged = Object.keys({ ...query, ...coming }).some((key) => coming[key] !== query[key])
      const failure =
        renaming || isChanged
          ? await replace({ ...(renaming?.page ?? { path }), query: coming, hash }).catch(() => undefined)
          : undefined
      if (isNavigationFailure(failure, NavigationFailureType.cancelled)) continue

      for (const [key, change] of sentChanges) if (changes.get(key) === change) changes.delete(key)
      if (move === sentMove) move = undefined
      // Changes that were written meanwhile are for the same page, under its former name.
      const renamed = router.currentRoute.value.path
      for (const [key, change] of changes) {
        if (change.path === path) changes.set(key, { ...change, path: renamed })
      }
    }
  }

  function comingQuery(): LocationQueryRaw {
    const { path, query } = router.currentRoute.value
    const isMeant = ([key, change]: [string, Change]) =>
      change.path === path &&
      (change.replaces === undefined || change.replaces === readQueryValue(query, key))
    const own = [...changes].filter(isMeant).map(([key, { value }]) => [key, value])
    return { ...query, ...Object.fromEntries(own) }
  }

  function write(key: string, value: string | undefined, replaces?: string) {
    changes.set(key, { value, path: router.currentRoute.value.path, replaces })
    void send()
  }

  return {
    write: (key, value) => write(key, value),
    isWriting: (key) => changes.has(key),
    comingQuery,
    take<Key extends string>(...keys: Key[]) {
      const coming = comingQuery()
      const taken = keys.map((key) => [key, queryText(coming[key])] as const)
      // Remove only the value that was read: a link that is followed meanwhile brings its own.
      for (const [key, value] of taken) if (coming[key] !== undefined) write(key, undefined, value)
      return Object.fromEntries(taken) as Record<Key, string>
    },
    rename(page, { dropsQuery = false } = {}) {
      move = { page, path: router.currentRoute.value.path, dropsQuery }
      return send()
    },
    isRename: (to, from) => latestRename?.to === to && latestRename.from === from,
    whenIdle,
  }
}

/**
 * Tells when no navigation is under way. The router's own hooks hear of one late: a guard of the screen that is left
 * may hold it before.
 */
function followNavigations(router: Router) {
  const { push, replace } = router
  let latest: object | undefined
  const waiting: (() => void)[] = []
  const begin = () => (latest = {})
  function end(navigation: object | undefined) {
    if (navigation !== latest) return
    latest = undefined
    for (const resume of waiting.splice(0)) resume()
  }
  function follow<Outcome>(outcome: Promise<Outcome>) {
    const navigation = begin()
    const ended = () => end(navigation)
    outcome.then(ended, ended)
    return outcome
  }
  router.push = (to) => follow(push(to))
  router.replace = (to) => follow(replace(to))

  // The page's first navigation, and those of the history's buttons, have no promise.
  let unpromised: object | undefined
  const beginUnpromised = () => (unpromised = begin())
  router.options.history.listen(beginUnpromised)
  router.beforeEach(() => void (latest ?? beginUnpromised()))
  router.afterEach((_to, _from, failure) => {
    if (!isNavigationFailure(failure, NavigationFailureType.cancelled)) end(unpromised)
  })
  router.onError(() => end(unpromised))

  return {
    replace,
    async whenIdle() {
      while (latest) await new Promise<void>((resolve) => waiting.push(resolve))
    },
  }
}

/*
 * Finds the route for a method, path and host. `loadFamilies` imports the route modules and hands
 * their families to `Router.add`, which compiles each path template to a regular expression and
 * throws when two routes claim one address. `match` tries the entries in an order that it sorts on
 * first use and keeps until the next `add`.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Command } from './control'
import type { Family, Plane, Route } from './route'

export interface Match {
  route: Route
  plane: Plane
  params: Record<string, string>
}

interface Entry {
  route: Route
  plane: Plane
  pattern: RegExp
  /**
   * In the order of the pattern's groups; `match` pairs the two by position.
   */
  names: string[]
  file: string
}

const BASE: Record<Plane, string> = { data: '/api/tavro', control: '/api/v1', site: '' }

/**
 * The slash at the end counts: `/api/v1` alone is `site`.
 */
export const planeOf = (path: string): Plane =>
  path.startsWith('/api/tavro/') ? 'data' : path.startsWith('/api/v1/') ? 'control' : 'site'

export class Router {
  readonly #entries = new Map<string, Entry>()
  #sorted: Entry[] | undefined

  add(file: string, { plane, routes }: Family) {
    for (const route of routes) {
      const path = BASE[plane] + route.path
      const names: string[] = []
      // The group in `split` keeps the braced pieces in the list. On the data plane
      // `/bots/{id}/files/{path...}` becomes `^/api/tavro/bots/([^/]+?)/files/(.*)$` with the
      // names `id` and `path`.
      const pattern = path
        .split(/(\{\w+(?:\.{3})?\})/)
        .map((piece) => {
          if (!piece.startsWith('{')) return piece.replace(/[.*+?^$()|[\]\\]/g, '\\$&')
          names.push(piece.replace(/\W/g, ''))
          return piece.endsWith('...}') ? '(.*)' : '([^/]+?)'
        })
        .join('')
      // Two families with one address would hide each other, depending on their file names.
      const key = `${route.options.host ?? ''}${route.method} ${path.replace(/\{\w+\}/g, '{}')}`
      const known = this.#entries.get(key)
      if (known) throw new Error(`${file} and ${known.file} both answer ${route.method} ${path}`)
      this.#entries.set(key, { route, plane, names, file, pattern: new RegExp(`^${pattern}$`) })
    }
    // Makes the next `match` sort again, or it would miss the new routes.
    this.#sorted = undefined
  }

  has(plane: Plane, method: string, path: string) {
    // Names don't count: `/bots/{id}` also finds `/bots/{bot_id}`. A route with a `host` isn't
    // found, since its key starts with that pattern.
    return this.#entries.has(`${method} ${(BASE[plane] + path).replace(/\{\w+\}/g, '{}')}`)
  }

  /** The path templates of one plane, as its families declare them. */
  paths(plane: Plane): string[] {
    return [...this.#entries.values()].flatMap((entry) => (entry.plane === plane ? [entry.route.path] : []))
  }

  match(method: string, pathname: string, host = 'localhost'): Match | undefined {
    // `/bots/name-availability` comes before `/bots/{id}`, and `/tickets/{id}:resolve` before `/tickets/{id}`.
    this.#sorted ??= [...this.#entries.values()].sort(
      (a, b) => a.names.length - b.names.length || b.pattern.source.length - a.pattern.source.length,
    )
    for (const { route, plane, names, pattern } of this.#sorted) {
      if (route.method !== method || !answersAt(host, route)) continue
      const found = pattern.exec(pathname)
      if (!found) continue
      // Group 0 is the whole path, hence the `+ 1`. Decoding after the match lets `a%2Fb` fill one
      // segment and arrive as `a/b`.
      const params = Object.fromEntries(names.map((name, index) => [name, decode(found[index + 1] ?? '')]))
      return { route, plane, params }
    }
    return undefined
  }

  /** The methods that do answer at an address, for a refusal with 405. */
  methodsAt(pathname: string, host = 'localhost'): string[] {
    // May hold `SOCKET`, so a plain GET at a WebSocket address gets 405, not 404.
    return [...this.#entries.values()].flatMap(({ route, pattern }) =>
      answersAt(host, route) && pattern.test(pathname) ? [route.method] : [],
    )
  }
}

const hostName = (host: string) => host.replace(/:\d+$/, '')

/** Guests below `localhost`, such as browser sessions, see none of this server's own addresses. */
export const isGuestHost = (host = '') => hostName(host).endsWith('.localhost')

/**
 * A route with a `host` answers only where that pattern fits; the others answer everywhere but at
 * guest hosts.
 */
const answersAt = (host: string, { options }: Route) =>
  options.host ? options.host.test(hostName(host)) : !isGuestHost(host)

function decode(value: string) {
  try {
    return decodeURIComponent(value)
  } catch {
    // A malformed escape such as `%zz` stays as written instead of failing the request.
    return value
  }
}

/** Reads every family in `routes/`; a new file needs no entry anywhere. */
export async function loadFamilies(router: Router, commands: Map<string, Command>, folder: string) {
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter(
    (name) => name.endsWith('.ts') && !name.endsWith('.test.ts'),
  )
  // Sorting fixes which file wins when two export a command of the same name: the later one
  // replaces the earlier without an error, unlike routes.
  for (const file of files.sort()) {
    const module = (await import(pathToFileURL(join(folder, file)).href)) as {
      default?: Family | Family[]
      commands?: Record<string, Command>
    }
    for (const [name, command] of Object.entries(module.commands ?? {})) commands.set(name, command)
    // Accepts one family, a list or no default export at all.
    for (const family of [module.default ?? []].flat()) router.add(file, family)
  }
}

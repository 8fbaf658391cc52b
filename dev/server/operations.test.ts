/** Checks that every operation that the page calls is described in the documents, and answered by the stand-in. */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { loadFamilies, Router } from './core/router'

type Message = { content?: Record<string, { schema?: object }> }
type Operation = { requestBody?: Message; responses: Record<string, Message> }

const root = join(import.meta.dirname, '../..')
/**
 * Reads the files below a folder at any depth whose relative name fits the pattern.
 */
const readAll = (folder: string, wanted: RegExp) =>
  readdirSync(join(root, folder), { recursive: true, encoding: 'utf8' })
    .filter((name) => wanted.test(name))
    .map((name) => readFileSync(join(root, folder, name), 'utf8'))

/**
 * Flattens the documents into one list: the entry `get` below `/bots` becomes an operation with
 * the method `GET` and the path `/bots`.
 */
const operations = readAll('packages/sdk/openapi', /\.json$/).flatMap((text) => {
  const { paths } = JSON.parse(text) as { paths: Record<string, Record<string, Operation>> }
  return Object.entries(paths).flatMap(([path, item]) =>
    Object.entries(item).map(([method, operation]) => ({ method: method.toUpperCase(), path, ...operation })),
  )
})
const nameOf = ({ method, path }: { method: string; path: string }) => `${method} ${path}`

/**
 * The lookbehind leaves out names such as `files.test.ts`, since a call made only by a test is no
 * call of the page.
 */
const SOURCE = /(?<!\.test|\.fixtures)\.(ts|vue)$/
const files = [...readAll('web/src', SOURCE), ...readAll('src', SOURCE)]
const source = files.join('\n')
/**
 * Holds each whole word of the source once. A function counts as called when its name occurs
 * anywhere, even in a comment, so the check may ask for too much.
 */
const words = new Set(source.match(/\w+/g))
/** Downloads, sockets and uploads with progress name their address instead of calling the generated function. */
const addresses = new Set([...source.matchAll(/\burl: '(\/[^']+)'/g)].map(([, path]) => path))

const generated = readFileSync(join(root, 'packages/sdk/src/generated/sdk.gen.ts'), 'utf8')
/**
 * Maps `GET /bots` to the name of the generated function that calls it. The flag `s` lets a match
 * run over several lines, and the lazy `.*?` stops it at the nearest method and address.
 */
const functions = new Map(
  [...generated.matchAll(/export const (\w+) = .*?\.(get|post|put|patch|delete)<.*?url: '([^']+)'/gs)].map(
    ([, name = '', method = '', path]) => [`${method.toUpperCase()} ${path}`, name],
  ),
)
const called = operations.filter((operation) => {
  const name = functions.get(nameOf(operation)) ?? ''
  // The page may use an operation through its function or through the same name with `Query` at
  // the end.
  return words.has(name) || words.has(`${name}Query`)
})

const router = new Router()
// Loads the routes without starting a server; the commands that come with them go into a map that
// nobody reads.
await loadFamilies(router, new Map(), join(import.meta.dirname, 'routes'))

test('the stand-in answers every operation that the page calls', () => {
  // An operation without a known function would silently count as not called, so this must hold
  // before the rest means anything.
  expect(operations.map(nameOf).filter((name) => !functions.has(name))).toEqual([])
  // Guards against a search that finds nothing: an empty list would pass the check below.
  expect(called.map(nameOf)).toContain('GET /bots')

  // Operations reached by their address are added, as their function name needn't occur in the
  // source. For a socket the route has the method `SOCKET`, whatever method the document gives.
  const unanswered = [...called, ...operations.filter(({ path }) => addresses.has(path))].filter(
    ({ method, path }) => !router.has('data', method, path) && !router.has('data', 'SOCKET', path),
  )
  expect(unanswered.map(nameOf)).toEqual([])
})

test('every operation that the page calls has schemas, unless its JSON is passed on as it is', () => {
  // A message without content, such as an empty answer, counts as described. One with content
  // fails as soon as one of its types has no schema or an empty one.
  const isUndescribed = ({ content = {} }: Message = {}) =>
    Object.values(content).some(({ schema = {} }) => Object.keys(schema).length === 0)
  const undescribed = called.filter(({ requestBody, responses }) =>
    [requestBody, ...Object.values(responses)].some(isUndescribed),
  )
  // The list is exact: an operation that gains its schemas must also be taken off it.
  expect(undescribed.map(nameOf).sort()).toEqual([
    'POST /bots/{bot_id}/hooks/test',
    'PUT /bots/{bot_id}/mcp-ops/import',
  ])
})

/** The control plane has no documents, and its callers join paths from pieces: `${PATH}/setup-sessions`, ':change-plan'. */
test('every piece of a path in the files that call the control plane belongs to a route of the stand-in', () => {
  const withBlanks = (text: string) => text.replace(/\$\{[^{}\n]*\}/g, '{}')
  // Takes the text after an opening quote, without a leading blank: `${PATH}/setup-sessions`
  // becomes `{}/setup-sessions` and then `/setup-sessions`. Last, a slash at the end goes, and so
  // does a blank that directly follows another, so `/a/{}{}` becomes `/a/{}`.
  const pieces = files
    .filter((text) => /\b(platformFetch|platformJson|scopedBillingPost)/.test(text))
    .flatMap((text) => [...withBlanks(text).matchAll(/['`](?:\{\})?([/:][a-z{][^'`?\n]*)/g)])
    .map(([, piece = '']) => piece.replace(/(\/|(?<=\{\})\{\})$/, ''))
  expect(pieces).toEqual(expect.arrayContaining(['/finance/wallet', '/setup-sessions/{}:confirm', '/owner']))

  const routes = router.paths('control').map((path) => path.replace(/\{\w+\}/g, '{}'))
  function isAnswered(piece: string) {
    // A piece may begin anywhere in a route but must stop at a boundary, so `/owner` doesn't fit
    // `/owners`. A blank stands for one segment and fits both a fixed word and the `{}` of a route
    // parameter.
    const pattern = new RegExp(`${piece.replaceAll('{}', '[^/:]+')}($|[/:])`)
    return routes.some((path) => pattern.test(path))
  }
  // No route has the pieces that are only the prefix of a plane.
  expect([...new Set(pieces)].filter((piece) => !isAnswered(piece)).sort()).toEqual(['/api/tavro', '/api/v1'])
})

/*
 * Reads the SDK's OpenAPI documents and gives each operation that the router doesn't know a
 * handler that throws 501. It has to run after the real families are added, because the router
 * refuses a second route for the same address.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { Failure } from './failure'
import { dataPlane, type Method } from './route'
import type { Router } from './router'

const openapi = join(import.meta.dirname, '../../../packages/sdk/openapi')

/** Adds routes for the data plane's operations that no family answers yet: they fail with 501 instead of 404. */
export function answerUnbuiltOperations(router: Router) {
  for (const file of readdirSync(openapi)) {
    const { paths } = JSON.parse(readFileSync(join(openapi, file), 'utf8')) as {
      paths: Record<string, Record<string, unknown>>
    }
    for (const [path, item] of Object.entries(paths)) {
      for (const method of Object.keys(item).map((name) => name.toUpperCase() as Method)) {
        // A socket route covers its path whatever method the document lists.
        if (router.has('data', method, path) || router.has('data', 'SOCKET', path)) continue
        const handler = () => {
          throw new Failure(501, 'http.not_implemented')
        }
        router.add(file, dataPlane({ method, path, options: {}, handler }))
      }
    }
  }
}

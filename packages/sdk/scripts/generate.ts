// Joins the OpenAPI documents of every route family and generates the data-plane client from them.
// Runs at install and whenever a document changed; the old client stays in place until the new one is complete.
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { createClient } from '@hey-api/openapi-ts'

type Json = Record<string, unknown>

const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const documentsFolder = join(root, 'openapi')
const output = join(root, 'src', 'generated')

const files = readdirSync(documentsFolder)
  .filter((name) => name.endsWith('.json'))
  .sort()
const texts = files.map((name) => readFileSync(join(documentsFolder, name), 'utf8'))
const stamp = createHash('sha256')
  .update(readFileSync(fileURLToPath(import.meta.url)))
  .update(texts.join('\0'))
  .digest('hex')
const stampFile = join(output, '.stamp')

if (existsSync(stampFile) && readFileSync(stampFile, 'utf8') === stamp) process.exit(0)

const paths: Json = {}
const schemas: Json = {}
for (const [index, text] of texts.entries()) {
  const document = JSON.parse(text) as { paths: Json; components?: { schemas?: Json } }
  for (const [path, item] of Object.entries(document.paths)) {
    paths[path] = { ...(paths[path] as Json | undefined), ...(item as Json) }
  }
  for (const [name, schema] of Object.entries(document.components?.schemas ?? {})) {
    if (name in schemas && JSON.stringify(schemas[name]) !== JSON.stringify(schema)) {
      throw new Error(`${files[index]}: another document already describes "${name}" differently`)
    }
    schemas[name] = schema
  }
}

const fresh = `${output}-new-${process.pid}`
await createClient({
  input: {
    openapi: '3.1.0',
    info: { title: 'Tavro data plane', version: '1' },
    paths,
    components: { schemas },
  } as never,
  output: { path: fresh, clean: true },
  logs: { level: 'warn', file: false },
  parser: {
    hooks: {
      operations: {
        // The query cache holds plain reads only: no writes, no event streams.
        getKind: (operation) =>
          operation.method === 'get' && !isEventStream(operation.responses) ? ['query'] : [],
      },
    },
  },
  plugins: ['@hey-api/typescript', '@hey-api/client-fetch', '@hey-api/sdk', '@pinia/colada'],
})
writeFileSync(
  join(fresh, 'operations.gen.ts'),
  operationTable(readFileSync(join(fresh, 'sdk.gen.ts'), 'utf8')),
)
markQueriesPure(join(fresh, '@pinia', 'colada.gen.ts'))
writeFileSync(join(fresh, '.stamp'), stamp)
rmSync(output, { recursive: true, force: true })
renameSync(fresh, output)

function isEventStream(responses: unknown): boolean {
  return JSON.stringify(responses ?? {}).includes('text/event-stream')
}

/** Body and answer by "METHOD /path", so that the stand-in server's routes are held to the client's types. */
function operationTable(sdk: string): string {
  const calls = sdk.matchAll(/\.(get|post|put|patch|delete)<(\w+)Responses,[^(]*\(\{[^']*?url: '([^']+)'/g)
  const rows = [...calls].map(([, method = '', name, url]) => {
    const answers = `types.${name}Responses`
    return `  '${method.toUpperCase()} ${url}': { body: types.${name}Data['body']; answer: ${answers}[keyof ${answers}] }`
  })
  return `import type * as types from './types.gen'\n\nexport interface Operations {\n${rows.join('\n')}\n}\n`
}

/** Lets the bundler drop unused query options, which would else bring every operation into the first load. */
function markQueriesPure(file: string) {
  const source = readFileSync(file, 'utf8')
  writeFileSync(file, source.replaceAll('= defineQueryOptions<', '= /* @__PURE__ */ defineQueryOptions<'))
}

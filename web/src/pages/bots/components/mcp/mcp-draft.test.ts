import { expect, it } from 'vitest'
import {
  buildBody,
  captureDraft,
  cardSubtitle,
  draftEqual,
  formOf,
  importBody,
  type McpForm,
  newDraftHasContent,
  snapshotFromServer,
} from './mcp-draft'

const typed: McpForm = {
  ...formOf(),
  commandLine: `run 'a b' -v "c d"`,
  url: ' https://tools.test/mcp ',
  transport: 'sse',
  envRows: [
    { key: ' A ', value: '1' },
    { key: 'A', value: ' 2 ' },
    { key: ' ', value: 'no key' },
  ],
  headerRows: [{ key: 'Authorization', value: 'secret' }],
}

it.each([
  ['stdio', { command: 'run', args: ['a b', '-v', 'c d'], env: { A: ' 2 ' } }],
  ['remote', { url: 'https://tools.test/mcp', transport: 'sse', headers: { Authorization: 'secret' } }],
] as const)('sends only the members of a %s server', (connection, members) => {
  const body = buildBody(captureDraft({ ...typed, connection }), true, 'Unnamed')
  expect(body).toEqual({ name: 'Unnamed', is_active: true, ...members })
})

it.each([
  [{ command: 'run', args: ['a b', "it's", ''], env: { B: '2', A: '1' } }, true],
  [{ command: '/opt/my tools/run' }, true],
  [{ command: 'npx -y tool' }, false],
])('opens %j as unchanged: %s', (config, isUnchanged) => {
  const server = { name: 'x', type: 'stdio', config }
  const form = formOf(server)
  form.envRows.reverse()
  expect(draftEqual(captureDraft(form), snapshotFromServer(server))).toBe(isUnchanged)
})

it('counts rows of the other kind as content of a new form, but not the kind itself', () => {
  expect(newDraftHasContent({ ...formOf(), connection: 'remote', transport: 'sse' })).toBe(false)
  expect(newDraftHasContent({ ...formOf(), headerRows: [{ key: '', value: 'x' }] })).toBe(true)
})

it.each([
  ['https://tools.test:443/mcp?key=secret', 'tools.test'],
  ['http://tools.test:8080', 'tools.test:8080'],
  ['no address', 'no address'],
])('shows %s as %s', (url, subtitle) => {
  expect(cardSubtitle({ id: 's', type: 'http', config: { url } })).toBe(subtitle)
})

it.each([
  [{ a: {} }, { mcpServers: { a: {} } }],
  [{ mcpServers: {} }, { mcpServers: {} }],
  [[1], { mcpServers: [1] }],
  [5, 5],
])('imports %j as %j', (pasted, body) => {
  expect(importBody(pasted)).toEqual(body)
})

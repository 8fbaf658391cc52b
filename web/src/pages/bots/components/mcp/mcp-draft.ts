/** An MCP server as it is typed (the form), as it would be stored (the draft), and as it is sent. */
import type { McpServer, McpServerInput } from '@tavro/sdk'
import type { KeyValueRow } from '@/components/key-value-editor/record-rows'
import { asList, asRecord, asText, isRecord, trimmedText } from '@/utils/records'
import { joinShellWords, splitShellWords } from '@/utils/shell-words'

interface Common {
  connection: 'stdio' | 'remote'
  name: string
  url: string
  cwd: string
  transport: 'http' | 'sse'
}

/** Holds the fields of both kinds of connection, so that a switch and back loses nothing. */
export interface McpForm extends Common {
  commandLine: string
  envRows: KeyValueRow[]
  headerRows: KeyValueRow[]
}

export interface McpServerDraft extends Common {
  /** The command and its arguments, which change as one. */
  words: string[]
  env: Record<string, string>
  headers: Record<string, string>
}

const configMap = (value: unknown) =>
  Object.fromEntries(Object.entries(asRecord(value)).map(([key, each]) => [key, String(each)]))
const rowsOf = (record: Record<string, string>) =>
  Object.entries(record).map(([key, value]) => ({ key, value }))
const pairsToRecord = (rows: readonly KeyValueRow[]) =>
  Object.fromEntries(rows.filter(({ key }) => key.trim()).map(({ key, value }) => [key.trim(), value]))

/** An imported configuration is stored as it was pasted, so its members may be of any kind. */
export function snapshotFromServer({ name, type, config }: Omit<McpServer, 'id'>): McpServerDraft {
  const isLocal = type === 'stdio'
  const command = trimmedText(config?.command)
  const args = asList(config?.args).map(String)
  return {
    connection: isLocal ? 'stdio' : 'remote',
    name: name ?? '',
    words: command || args.length > 0 ? [command, ...args] : [],
    url: asText(config?.url),
    cwd: asText(config?.cwd),
    transport: type === 'sse' ? 'sse' : 'http',
    env: isLocal ? configMap(config?.env) : {},
    headers: isLocal ? {} : configMap(config?.headers),
  }
}

export function formOfDraft({ words, env, headers, ...common }: McpServerDraft): McpForm {
  const [command = '', ...args] = words
  return {
    ...common,
    commandLine: joinShellWords(command, args),
    envRows: rowsOf(env),
    headerRows: rowsOf(headers),
  }
}

export const formOf = (server: Omit<McpServer, 'id'> = { type: 'stdio' }) =>
  formOfDraft(snapshotFromServer(server))

export function captureDraft({ commandLine, envRows, headerRows, ...common }: McpForm): McpServerDraft {
  const isLocal = common.connection === 'stdio'
  return {
    ...common,
    words: splitShellWords(commandLine),
    env: pairsToRecord(isLocal ? envRows : []),
    headers: pairsToRecord(isLocal ? [] : headerRows),
  }
}

const sortedPairs = (record: Record<string, string>) =>
  Object.keys(record)
    .toSorted()
    .map((key) => [key, record[key]])
const connectionText = ({ connection, words, url, cwd, transport, env, headers }: McpServerDraft) =>
  JSON.stringify([connection, words, url, cwd, transport, sortedPairs(env), sortedPairs(headers)])

export const connectionFieldsChanged = (a: McpServerDraft, b: McpServerDraft) =>
  connectionText(a) !== connectionText(b)
export const draftEqual = (a: McpServerDraft, b: McpServerDraft) =>
  a.name === b.name && !connectionFieldsChanged(a, b)

export function newDraftHasContent({ name, commandLine, url, cwd, envRows, headerRows }: McpForm): boolean {
  const cells = [...envRows, ...headerRows].flatMap(({ key, value }) => [key, value])
  return [name, commandLine, url, cwd, ...cells].some((text) => text.trim())
}

/** The catalog key of what a draft lacks to be saved. */
export function draftProblem({ connection, words, url }: McpServerDraft): string | undefined {
  if (connection === 'stdio') return words[0]?.trim() ? undefined : 'mcp.commandRequired'
  return url.trim() ? undefined : 'mcp.urlRequired'
}

const unlessEmpty = <Value extends object>(value: Value) =>
  Object.keys(value).length > 0 ? value : undefined

export function buildBody(draft: McpServerDraft, isActive: boolean, unnamed: string): McpServerInput {
  const common = { name: draft.name.trim() || unnamed, is_active: isActive }
  if (draft.connection === 'remote') {
    const transport = draft.transport === 'sse' ? 'sse' : undefined
    return { ...common, url: draft.url.trim(), headers: unlessEmpty(draft.headers), transport }
  }
  const [command = '', ...args] = draft.words
  return {
    ...common,
    command: command.trim(),
    args: unlessEmpty(args),
    env: unlessEmpty(draft.env),
    cwd: draft.cwd.trim() || undefined,
  }
}

export function cardSubtitle(server: McpServer): string {
  const { connection, commandLine, url } = formOf(server)
  if (connection === 'stdio') return commandLine
  return URL.canParse(url) ? new URL(url).host : url
}

/** Users often paste only the map of servers, without the `mcpServers` around it. */
export function importBody(pasted: unknown): unknown {
  const isBareMap = Array.isArray(pasted) || (isRecord(pasted) && !pasted.mcpServers)
  return isBareMap ? { mcpServers: pasted } : pasted
}

/** The files of a bot's workspace. All paths are absolute. */
import {
  getBotsByBotIdContainerFs,
  getBotsByBotIdContainerFsList,
  getBotsByBotIdContainerFsRead,
  postBotsByBotIdContainerFsDelete,
  postBotsByBotIdContainerFsExtract,
  postBotsByBotIdContainerFsMkdir,
  postBotsByBotIdContainerFsRename,
  postBotsByBotIdContainerFsUpload,
  postBotsByBotIdContainerFsWrite,
} from '@tavro/sdk'
import { renderI18nMessage } from '@/i18n/catalogs'
import { reportingFetch, sdkApiUrl } from '@/lib/api-client'
import { apiErrorStatus, isApiErrorCode, parseTavroError } from '@/lib/api-error'
import { apiErrorFromResponse } from '@/lib/api-error-text'
import { downloadAddress } from '@/lib/download'

export const isContainerFileNotFound = (error: unknown) =>
  isApiErrorCode(error, 'workspace.file_not_found') || apiErrorStatus(error) === 404

/**
 * Whether the file has changed since it was read. A 409 with a code of its own, such as a busy workspace, is no
 * conflict.
 */
export function isRevisionConflict(error: unknown): boolean {
  const code = parseTavroError(error)?.code ?? 'http.conflict'
  return (
    code === 'workspace_file.revision_conflict' || (code === 'http.conflict' && apiErrorStatus(error) === 409)
  )
}

/** How many letters of a long text the page makes ready to be sent before it gets to what was typed meanwhile. */
const PIECE = 500_000
const nextTurn = () => new Promise((resolve) => setTimeout(resolve))

export type WorkspaceFilesApi = ReturnType<typeof createWorkspaceFilesApi>

/** The file calls of one bot, so that work begun for it never reaches the bot that is selected next. */
export function createWorkspaceFilesApi(botId: string) {
  const bot = { path: { bot_id: botId }, throwOnError: true } as const
  const downloadRequest = (path: string) => ({
    url: '/bots/{bot_id}/container/fs/download',
    path: bot.path,
    query: { path },
  })

  return {
    async stat(path: string, signal?: AbortSignal) {
      const { data } = await getBotsByBotIdContainerFs({ ...bot, query: { path }, signal })
      return data
    },
    async list(path: string) {
      const { data } = await getBotsByBotIdContainerFsList({ ...bot, query: { path } })
      return data.entries ?? []
    },
    async read(path: string, signal?: AbortSignal) {
      const options = { ...bot, query: { path }, signal }
      const { data } = await getBotsByBotIdContainerFsRead({ ...options, parseAs: 'blob' })
      // The page stands still while it takes a long text from the line, but not while it takes a blob. Between the steps
      // it gets to what was typed meanwhile.
      const text = await (data as Blob).text()
      await nextTurn()
      const answer = JSON.parse(text || '{}') as typeof data
      await nextTurn()
      return answer
    },
    /** Without an expected revision, the call replaces whatever is there. */
    async write(path: string, content: string, expectedRevision?: string) {
      const body = { path, expectedRevision, content }
      const parts: BlobPart[] = [JSON.stringify({ ...body, content: '' }).slice(0, -2)]
      for (let at = 0; at < content.length; at += PIECE) {
        parts.push(new Blob([JSON.stringify(content.slice(at, at + PIECE)).slice(1, -1)]))
        await nextTurn()
      }
      // As with reading, the page stands still while it puts a long text on the line, but not a blob.
      const bodySerializer = () => new Blob([...parts, '"}'])
      const { data } = await postBotsByBotIdContainerFsWrite({ ...bot, body, bodySerializer })
      return data
    },
    mkdir: (path: string) => postBotsByBotIdContainerFsMkdir({ ...bot, body: { path } }),
    upload: (path: string, file: File) => postBotsByBotIdContainerFsUpload({ ...bot, body: { path, file } }),
    rename: (oldPath: string, newPath: string) =>
      postBotsByBotIdContainerFsRename({ ...bot, body: { oldPath, newPath } }),
    remove: (path: string, recursive: boolean) =>
      postBotsByBotIdContainerFsDelete({ ...bot, body: { path, recursive } }),
    extract: (path: string) => postBotsByBotIdContainerFsExtract({ ...bot, body: { path } }),
    /** The named files and folders as one .tar.gz. */
    async archive(paths: string[]): Promise<Blob> {
      const address = sdkApiUrl({ url: '/bots/{bot_id}/container/fs/archive', path: bot.path })
      const response = await reportingFetch(address, {
        method: 'POST',
        credentials: 'include',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ paths }),
      })
      if (!response.ok)
        throw await apiErrorFromResponse(response, renderI18nMessage('bots.files.downloadFailed'))
      return response.blob()
    },
    downloadRequest,
    download: (path: string, filename: string) => downloadAddress(sdkApiUrl(downloadRequest(path)), filename),
  }
}

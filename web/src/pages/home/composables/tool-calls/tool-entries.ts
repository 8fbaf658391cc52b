/** What is special about each tool when one of its calls is shown. */
import { renderI18nMessage } from '@/i18n/catalogs'
import { trimmedText } from '@/utils/records'
import type { ToolCallBlock } from '@/store/chat/types'
import { oneOf } from '@/utils/one-of'
import { guiKeyTarget, resolveGuiAction } from './tool-gui-actions'
import {
  changeLineCounts,
  type LineCounts,
  PATCH_OPERATION_MARK,
  type PatchFileEntry,
  patchFileDiffs,
  patchFilesFromChanges,
  patchFilesFromInput,
  patchFilesFromResult,
  patchLineCounts,
  sumLineCounts,
  unifiedDiffLineCounts,
} from './tool-file-changes'
import {
  basename,
  execLeftRunning,
  firstLine,
  firstQuestionKind,
  firstQuestionText,
  hostnameOrUrl,
  isBackgroundInput,
  lineCount,
  pickNumber,
  pickString,
  resultObject,
  sendText,
  type ToolInput,
  truncate,
} from './tool-values'

/** The views that draw an open tool call. */
export type ToolDetail =
  | 'tool-call-detail-output'
  | 'tool-call-detail-exec'
  | 'tool-call-detail-web-search'
  | 'tool-call-detail-web-fetch'
  | 'tool-call-detail-write'
  | 'tool-call-detail-edit'
  | 'tool-call-detail-apply-patch'
  | 'tool-call-detail-browser'
  | 'tool-call-detail-computer'
  | 'tool-call-detail-remote-session'
  | 'tool-call-detail-image'
  | 'tool-call-detail-send'
  | 'tool-call-detail-spawn'
  | 'tool-call-detail-contacts'
  | 'tool-call-detail-schedule'
  | 'tool-call-detail-memory'

export interface ToolDisplay {
  /** Names the action, below `chat.tools.` in the catalog. */
  actionKey: string
  actionParams?: Record<string, unknown>
  target: string
  /** The target uncut, where it was cut. */
  fullTarget?: string
  detail?: ToolDetail
  /** The row opens, though the tool has no view of its own. */
  expandable?: boolean
  defaultOpen?: boolean
  /** Shows only the target, which says it all. */
  hideAction?: boolean
  diffAdd?: number
  diffRemove?: number
}

/** By default the action key is the tool's name, and its calls open into the general view. */
type Entry = Omit<Partial<ToolDisplay>, 'expandable'>

export const toolEntries: Record<string, (input: ToolInput, block: ToolCallBlock) => Entry> = {
  read: (input) => {
    const path = pickString(input, 'path')
    return {
      ...readAction(path, input),
      target: basename(path),
      fullTarget: path,
      detail: 'tool-call-detail-output',
    }
  },
  list: (input) => {
    const path = pickString(input, 'path')
    return { target: path, fullTarget: path, detail: 'tool-call-detail-output' }
  },
  write: writeEntry,
  edit: (input, { diff }) => {
    const path = pickString(input, 'path')
    const counts = diff
      ? unifiedDiffLineCounts(diff)
      : {
          add: lineCount(pickString(input, 'new_text')),
          remove: lineCount(pickString(input, 'old_text')),
        }
    return {
      target: basename(path),
      fullTarget: path,
      detail: 'tool-call-detail-edit',
      ...diffTotals(counts),
    }
  },
  apply_patch: (input, block) => {
    const patch = pickString(input, 'patch')
    const reported = patchFilesFromResult(block)
    const diffs = patchFileDiffs(block)
    return patchEntry(
      reported.length > 0 ? reported : patchFilesFromInput(patch),
      diffs.length > 0 ? sumLineCounts(diffs) : patchLineCounts(patch),
    )
  },

  exec: (input, block) => {
    const description = trimmedText(input.description)
    return {
      actionKey: execLeftRunning(resultObject(block))
        ? 'exec_left_running'
        : isBackgroundInput(input)
          ? 'exec_background'
          : 'exec',
      target: firstLine(description || pickString(input, 'command')),
      hideAction: description !== '',
      detail: 'tool-call-detail-exec',
    }
  },
  bg_status: (input) => ({ target: pickString(input, 'action') || 'list' }),
  list_background: () => ({}),
  get_background_status: taskEntry,
  kill_background: taskEntry,
  wait: (input) => {
    const seconds = pickNumber(input, 'duration')
    return { target: seconds ? `${seconds}s` : '' }
  },
  wait_until: taskEntry,

  web_search: (input) => ({ ...searchTarget(input, 'query'), detail: 'tool-call-detail-web-search' }),
  web_fetch: (input) => {
    const url = pickString(input, 'url')
    const format = pickString(input, 'format')
    return {
      ...(isWebFetchFormat(format.toLowerCase()) && {
        actionKey: 'web_fetch_as',
        actionParams: { format: format.toUpperCase() },
      }),
      target: hostnameOrUrl(url),
      fullTarget: url,
      detail: 'tool-call-detail-web-fetch',
    }
  },
  search_memory: (input) => ({ ...searchTarget(input, 'query'), detail: 'tool-call-detail-memory' }),
  search_messages: (input) => ({
    actionKey: variant('search_messages', input.role, ['user', 'assistant']),
    ...searchTarget(input, 'keyword'),
  }),
  get_messages: (input) => {
    const message = pickString(input, 'message_id', 'messageId')
    return message
      ? { actionKey: 'get_messages_one', target: message }
      : { target: pickString(input, 'session_id', 'sessionId') }
  },
  list_sessions: (input) => ({
    actionKey: variant('list_sessions', input.type, ['chat', 'schedule']),
    target: pickString(input, 'platform'),
  }),

  send: (input) => {
    const text = sendText(input)
    const receiver = pickString(input, 'target')
    const { attachments } = input
    return {
      actionKey: pickString(input, 'reply_to', 'replyTo')
        ? 'send_reply'
        : Array.isArray(attachments) && attachments.length > 0
          ? 'send_attachments'
          : 'send',
      target: receiver || truncate(text),
      fullTarget: text || receiver,
      detail: 'tool-call-detail-send',
    }
  },
  react: (input) =>
    input.remove === true
      ? { actionKey: 'react_remove', target: pickString(input, 'message_id') }
      : { target: pickString(input, 'emoji') },
  get_contacts: (input) => ({
    target: pickString(input, 'platform'),
    detail: 'tool-call-detail-contacts',
  }),
  notify_user: () => ({}),
  speak: (input) => cutTarget(pickString(input, 'text')),
  ask_user: (input, { userInput }) => {
    const asked = userInput?.questions?.[0]
    const isChoice = isChoiceKind(asked?.kind ?? firstQuestionKind(input))
    const question = asked?.text || firstQuestionText(input) || pickString(input, 'question')
    return {
      actionKey: isChoice ? 'ask_user_choice' : 'ask_user',
      // A question is shown by its form until it is answered.
      ...(userInput?.status !== 'pending' && cutTarget(question, 80)),
    }
  },
  permission: (input) => cutTarget(pickString(input, 'title', 'request'), 80),

  list_models: () => ({}),
  list_workdirs: () => ({}),
  list_execution_locations: () => ({}),
  list_acp_agents: (input) => {
    const agent = pickString(input, 'agent_id', 'agentId')
    return agent ? { actionKey: 'list_acp_agents_one', target: agent } : {}
  },
  mcp_manage: (input) => ({
    actionKey: variant('mcp_manage', input.action, MCP_ACTIONS),
    target: pickString(input, input.action === 'create' ? 'name' : 'connection_id'),
  }),
  app_search: (input) => {
    const { action } = input
    if (action === 'categories') {
      return { actionKey: 'app_search_categories', target: pickString(input, 'registry') }
    }
    if (action === 'get') return { actionKey: 'app_search_get', target: pickString(input, 'app_id') }
    const { target, fullTarget } = searchTarget(input, 'q')
    return { target: target || pickString(input, 'category', 'registry'), fullTarget }
  },
  app_manage: (input) => {
    const { action } = input
    if (action === 'list') {
      const reason = input.check_updates === true ? 'check_updates' : input.refresh === true && 'refresh'
      return { actionKey: `app_manage_${reason || 'list'}` }
    }
    const fields: Record<string, string[]> = {
      install: ['app_id'],
      authorize: ['connector_type', 'installation_id'],
    }
    return {
      actionKey: variant('app_manage', action, APP_ACTIONS),
      target: pickString(input, ...(fields[String(action)] ?? ['installation_id'])),
    }
  },

  list_schedule: () => ({ detail: 'tool-call-detail-schedule' }),
  get_schedule: (input) => ({ target: pickString(input, 'id') }),
  create_schedule: (input) => ({ target: pickString(input, 'name') }),
  update_schedule: (input) => {
    const { enabled } = input
    const replacesExecution = input.update_execution === true || input.updateExecution === true
    const change =
      enabled === true ? '_enable' : enabled === false ? '_disable' : replacesExecution ? '_execution' : ''
    return { actionKey: `update_schedule${change}`, target: pickString(input, 'name', 'id') }
  },
  delete_schedule: (input) => ({ target: pickString(input, 'id') }),

  transcribe_audio: (input) => ({
    target: pickString(input, 'path', 'audio_path', 'file_path', 'url', 'audio_url'),
  }),
  generate_image: (input) => ({
    ...cutTarget(pickString(input, 'prompt')),
    detail: 'tool-call-detail-image',
  }),
  generate_video: (input) => ({
    ...cutTarget(pickString(input, 'prompt')),
    detail: 'tool-call-detail-output',
  }),

  spawn_agent: (input) => {
    const task = pickString(input, 'task')
    return {
      actionKey: spawnAgentActionKey(input.fork === true, isBackgroundInput(input)),
      target: pickString(input, 'id') || truncate(task),
      fullTarget: task,
      detail: 'tool-call-detail-spawn',
    }
  },
  send_message: (input) => ({
    actionKey: isBackgroundInput(input) ? 'send_message_background' : 'send_message',
    target: pickString(input, 'id'),
    fullTarget: pickString(input, 'message'),
    detail: 'tool-call-detail-spawn',
  }),
  list_agents: () => ({ detail: 'tool-call-detail-spawn' }),
  use_skill: (input) => ({ target: pickString(input, 'skillName') }),
  list_skills: () => ({}),
  tool_describe: (input) => {
    const names = Array.isArray(input.names) ? input.names.filter((name) => typeof name === 'string') : []
    const parts = [names.join(', '), quoted(pickString(input, 'query'))]
    return cutTarget(parts.filter(Boolean).join(' · '), 80)
  },
  get_generative_ui_guide: () => ({}),

  browser_action: (input) => {
    const target = guiKeyTarget(input) || pickString(input, 'url', 'ref', 'selector')
    return {
      ...resolveGuiAction('browser_action', input.action, input),
      target,
      fullTarget: pickString(input, 'url') || target,
      detail: 'tool-call-detail-browser',
    }
  },
  browser_observe: (input) => ({
    ...resolveGuiAction('browser_observe', input.observe),
    target: pickString(input, 'ref', 'selector'),
    detail: 'tool-call-detail-browser',
  }),
  computer_observe: (input) => ({
    ...resolveGuiAction('computer_observe', input.observe),
    detail: 'tool-call-detail-computer',
  }),
  computer_action: (input) => {
    const { x, y } = input
    const place = typeof x === 'number' && typeof y === 'number' ? `${x}, ${y}` : ''
    return {
      ...resolveGuiAction('computer_action', input.action, input),
      target: guiKeyTarget(input) || pickString(input, 'ref') || place,
      detail: 'tool-call-detail-computer',
    }
  },
  browser_remote_session: (input) => ({
    ...resolveGuiAction('browser_remote_session', input.action),
    target: pickString(input, 'session_id'),
    detail: 'tool-call-detail-remote-session',
  }),
}

const IMAGE_READ_EXT = /\.(?:png|jpe?g|gif|webp|bmp|avif)$/i
const PDF_READ_EXT = /\.pdf$/i

function readAction(path: string, input: ToolInput): Entry {
  if (IMAGE_READ_EXT.test(path)) return { actionKey: 'read_image' }
  if (PDF_READ_EXT.test(path)) return { actionKey: 'read_document' }
  const offset = pickNumber(input, 'line_offset', 'lineOffset')
  const count = pickNumber(input, 'n_lines', 'nLines')
  return offset > 1 || count > 0 ? readRangeVariant(offset, count) : {}
}

function readRangeVariant(offset: number, count: number) {
  const from = offset > 0 ? offset : 1
  return count > 0
    ? { actionKey: 'read_range', actionParams: { from, to: from + count - 1 } }
    : { actionKey: 'read_from', actionParams: { from } }
}

function writeEntry(input: ToolInput, block: ToolCallBlock): Entry {
  const changed = patchFilesFromChanges(input.changes)
  const files = changed.length > 0 ? changed : patchFilesFromResult(block)
  if (files.length > 0) {
    return patchEntry(files, changeLineCounts(input.changes) ?? changeLineCounts(resultObject(block).changes))
  }
  const path = pickString(input, 'path')
  const written = pickNumber(input, 'content_line_count') || lineCount(pickString(input, 'content'))
  return {
    target: basename(path),
    fullTarget: path,
    detail: 'tool-call-detail-write',
    ...(block.diff ? diffTotals(unifiedDiffLineCounts(block.diff)) : { diffAdd: written }),
  }
}

const patchEntry = (files: readonly PatchFileEntry[], counts: LineCounts | undefined): Entry => ({
  target:
    files.length > 1
      ? renderI18nMessage('chat.tools.fileCount', { count: files.length })
      : basename(files[0]?.path),
  fullTarget: files.map(({ operation, path }) => `${PATCH_OPERATION_MARK[operation]} ${path}`).join('\n'),
  detail: 'tool-call-detail-apply-patch',
  defaultOpen: true,
  ...(counts && diffTotals(counts)),
})

const diffTotals = ({ add, remove }: LineCounts) => ({ diffAdd: add, diffRemove: remove })

function taskEntry(input: ToolInput): Entry {
  return { target: pickString(input, 'task_id', 'taskId') }
}

const quoted = (text: string) => (text ? `"${text}"` : '')
const cutTarget = (text: string, max?: number) => ({ target: truncate(text, max), fullTarget: text })

function searchTarget(input: ToolInput, field: string) {
  const words = pickString(input, field)
  return { target: quoted(words), fullTarget: words }
}

const isWebFetchFormat = oneOf(['markdown', 'json', 'xml', 'text'])
const isChoiceKind = oneOf(['single_select', 'multi_select'])
const MCP_ACTIONS = ['list', 'get', 'create', 'update', 'delete', 'probe', 'authorize']
const APP_ACTIONS = ['install', 'update', 'resume', 'uninstall', 'authorize']

/** The key of a variant of the action, where the catalog has a text for it; else the action's own key. */
const variant = (key: string, choice: unknown, known: readonly string[]) =>
  oneOf(known)(choice) ? `${key}_${choice}` : key

const spawnAgentActionKey = (isFork: boolean, isInBackground: boolean) =>
  `spawn_agent${isFork ? '_fork' : ''}${isInBackground ? '_background' : ''}`

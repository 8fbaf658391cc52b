/** What kind of work a tool does, by its name. The one-line summary of a run of tool calls is made from this. */
import { oneOf } from '@/utils/one-of'

export { isGuiToolName as isGuiTool } from '@/utils/gui-tool-names'

/** The phases of work. Where two are equally frequent, the earlier one names the run. */
export const BUCKETS = {
  browse: [
    'read',
    'list',
    'web_search',
    'web_fetch',
    'search_memory',
    'search_messages',
    'get_messages',
    'get_contacts',
    'list_sessions',
    'list_schedule',
    'get_schedule',
    'list_skills',
    'list_models',
    'list_workdirs',
    'list_acp_agents',
    'list_execution_locations',
    'app_search',
  ],
  edit: ['write', 'edit', 'apply_patch'],
  run: ['exec'],
  message: ['send', 'react', 'speak', 'notify_user'],
  schedule: ['create_schedule', 'update_schedule', 'delete_schedule'],
  media: ['generate_image', 'generate_video', 'transcribe_audio'],
  agent: ['spawn_agent', 'send_message', 'list_agents'],
} as const
export type ToolBucket = keyof typeof BUCKETS | 'other'
export const SUMMARY_BUCKET_ORDER = Object.keys(BUCKETS) as (keyof typeof BUCKETS)[]

const FRAGMENT_TOOLS = {
  fileOperations: ['read', 'list', ...BUCKETS.edit],
  commands: BUCKETS.run,
  messages: BUCKETS.message,
  schedules: BUCKETS.schedule,
  media: BUCKETS.media,
  agents: BUCKETS.agent,
} as const
export const SUMMARY_FRAGMENT_ORDER = [
  'fileOperations',
  'searches',
  'commands',
  'messages',
  'schedules',
  'media',
  'agents',
  'steps',
] as const
export type ToolFragmentKind = (typeof SUMMARY_FRAGMENT_ORDER)[number]

const isReadOnlyTool = oneOf([
  'read',
  'list',
  'web_search',
  'web_fetch',
  'search_memory',
  'search_messages',
  'app_search',
  'list_execution_locations',
  'get_contacts',
  'list_sessions',
  'list_schedule',
  'get_schedule',
  'list_skills',
  'bg_status',
  'list_background',
  'get_background_status',
  'wait',
  'wait_until',
  'browser_observe',
  'computer_observe',
])

/** Tools whose `path` is a place in the bot's workspace. */
export const isFilePathTool = oneOf(['read', 'write', 'edit', 'list'])
export const isDirPathTool = (name: string) => name === 'list'

/** Tools with which a bot only prepares its work. */
export const isToolLoadingStep = oneOf(['tool_describe', 'get_generative_ui_guide'])

const byTool = <Kind extends string>(table: Record<Kind, readonly string[]>) =>
  new Map(
    Object.entries<readonly string[]>(table).flatMap(([kind, tools]) =>
      tools.map((tool) => [tool, kind as Kind] as const),
    ),
  )
const buckets = byTool(BUCKETS)
const fragments = byTool(FRAGMENT_TOOLS)

export const toolBucket = (name: string): ToolBucket => buckets.get(name) ?? 'other'
export const toolFragmentKind = (name: string): ToolFragmentKind =>
  fragments.get(name) ?? (isReadOnlyTool(name) ? 'searches' : 'steps')

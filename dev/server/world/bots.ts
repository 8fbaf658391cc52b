/*
 * Keeps bots in one map keyed by id, seeds it, and works out what a user may do with a bot.
 * `botOf` and `botsFor` read the map and hand out the stored objects themselves, not copies.
 * `botsFor` and `botRecord` both ask `permissionsOn`, which passes the stored grants to
 * `expandPermissions`. Rights are derived anew on each call, so a changed grant or owner counts
 * from the next one.
 */
import { randomUUID } from 'node:crypto'
import { slice, type State } from '../core/state'
import { people, type User } from './accounts'
import { daysAgo, NORTHWIND } from './teams'

/** Every permission, in the order in which lists name them. */
const BOT_PERMISSIONS = ['chat', 'workspace_read', 'workspace_write', 'workspace_exec', 'manage'] as const
export type BotPermission = (typeof BOT_PERMISSIONS)[number]

export interface BotGrant {
  id: string
  /** One member of the team, or all of them. */
  userId: string | 'everyone'
  /**
   * Kept as granted, without what they imply: the seeded grant on Atlas lists `workspace_write`
   * alone, and `expandPermissions` adds `workspace_read` when it is read.
   */
  permissions: BotPermission[]
}

export interface Bot {
  id: string
  teamId: string
  ownerId: string
  /** The slug, unique in its team. */
  name: string
  displayName: string
  avatarUrl: string
  timezone: string
  /**
   * Independent of `status`. `findContainer` also copies it into `running` when it first makes the
   * bot's workspace.
   */
  active: boolean
  status: 'ready' | 'creating' | 'deleting' | 'failed'
  /** Why its first workspace could not be built. */
  setupError?: string
  issueCount: number
  metadata: Record<string, unknown>
  createdAt: string
  updatedAt: string
  grants: BotGrant[]
}

/**
 * Fixed ids, so that the seeds of channels, access rules, connectors and MCP servers can be keyed
 * by the same bots.
 */
export const botIds = {
  mira: '3c9f2b10-8a41-4f7e-b1d3-90c5e2a73001',
  atlas: '3c9f2b10-8a41-4f7e-b1d3-90c5e2a73002',
  juno: '3c9f2b10-8a41-4f7e-b1d3-90c5e2a73003',
  pico: '3c9f2b10-8a41-4f7e-b1d3-90c5e2a73004',
} as const

/**
 * `more` is spread last and so overrides any default, including the lowercased name. A key that is
 * present but undefined would wipe out its default too.
 */
function bot(id: string, displayName: string, more: Partial<Bot>): Bot {
  return {
    id,
    teamId: NORTHWIND,
    ownerId: people.elena,
    name: displayName.toLowerCase(),
    displayName,
    avatarUrl: '',
    timezone: '',
    active: true,
    status: 'ready',
    issueCount: 0,
    metadata: {},
    createdAt: daysAgo(200),
    updatedAt: daysAgo(1),
    grants: [],
    ...more,
  }
}

export const bots = slice<Map<string, Bot>>(
  'bots',
  () =>
    new Map(
      [
        bot(botIds.mira, 'Mira', {
          timezone: 'Europe/Berlin',
          grants: [
            { id: 'grant-mira-everyone', userId: 'everyone', permissions: ['chat', 'workspace_read'] },
          ],
        }),
        bot(botIds.atlas, 'Atlas', {
          issueCount: 2,
          createdAt: daysAgo(120),
          grants: [
            {
              id: 'grant-atlas-tomas',
              userId: people.tomas,
              permissions: ['chat', 'workspace_write', 'workspace_exec'],
            },
          ],
        }),
        // Tomás has no grant here, so this bot does not exist for him.
        bot(botIds.juno, 'Juno', { active: false, createdAt: daysAgo(61) }),
        bot(botIds.pico, 'Pico', {
          ownerId: people.tomas,
          createdAt: daysAgo(9),
          grants: [
            { id: 'grant-pico-everyone', userId: 'everyone', permissions: ['chat', 'workspace_read'] },
          ],
        }),
      ].map((item) => [item.id, item]),
    ),
  {
    // No timer finishes a workspace that the last process was building.
    onRestore(restored) {
      // Changes the restored objects in place. A bot in any other status stays as it was stored.
      for (const item of restored.values()) if (item.status === 'creating') item.status = 'failed'
    },
  },
)

/**
 * The name must already be free in the team, since nothing here checks it; `checkBotName` does
 * that.
 */
export function addBot(state: State, fields: Pick<Bot, 'teamId' | 'ownerId' | 'name'> & Partial<Bot>): Bot {
  const now = new Date().toISOString()
  // `fields.name` doubles as the display name unless `fields` brings one, and it goes in as given,
  // over the lowercase form that `bot` derives. Dates or an id in `fields` win as well, so the map
  // key is taken from the finished bot.
  const added = bot(randomUUID(), fields.name, { createdAt: now, updatedAt: now, ...fields })
  bots(state).set(added.id, added)
  return added
}

export function botOf(state: State, teamId: string, idOrName: string): Bot | undefined {
  const found =
    bots(state).get(idOrName) ??
    [...bots(state).values()].find((item) => item.teamId === teamId && item.name === idOrName)
  // The lookup by id spans all teams, so a bot of another team has to be dropped here. Only the
  // lookup by name is limited to the team from the start.
  return found?.teamId === teamId ? found : undefined
}

/** "manage" implies everything, writing implies reading. */
export function expandPermissions(given: Iterable<string>): BotPermission[] {
  const held = new Set(given)
  if (held.has('manage')) return [...BOT_PERMISSIONS]
  if (held.has('workspace_write')) held.add('workspace_read')
  // Filtering the constant list, not the set, fixes the order and drops unknown words:
  // `workspace_write`, `chat` and `x` give `chat`, `workspace_read`, `workspace_write`.
  return BOT_PERMISSIONS.filter((permission) => held.has(permission))
}

/**
 * The owner holds everything, whatever the grants say. For others, the grants to everyone and to
 * them are joined, so a personal grant can add rights but not take any away.
 */
export function permissionsOn({ ownerId, grants }: Bot, user: User): BotPermission[] {
  if (ownerId === user.id) return [...BOT_PERMISSIONS]
  return expandPermissions(
    grants
      .filter(({ userId }) => userId === 'everyone' || userId === user.id)
      .flatMap(({ permissions }) => permissions),
  )
}

/**
 * A bot on which the user has no permission is left out altogether. Status and `active` play no
 * part, so failed and inactive bots are still listed for those who hold rights.
 */
export function botsFor(state: State, teamId: string, user: User): Bot[] {
  return [...bots(state).values()].filter(
    (item) => item.teamId === teamId && permissionsOn(item, user).length > 0,
  )
}

/** The bot as the data plane writes it. */
export function botRecord(item: Bot, user: User) {
  // A workspace that could not be set up is the only finding of its bot.
  const issueCount = item.status === 'failed' ? 1 : item.issueCount
  return {
    id: item.id,
    name: item.name,
    display_name: item.displayName,
    avatar_url: item.avatarUrl,
    timezone: item.timezone,
    is_active: item.active,
    status: item.status,
    check_state: issueCount > 0 ? 'issue' : 'ok',
    check_issue_count: issueCount,
    owner_user_id: item.ownerId,
    current_user_permissions: permissionsOn(item, user),
    metadata: item.metadata,
    created_at: item.createdAt,
    updated_at: item.updatedAt,
  }
}

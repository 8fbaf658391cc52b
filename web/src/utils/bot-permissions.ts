/** What a user may do with a bot. The server enforces it; the client only offers what would be allowed. */
export const BOT_PERMISSION_ORDER = [
  'chat',
  'workspace_read',
  'workspace_write',
  'workspace_exec',
  'manage',
] as const

export type BotPermission = (typeof BOT_PERMISSION_ORDER)[number]
type PermissionList = readonly string[] | null | undefined

/** The known permissions of a list with all that they imply, in order. */
export function expandBotPermissions(permissions: PermissionList): BotPermission[] {
  const granted = new Set(permissions)
  if (granted.has('manage')) return [...BOT_PERMISSION_ORDER]
  if (granted.has('workspace_write')) granted.add('workspace_read')
  return BOT_PERMISSION_ORDER.filter((permission) => granted.has(permission))
}

/** A missing list grants nothing. */
export const hasBotPermission = (permissions: PermissionList, permission: BotPermission) =>
  expandBotPermissions(permissions).includes(permission)

/** Whether the user may manage the bot. A missing list allows it: an older server sends none, and checks by itself. */
export const canManageBotPermissions = (permissions: PermissionList) =>
  !permissions?.length || hasBotPermission(permissions, 'manage')

/** The list after a click on one permission: taking one away also takes those that imply it. */
export function toggleBotPermission(permissions: PermissionList, permission: BotPermission): BotPermission[] {
  const held = expandBotPermissions(permissions)
  if (!held.includes(permission)) return expandBotPermissions([...held, permission])
  return held.filter((other) => !hasBotPermission([other], permission))
}

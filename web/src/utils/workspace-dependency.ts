/** What views show and offer for a workspace tool. Only the server's `actions` decide what may be done. */
import type { WorkspaceDependency, WorkspaceState } from '@tavro/sdk'
import { localeKey } from './detect-locale'
import { recordedErrorText } from './recorded-error'
import { trimmedText } from './records'

export type DependencyAction = 'install' | 'update' | 'reinstall'

export interface DependencyBadge {
  variant: 'outline' | 'secondary' | 'destructive' | 'warning' | 'info' | 'success'
  key: string
  spinner: boolean
  args?: { version: string }
  tooltipKey?: string
}

export interface DependencyPrimaryAction {
  /**
   * What the button says, while `operation` is what it runs: a retry can run any of the three, and
   * viewing progress runs none.
   */
  kind: 'viewProgress' | 'retry' | DependencyAction
  labelKey: string
  operation?: DependencyAction
  variant: 'default' | 'outline'
  disabled: boolean
}

export interface DependencyMenuAction {
  kind: 'reinstall' | 'rollback' | 'viewScript'
  labelKey: string
  /**
   * Set for a reinstall only; rollback and the script view are told by `kind`.
   */
  operation?: DependencyAction
  args?: { version: string }
  destructive: false
  disabled: boolean
  separatorBefore: boolean
}

const STATUS = 'bots.dependencies.status'
const ACTION = 'bots.dependencies.action'

export function dependencyText(item: WorkspaceDependency, field: 'name' | 'description', language: string) {
  // In order of preference: the asked language, English, then the item's own text. Blank texts are
  // passed over, and only a name falls back to the id.
  const texts = [item.translations?.[localeKey(language)], item.translations?.en, item]
  const found = texts.map((text) => trimmedText(text?.[field])).find(Boolean)
  return found ?? (field === 'name' ? trimmedText(item.id) : '')
}

export const dependencyDisplayName = (item: WorkspaceDependency, language = 'en') =>
  dependencyText(item, 'name', language)

/**
 * The "v" goes only in front of a digit: "v1.0" becomes "1.0", but "vnext" stays.
 */
export const formatDependencyVersion = (version?: string) => trimmedText(version).replace(/^v(?=\d)/i, '')

/** The version ends up in an install script, so it can't be a path, a range or an option. Empty means the latest. */
export function validDependencyVersion(value: string): boolean {
  const version = value.trim()
  // One first character and up to 127 more allow 128 in all. The first can't be "-" or "."; ".."
  // needs its own check because single dots are allowed.
  return version === '' || (/^[A-Za-z0-9][A-Za-z0-9._+-]{0,127}$/.test(version) && !version.includes('..'))
}

export const dependencyInProgress = ({ status }: { status?: string }) =>
  status === 'installing' || status === 'updating' || status === 'removing'

/**
 * Only an explicit false counts; an item that says nothing is treated as supported.
 */
export const dependencyPlatformUnsupported = (item: WorkspaceDependency) => item.platform_supported === false

/**
 * An item without a list of actions allows nothing.
 */
export const dependencyAllows = (item: WorkspaceDependency, action: string) =>
  item.actions?.includes(action) ?? false

export function dependencyLastError(
  record: { last_error_code?: string; last_error?: string },
  translate: (key: string) => string,
): string {
  return recordedErrorText(trimmedText(record.last_error_code), record.last_error, translate)
}

/**
 * The server's flag is enough by itself. Otherwise the versions are compared as texts, not by
 * order: any difference counts once a leading "v" is dropped, but an unknown latest version
 * doesn't.
 */
export function dependencyUpdateAvailable(item: WorkspaceDependency): boolean {
  if (item.status !== 'installed') return false
  if (item.update_available) return true
  const latest = formatDependencyVersion(item.latest_version)
  return latest !== '' && latest !== formatDependencyVersion(item.installed_version)
}

/**
 * Prefers an update where both are allowed.
 */
export const dependencyUpdateOperation = (item: WorkspaceDependency) =>
  (['update', 'install'] as const).find((action) => dependencyAllows(item, action))

/** The server does not remember which operation failed, so the retry follows what the workspace still holds. */
export function dependencyRetryOperation(item: WorkspaceDependency): DependencyAction {
  const mayUpdate = dependencyAllows(item, 'update')
  if (!mayUpdate && !dependencyAllows(item, 'reinstall')) return 'install'
  // The status is replaced because a failed item would never count as having an update. With 1.0
  // installed, 2 as the latest and "update" allowed, the retry is an update; with equal versions
  // it is a reinstall.
  return mayUpdate && dependencyUpdateAvailable({ ...item, status: 'installed' }) ? 'update' : 'reinstall'
}

/**
 * The order of the checks is the order of importance: an unsupported platform hides even a
 * failure, and an available update replaces the plain "installed" badge.
 */
export function dependencyStatusBadge(item: WorkspaceDependency): DependencyBadge {
  const badge = (variant: DependencyBadge['variant'], name?: string) => ({
    variant,
    key: `${STATUS}.${name}`,
    spinner: false,
  })
  if (dependencyPlatformUnsupported(item)) {
    return { ...badge('outline', 'unsupported'), tooltipKey: `${STATUS}.unsupportedTooltip` }
  }
  if (dependencyInProgress(item)) return { ...badge('secondary', item.status), spinner: true }
  if (item.status === 'failed') return badge('destructive', 'failed')
  if (item.status === 'missing') return badge('warning', 'missing')
  if (dependencyUpdateAvailable(item)) {
    return {
      ...badge('info', 'updateAvailable'),
      args: { version: formatDependencyVersion(item.latest_version) },
    }
  }
  return item.status === 'installed' ? badge('success', 'installed') : badge('outline', 'notInstalled')
}

/**
 * Gives undefined where no button belongs. `ownsStream` tells whether the caller has progress to
 * show for a running operation; without it, such an item gets no button.
 */
export function dependencyPrimaryAction(
  item: WorkspaceDependency,
  workspaceState: WorkspaceState | undefined,
  { ownsStream = false } = {},
): DependencyPrimaryAction | undefined {
  if (dependencyPlatformUnsupported(item)) return undefined
  if (dependencyInProgress(item)) {
    if (!ownsStream) return undefined
    return { kind: 'viewProgress', labelKey: `${ACTION}.viewProgress`, variant: 'outline', disabled: false }
  }
  // Without an allowed operation there is no button. With one, the button stays visible but
  // disabled until the workspace runs.
  const offer = (kind: DependencyPrimaryAction['kind'], operation: DependencyAction | undefined) =>
    operation && {
      kind,
      labelKey: kind === 'retry' ? 'common.retry' : `${ACTION}.${kind}`,
      operation,
      variant: 'default' as const,
      disabled: workspaceState !== 'running',
    }
  const install = dependencyAllows(item, 'install') ? 'install' : undefined
  if (item.status === 'failed') {
    // The list is checked first because the retry operation falls back to "install" even when
    // nothing is allowed.
    return item.actions?.length ? offer('retry', dependencyRetryOperation(item)) : undefined
  }
  // Labelled as a reinstall, but what runs is an install, and only if that is allowed.
  if (item.status === 'missing') return offer('reinstall', install)
  if (!item.status) return offer('install', install)
  return dependencyUpdateAvailable(item) ? offer('update', dependencyUpdateOperation(item)) : undefined
}

/**
 * For an installed tool, a plain install can stand in where the server doesn't allow "reinstall"
 * itself.
 */
function reinstallOperation(item: WorkspaceDependency): DependencyAction | undefined {
  if (dependencyAllows(item, 'reinstall')) return 'reinstall'
  return item.status === 'installed' && dependencyAllows(item, 'install') ? 'install' : undefined
}

export function dependencyMenuActions(
  item: WorkspaceDependency,
  workspaceState: WorkspaceState | undefined,
): DependencyMenuAction[] {
  const entries: DependencyMenuAction[] = []
  // The default for the entries; viewing the script overrides it, since that needs no running
  // workspace.
  const disabled = workspaceState !== 'running' || dependencyInProgress(item)
  const add = (kind: DependencyMenuAction['kind'], more: Partial<DependencyMenuAction>) =>
    entries.push({
      kind,
      labelKey: `${ACTION}.${kind}`,
      destructive: false,
      disabled,
      separatorBefore: false,
      ...more,
    })

  if (!dependencyPlatformUnsupported(item)) {
    const operation = reinstallOperation(item)
    if (operation) add('reinstall', { operation })
    const version = formatDependencyVersion(item.previous_version)
    // A rollback needs both the permission and a previous version to name in its label.
    if (version && dependencyAllows(item, 'rollback')) add('rollback', { args: { version } })
  }
  // The script is also offered during an operation, when the server may list no actions, and on an
  // unsupported platform.
  const isScripted =
    dependencyInProgress(item) ||
    ['install', 'update', 'reinstall', 'remove'].some((action) => dependencyAllows(item, action))
  if (isScripted) add('viewScript', { disabled: false, separatorBefore: entries.length > 0 })
  return entries
}

/** Everything that the roots need, without the roots, in the order in which the server installs it. */
export function prerequisiteOrder(
  rootIds: readonly string[],
  requiresOf: (id: string) => readonly string[] | undefined,
): string[] {
  const seen = new Set<string>()
  const order: string[] = []
  function visit(id: string) {
    if (seen.has(id)) return
    // Marked before its prerequisites are visited, so a cycle ends here instead of recursing
    // forever.
    seen.add(id)
    for (const required of requiresOf(id) ?? []) visit(required)
    // Added only after everything it needs. Roots are walked but left out, even if another root
    // requires them.
    if (!rootIds.includes(id)) order.push(id)
  }
  for (const id of rootIds) visit(id)
  return order
}

function prerequisitesOf(
  item: WorkspaceDependency,
  items: readonly WorkspaceDependency[],
): WorkspaceDependency[] {
  // Later entries win, so the version of the item in `items` replaces the one passed in.
  const byId = new Map([item, ...items].map((each) => [each.id, each]))
  const order = prerequisiteOrder([item.id ?? ''], (id) => byId.get(id)?.requires)
  return order.map((id) => byId.get(id) ?? { id, name: id })
}

/** The revisions that the user has seen: the server installs a prerequisite at no other. */
export const prerequisiteRevisions = (
  item: WorkspaceDependency,
  items: readonly WorkspaceDependency[],
): Record<string, string> =>
  Object.fromEntries(
    prerequisitesOf(item, items).flatMap(({ id, definition_revision }) =>
      definition_revision ? [[id, definition_revision]] : [],
    ),
  )

/**
 * Any other status counts as missing, also a failed or a running installation.
 */
export const missingPrerequisites = (item: WorkspaceDependency, items: readonly WorkspaceDependency[]) =>
  prerequisitesOf(item, items).filter(({ status }) => status !== 'installed')

/** What the card and the page of an installed app offer. Both read it here, so they never disagree. */
import type { AppConnectorRef, AppInstallation, WorkspaceState } from '@tavro/sdk'
import { appHasUpdates, appInProgress } from '@/utils/app-records'

export type AppActionName = 'open' | 'openZindra' | 'viewProgress' | 'resume' | 'update' | 'remove' | 'tryIt'
export type ConnectorActionName = 'authorize' | 'reauthorize' | 'disconnect'

export interface AppViewProps {
  item: AppInstallation
  workspaceState?: WorkspaceState
  /** An app or tool operation of the bot is running in this client. */
  busy?: boolean
  /** This client follows the stream of the app's operation. */
  ownsStream?: boolean
}

export interface AppPrimaryAction {
  action: 'viewProgress' | 'resume' | 'update'
  labelKey: string
  variant: 'outline' | 'default'
  disabled: boolean
}

const CONNECTION_STATUS_TEXTS = new Map([
  ['active', 'active'],
  ['pending', 'pending'],
  ['reauth_required', 'reauthRequired'],
  ['authorization_failed', 'authorizationFailed'],
])

export const isReadonly = (state: WorkspaceState | undefined) => state !== undefined && state !== 'running'

/** The app was found in the workspace, and has no installation that could be changed. */
export const isDiscovered = (app: AppInstallation) => app.status === 'discovered' || !app.installation_id

export function appPrimaryAction(
  app: AppInstallation,
  { busy = false, ownsStream = false, readonly = false },
): AppPrimaryAction | undefined {
  if (appInProgress(app)) {
    if (!ownsStream) return undefined
    return {
      action: 'viewProgress',
      labelKey: 'apps.action.viewProgress',
      variant: 'outline',
      disabled: false,
    }
  }
  const look = { variant: 'default', disabled: busy || readonly } as const
  if (app.status === 'failed') return { ...look, action: 'resume', labelKey: 'apps.action.restore' }
  if (app.status === 'partial') return { ...look, action: 'resume', labelKey: 'apps.action.resume' }
  return appHasUpdates(app) ? { ...look, action: 'update', labelKey: 'apps.action.update' } : undefined
}

export const appCanTry = ({ status }: AppInstallation, { readonly = false }) =>
  !readonly && (status === 'installed' || status === 'discovered')

export const connectionOf = ({ connection_id, connector }: AppConnectorRef) =>
  connection_id ? connector : undefined

/** The catalog key of a connector's state. */
export function connectorStatusLabel(entry: AppConnectorRef): string {
  const connection = connectionOf(entry)
  if (!connection) return 'apps.connector.needsAuth'
  if (!connection.enabled) return 'connectors.status.disabled'
  return `connectors.status.${CONNECTION_STATUS_TEXTS.get(connection.status ?? '') ?? 'unavailable'}`
}

export const needsReauthorization = (entry: AppConnectorRef) =>
  ['pending', 'reauth_required', 'authorization_failed'].includes(connectionOf(entry)?.status ?? '')

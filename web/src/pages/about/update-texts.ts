import type { DesktopUpdateState } from '@shared/updates'
import { formatVersionLabel, normalizeVersion } from '@/utils/version'

type Translate = (key: string, values: Record<string, string | number>) => string

export interface UpdateTexts {
  /** Without one there is no status row. */
  label?: string
  description?: string
  /** Without one there is no button. */
  action?: string
  isBusy?: boolean
}

export function updateTexts(state: DesktopUpdateState | undefined, translate: Translate): UpdateTexts {
  const t = (key: string, values = {}) => translate(`about.${key}`, values)
  const busy = (label: string, description: string) => ({
    label,
    description,
    action: description,
    isBusy: true,
  })

  switch (state?.status) {
    case 'checking':
      return busy(
        t('currentVersion', { version: formatVersionLabel(state.currentVersion) || '—' }),
        t('checking'),
      )
    case 'up-to-date':
      return { label: t('upToDate'), action: t('checkForUpdates') }
    case 'downloading':
      return busy(
        t('updatingVersion', { version: normalizeVersion(state.latestVersion) || '—' }),
        state.progress == null ? t('preparingUpdate') : t('downloadingUpdate', { progress: state.progress }),
      )
    case 'downloaded':
      return {
        label: t('readyToRestart'),
        description: t(state.autoUpdate ? 'desktopUpdateDownloadedDesc' : 'updateReadyPaused'),
        action: t('restartToUpdate'),
      }
    case 'installing':
      return busy(t('applyingUpdate'), t('installingUpdate'))
    case 'error':
      return { label: t('desktopUpdateFailed'), action: t('retryUpdate') }
    case 'unavailable':
      return { label: t('desktopUpdatesUnavailable'), description: t('desktopUpdatesUnavailableDesc') }
    default:
      return { action: t('checkForUpdates') }
  }
}

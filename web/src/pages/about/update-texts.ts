/*
 * Turns the desktop updater's state into the translated words that the about page shows for
 * updates. One switch over the status picks the texts, and the states with work under way share a
 * helper that also marks the result busy.
 */
import type { DesktopUpdateState } from '@shared/updates'
import { formatVersionLabel, normalizeVersion } from '@/utils/version'
import type { Translate } from '@/utils/translate'

export interface UpdateTexts {
  /** Without a label there is no status row. */
  label?: string
  description?: string
  /** Without an action there is no button. */
  action?: string
  isBusy?: boolean
}

export function updateTexts(state: DesktopUpdateState | undefined, t: Translate): UpdateTexts {
  // The description doubles as the action, so while work is under way the button names that work.
  const busy = (label: string, description: string) => ({
    label,
    description,
    action: description,
    isBusy: true,
  })

  switch (state?.status) {
    case 'checking':
      return busy(
        t('about.currentVersion', { version: formatVersionLabel(state.currentVersion) || '—' }),
        t('about.checking'),
      )
    case 'up-to-date':
      return { label: t('about.upToDate'), action: t('about.checkForUpdates') }
    case 'downloading':
      // Only null or undefined progress reads as preparing; a progress of 0 is already shown as a
      // figure.
      return busy(
        t('about.updatingVersion', { version: normalizeVersion(state.latestVersion) || '—' }),
        state.progress == null
          ? t('about.preparingUpdate')
          : t('about.downloadingUpdate', { progress: state.progress }),
      )
    case 'downloaded':
      return {
        label: t('about.readyToRestart'),
        description: t(state.autoUpdate ? 'about.desktopUpdateDownloadedDesc' : 'about.updateReadyPaused'),
        action: t('about.restartToUpdate'),
      }
    case 'installing':
      return busy(t('about.applyingUpdate'), t('about.installingUpdate'))
    case 'error':
      return { label: t('about.desktopUpdateFailed'), action: t('about.retryUpdate') }
    case 'unavailable':
      return {
        label: t('about.desktopUpdatesUnavailable'),
        description: t('about.desktopUpdatesUnavailableDesc'),
      }
    // Also reached with no state at all, so a check can be offered before the updater has reported
    // anything.
    default:
      return { action: t('about.checkForUpdates') }
  }
}

import { trimmedText } from '../../shared/records'
import {
  createInitialDesktopUpdateState,
  type DesktopUpdateEvent,
  type DesktopUpdateState,
  type DesktopUpdateStatus,
  reduceDesktopUpdateState,
} from '../../shared/updates'
import type { UpdateClient, UpdateDescription, UpdateDownload } from '../platform'
import { loadUpdateSettings } from './update-settings'

export const FIRST_CHECK_DELAY_MS = 3000
export const PERIODIC_CHECK_INTERVAL_MS = 3_600_000
export const RETRY_DELAYS_MS = [60_000, 300_000, 900_000, 3_600_000]
export const DOWNLOAD_STALL_TIMEOUT_MS = 120_000
export const RECOVERY_TIMEOUT_MS = 8000

const NO_UPDATER = 'Updater is not available for this build.'

export interface UpdateServiceOptions {
  /** Missing where nothing could install an update. */
  client: UpdateClient | undefined
  feedUrl: string
  settingsPath: string
  currentVersion: string
  onStateChanged: (state: DesktopUpdateState) => void
  /** Stops whatever has to end before the application is replaced. */
  prepareToInstall: () => Promise<void>
  markQuitting: () => void
  /** Brings the application back after an install that failed. */
  installFailed: () => void
  /** Ends the application after an install that failed on the way out. */
  quit: () => void
}

/** Asks the feed for a newer version, fetches it in the background and hands it to the installer. */
export function createUpdateService(options: UpdateServiceOptions) {
  const { client, feedUrl } = options
  let state = createInitialDesktopUpdateState(options.currentVersion, feedUrl !== '')
  let isConfigured = false
  let nextCheck: NodeJS.Timeout | undefined
  let failuresInARow = 0
  /** A failure may arrive both as an event and from the call that failed. */
  let handledFailure: unknown
  let completedDownloads = 0
  let watched: { download: UpdateDownload; timer: NodeJS.Timeout } | undefined
  /** Downloads that were cancelled here: their failure has been reported. */
  const givenUp = new WeakSet<UpdateDownload>()
  /** After a failed install, the user decides when to try again. */
  let installRecoveryRequired = false
  /** Set from the hand-over to the installer until it fails. */
  let handedOff: { restart: boolean } | undefined

  const settings = loadUpdateSettings(options.settingsPath, (error) => publish({ type: 'error', error }))
  publish({ type: 'preference', autoUpdate: settings.current().autoUpdate })
  client?.listen({
    onChecking: () => void publish({ type: 'checking' }),
    onAvailable(update) {
      forgetReplacedPending(update.version)
      publish(available(update))
    },
    onNotAvailable: ({ version }) => void publish({ type: 'not-available', latestVersion: version }),
    onProgress(percent) {
      if (watched) watch(watched.download)
      publish({ type: 'download-progress', percent })
    },
    onDownloaded: completeDownload,
    onError(error) {
      if (!is('installing')) fail(error)
      else if (handedOff) failInstall(error, handedOff.restart)
    },
  })
  if (feedUrl) {
    configure()
    scheduleCheck(FIRST_CHECK_DELAY_MS)
  }

  function publish(event: DesktopUpdateEvent): DesktopUpdateState {
    state = reduceDesktopUpdateState(state, event)
    options.onStateChanged(state)
    return state
  }

  function is(...statuses: DesktopUpdateStatus[]) {
    return statuses.includes(state.status)
  }

  function cancelScheduledCheck() {
    clearTimeout(nextCheck)
    nextCheck = undefined
  }

  function scheduleCheck(delay: number) {
    cancelScheduledCheck()
    if (!state.autoUpdate || is('installing') || installRecoveryRequired) return
    nextCheck = setTimeout(() => {
      nextCheck = undefined
      void checkForUpdate(true)
    }, delay)
  }

  function succeed() {
    failuresInARow = 0
    handledFailure = undefined
    scheduleCheck(PERIODIC_CHECK_INTERVAL_MS)
  }

  function fail(error: unknown) {
    stopWatching()
    if (is('installing') || error === handledFailure || (is('error') && nextCheck)) return
    handledFailure = error
    if (!is('downloaded')) publish({ type: 'error', error })
    scheduleCheck(RETRY_DELAYS_MS[Math.min(failuresInARow, RETRY_DELAYS_MS.length - 1)]!)
    failuresInARow++
  }

  /** Cancels the download if it makes no progress. Each sign of progress calls this again. */
  function watch(download: UpdateDownload) {
    stopWatching()
    const timer = setTimeout(() => {
      givenUp.add(download)
      download.cancel()
      failDownload(new Error('Update download stopped making progress. Retry will follow automatically.'))
    }, DOWNLOAD_STALL_TIMEOUT_MS)
    watched = { download, timer }
  }

  function stopWatching(download = watched?.download) {
    if (!watched || watched.download !== download) return
    clearTimeout(watched.timer)
    watched = undefined
  }

  /**
   * Waits for the download, and answers whether it succeeded. One that had completed before this call isn't watched.
   */
  async function follow(download: UpdateDownload, completedBefore: number): Promise<boolean> {
    if (completedDownloads === completedBefore) watch(download)
    try {
      await download.finished
      stopWatching(download)
      return true
    } catch (error) {
      if (!givenUp.has(download)) failDownload(error)
      return false
    }
  }

  function completeDownload(update: UpdateDescription) {
    if (is('installing')) return
    completedDownloads++
    stopWatching()
    try {
      settings.change({ pending: update, attemptedVersion: null })
      publish({ ...available(update), type: 'downloaded' })
      succeed()
    } catch (error) {
      failDownload(error)
    }
  }

  function failDownload(error: unknown) {
    stopWatching()
    try {
      if (settings.current().pending) settings.change({ pending: null })
      fail(error)
    } catch (writeFailure) {
      fail(writeFailure)
    }
  }

  function forgetReplacedPending(version: string) {
    const { pending } = settings.current()
    if (!pending || pending.version === version || is('installing')) return
    try {
      settings.change({ pending: null })
    } catch (error) {
      fail(error)
    }
  }

  /** Sets the client's feed. After a failure, the next check tries again. */
  function configure(): boolean {
    try {
      if (!isConfigured) client?.useFeed(feedUrl)
      isConfigured = true
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error)
      publish({ type: 'unavailable', error: `Failed to configure updater: ${reason}` })
    }
    return isConfigured
  }

  /** Resolves once the feed has answered. A download goes on in the background. */
  async function checkForUpdate(automatic = false): Promise<DesktopUpdateState> {
    if (!feedUrl || (automatic && installRecoveryRequired)) return state
    if (is('checking', 'downloading', 'installing')) return state
    installRecoveryRequired = false
    cancelScheduledCheck()
    if (!configure()) return state
    if (!client?.isActive()) return publish({ type: 'unavailable', error: NO_UPDATER })

    handledFailure = undefined
    const isReady = is('downloaded')
    const readyVersion = state.latestVersion
    // The version that is ready needn't be downloaded again.
    if (isReady) client.setAutoDownload(false)
    publish({ type: 'checking' })
    const completedBefore = completedDownloads
    try {
      const offer = await client.check().finally(() => {
        if (isReady && !is('installing')) client.setAutoDownload(true)
      })
      if (is('installing')) return state
      if (!offer) return publish({ type: 'unavailable', error: NO_UPDATER })
      const { isNewer, update } = offer
      const replacesReady = isReady && isNewer && update.version !== readyVersion
      const download = replacesReady ? client.download() : offer.download
      if (download) void follow(download, completedBefore)
      if (is('checking')) {
        publish(isNewer ? available(update) : { type: 'not-available', latestVersion: update.version })
      }
      if (!isNewer || !download) succeed()
    } catch (error) {
      fail(error)
    }
    return state
  }

  async function install(restart: boolean): Promise<DesktopUpdateState> {
    if (!client || !is('downloaded')) return state
    cancelScheduledCheck()
    publish({ type: 'installing' })
    client.setAutoDownload(false)
    try {
      settings.change({ attemptedVersion: state.latestVersion })
      await options.prepareToInstall()
      options.markQuitting()
      handedOff = { restart }
      client.quitAndInstall({ restart })
    } catch (error) {
      // The client may have reported the failure as an event already.
      if (is('installing')) failInstall(error, restart)
    }
    return state
  }

  function failInstall(error: unknown, restart: boolean) {
    handedOff = undefined
    client?.setAutoDownload(true)
    installRecoveryRequired = true
    cancelScheduledCheck()
    stopWatching()
    if (restart) options.installFailed()
    publish({ type: 'error', error })
    if (!restart) options.quit()
  }

  /** Fetches what the last run had downloaded out of the client's cache, and installs it while the user waits. */
  async function recover(updater: UpdateClient, isAwaited: () => boolean) {
    const completedBefore = completedDownloads
    const offer = await updater.check()
    // The first automatic check is skipped if it comes during this one, so it is scheduled again.
    if (!offer?.download) return scheduleCheck(FIRST_CHECK_DELAY_MS)
    const isComplete = await follow(offer.download, completedBefore)
    if (isComplete && isAwaited()) await install(true)
  }

  return {
    getUpdateState: () => state,
    checkForUpdate: () => checkForUpdate(),

    setAutoUpdate(enabled: unknown): DesktopUpdateState {
      if (typeof enabled !== 'boolean') throw new TypeError('autoUpdate must be boolean')
      if (is('installing')) return state
      settings.change({ autoUpdate: enabled })
      publish({ type: 'preference', autoUpdate: enabled })
      if (enabled) void checkForUpdate()
      else cancelScheduledCheck()
      return state
    },

    installDesktopUpdate: () => install(true),

    async installDesktopUpdateOnQuit(): Promise<boolean> {
      if (!state.autoUpdate || !is('downloaded')) return false
      await install(false)
      return is('installing')
    },

    /**
     * Finishes an update that was downloaded but never installed. True when its install is under way. Once `windowWanted`
     * has resolved, the user wants the application, and no install begins.
     */
    async recoverDesktopUpdate(windowWanted?: Promise<void>): Promise<boolean> {
      const { pending, attemptedVersion, autoUpdate } = settings.current()
      if (!client || !feedUrl || !pending) return false
      try {
        if (!client.isNewer(pending.version)) {
          settings.change({ pending: null, attemptedVersion: null })
          return false
        }
        if (attemptedVersion === pending.version) {
          installRecoveryRequired = true
          cancelScheduledCheck()
          publish({ type: 'error', error: 'The previous update was not applied. Retry from About.' })
          return false
        }
        if (!autoUpdate) return false
        client.useSavedUpdate(feedUrl, pending)
        let isAwaited = true
        const recovery = recover(client, () => isAwaited).catch(fail)
        const timeout = new Promise((resolve) => setTimeout(resolve, RECOVERY_TIMEOUT_MS))
        await Promise.race([recovery, timeout, ...(windowWanted ? [windowWanted] : [])])
        isAwaited = false
        client.useFeed(feedUrl)
      } catch (error) {
        fail(error)
      }
      return is('installing')
    },
  }
}

function available(update: UpdateDescription) {
  const { version, releaseNotes } = update
  return { type: 'available' as const, latestVersion: version, releaseNotes: updateNotes(releaseNotes) }
}

/** Feeds give one text, or a list of notes by version. */
function updateNotes(notes: unknown): string | null {
  const texts = Array.isArray(notes)
    ? notes.map((entry: { note?: unknown } | null | undefined) => entry?.note)
    : [notes]
  return texts.map(trimmedText).filter(Boolean).join('\n\n') || null
}

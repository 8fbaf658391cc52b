/*
 * Drives electron-updater's `AppUpdater` through the smaller `UpdateClient` interface. The state
 * lies in the updater itself: its listeners, its feed and its download setting. `useFeed` and
 * `useSavedUpdate` each choose a provider class, which the updater constructs and asks for the
 * latest version when `check` runs. Downloading and installing then act on what that check found,
 * so a feed has to be set first.
 */
import type { OutgoingHttpHeaders } from 'node:http'
import { type AppUpdater, CancellationToken, type UpdateInfo } from 'electron-updater'
import { GenericProvider } from 'electron-updater/out/providers/GenericProvider.js'
import type { ProviderRuntimeOptions } from 'electron-updater/out/providers/Provider.js'
import type { UpdateClient, UpdateDownload } from '..'

/**
 * The timeout message below repeats this value in seconds, so change both together.
 */
const FEED_REQUEST_TIMEOUT_MS = 30_000

type ProviderOptions = Record<string, unknown>

/** Reads the feed from a plain web server, with a time limit. */
class FeedProvider extends GenericProvider {
  /**
   * The updater passes in the object given to `setFeedURL`. Its provider is 'custom' there, so the
   * base class gets a fresh 'generic' configuration with just the address.
   */
  constructor(options: ProviderOptions, updater: AppUpdater, runtimeOptions: ProviderRuntimeOptions) {
    super({ provider: 'generic', url: String(options.url) }, updater, runtimeOptions)
  }

  protected override async httpRequest(
    url: URL,
    headers?: OutgoingHttpHeaders | null,
    cancellation?: CancellationToken,
  ) {
    // A request that brings its own token is left to its caller and gets no time limit here.
    if (cancellation) return await super.httpRequest(url, headers, cancellation)
    const timeout = new CancellationToken()
    const timer = setTimeout(() => timeout.cancel(), FEED_REQUEST_TIMEOUT_MS)
    try {
      // The `await` matters: without it, `finally` would stop the timer at once and `catch` would
      // miss a failed request.
      return await super.httpRequest(url, headers, timeout)
    } catch (error) {
      throw timeout.cancelled ? new Error('Update check timed out after 30 seconds.') : error
    } finally {
      clearTimeout(timer)
    }
  }
}

/** Offers the version that was downloaded before, so that its file comes out of the cache. */
class CachedManifestProvider extends FeedProvider {
  readonly #latest: UpdateInfo

  constructor(options: ProviderOptions, updater: AppUpdater, runtimeOptions: ProviderRuntimeOptions) {
    super(options, updater, runtimeOptions)
    // The cast checks nothing; `latest` is whatever `useSavedUpdate` was given.
    this.#latest = options.latest as UpdateInfo
  }

  override async getLatestVersion() {
    return this.#latest
  }
}

/**
 * The updater hands each response on before it listens for errors. A response that breaks off in between would end the
 * process.
 */
function tolerateResponseErrors(updater: AppUpdater) {
  // The executor isn't part of the updater's public type. Treating it as possibly absent lets a
  // changed library end in a warning rather than a crash.
  const { httpExecutor } = updater as unknown as { httpExecutor?: Partial<HttpExecutor> | null }
  const createRequest = httpExecutor?.createRequest
  if (!createRequest) {
    console.warn('[updates] the updater sends its requests in an unknown way')
    return
  }
  httpExecutor.createRequest = (options, callback) =>
    createRequest.call(httpExecutor, options, (response) => {
      // Node throws an 'error' event that has no listener. This empty one prevents that, and
      // listeners added later still get the error.
      response.on('error', () => {})
      callback(response)
    })
}

interface HttpExecutor {
  createRequest(options: unknown, callback: (response: NodeJS.EventEmitter) => void): unknown
}

/** Adapts the installed application's updater to the shell's `UpdateClient`. */
export function createUpdateClient(updater: AppUpdater, packaged: boolean): UpdateClient {
  updater.autoDownload = true
  // The shell installs on quit itself, after it has cleaned up.
  updater.autoInstallOnAppQuit = false
  // Without this, electron-updater counts an unpackaged application as inactive and skips its
  // checks.
  updater.forceDevUpdateConfig = !packaged
  tolerateResponseErrors(updater)

  const describeDownload = (finished: Promise<unknown>, cancellation: CancellationToken): UpdateDownload => ({
    finished,
    cancel: () => cancellation.cancel(),
  })

  return {
    // Listeners are added, not replaced, so a second call would report each event twice.
    listen(listeners) {
      updater.on('checking-for-update', listeners.onChecking)
      updater.on('update-available', listeners.onAvailable)
      updater.on('update-not-available', listeners.onNotAvailable)
      updater.on('download-progress', ({ percent }) => listeners.onProgress(percent))
      updater.on('update-downloaded', listeners.onDownloaded)
      updater.on('error', listeners.onError)
    },
    useFeed: (url) => updater.setFeedURL({ provider: 'custom', updateProvider: FeedProvider, url }),
    useSavedUpdate: (url, latest) =>
      updater.setFeedURL({ provider: 'custom', updateProvider: CachedManifestProvider, url, latest }),
    isActive: () => updater.isUpdaterActive(),
    // With 1.2.0 installed, '1.3.0' compares as -1 and gives true; '1.2.0' gives 0 and so false. A
    // string that isn't a semantic version throws.
    isNewer: (version) => updater.currentVersion.compare(version) < 0,
    setAutoDownload: (isOn) => void (updater.autoDownload = isOn),
    async check() {
      const result = await updater.checkForUpdates()
      if (!result) return undefined
      const { isUpdateAvailable, updateInfo, downloadPromise, cancellationToken } = result
      return {
        isNewer: isUpdateAvailable,
        update: updateInfo,
        download:
          downloadPromise && cancellationToken
            ? describeDownload(downloadPromise, cancellationToken)
            : undefined,
      }
    },
    download() {
      const cancellation = new CancellationToken()
      return describeDownload(updater.downloadUpdate(cancellation), cancellation)
    },
    // The arguments are "silent" and "run afterwards". electron-updater ignores the second unless
    // the first is true, and goes by `autoRunAppAfterInstall` instead, so that is set beforehand.
    // A restart gives (false, true), otherwise (true, false).
    quitAndInstall({ restart }) {
      updater.autoRunAppAfterInstall = restart
      updater.quitAndInstall(!restart, restart)
    },
  }
}

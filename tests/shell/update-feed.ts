/** A feed of updates on this computer, and the packaged application's own updater pointed at it. */
import { createHash } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { type ClientRequest, request, type RequestOptions, type ServerResponse } from 'node:http'
import { join } from 'node:path'
import { BaseUpdater } from 'electron-updater'
import type { DownloadUpdateOptions } from 'electron-updater/out/AppUpdater.js'
import { ElectronHttpExecutor } from 'electron-updater/out/electronHttpExecutor.js'
import { type Answer, startApiServer } from './support'

const FILE = 'Tavro-2.0.0.AppImage'
/** Each system has a feed of its own. */
export const FEED_FILES = ['latest.yml', 'latest-mac.yml', 'latest-linux.yml', 'latest-linux-arm64.yml']

/** Sends requests with Node's client, where the packaged application uses Electron's. */
class NodeHttpExecutor extends ElectronHttpExecutor {
  override createRequest(options: RequestOptions, callback: (response: unknown) => void) {
    return request(options, callback) as ClientRequest & Electron.ClientRequest
  }
}

export interface InstallerOptions {
  folder: string
  quit: () => void
  /** Replaces the system's installer. It may fail. */
  install: (file: string) => void
}

/** Feed, download, digest and cache are the real ones; only the installer is the test's. */
export class TestUpdater extends BaseUpdater {
  readonly #options: InstallerOptions
  readonly #executor = new NodeHttpExecutor()

  constructor(options: InstallerOptions) {
    const configuration = join(options.folder, 'app-update.yml')
    writeFileSync(configuration, 'provider: generic\nurl: unused\nupdaterCacheDirName: updates\n')
    super(null, {
      version: '1.2.3',
      name: 'Tavro',
      isPackaged: true,
      appUpdateConfigPath: configuration,
      userDataPath: options.folder,
      baseCachePath: options.folder,
      whenReady: async () => {},
      relaunch() {},
      quit: options.quit,
      onQuit() {},
    })
    this.#options = options
    this.logger = null
    Object.assign(this, { httpExecutor: this.#executor })
  }

  protected override doDownloadUpdate(downloadUpdateOptions: DownloadUpdateOptions) {
    const { info, provider } = downloadUpdateOptions.updateInfoAndProvider
    const [fileInfo] = provider.resolveFiles(info)
    return this.executeDownload({
      fileExtension: 'AppImage',
      fileInfo: fileInfo!,
      downloadUpdateOptions,
      task: (file, options) => this.#executor.download(fileInfo!.url, file, options),
    })
  }

  protected override doInstall() {
    this.#options.install(this.installerPath ?? '')
    return true
  }

  /** As in the base class, but without the event that only Electron has. */
  override quitAndInstall(isSilent = false) {
    if (this.install(isSilent)) setImmediate(this.#options.quit)
  }
}

/** Starts a feed that offers version 2.0.0 until the test changes that. */
export async function startFeed(build: Uint8Array = Buffer.alloc(300_000, 'tavro')) {
  const digest = createHash('sha512').update(build).digest('base64')
  const feed = {
    /** The text of the feed. */
    latest: `version: 2.0.0\nfiles:\n  - url: ${FILE}\n    sha512: ${digest}\n    size: ${build.length}\nreleaseNotes: Faster.\n`,
    download: (response: ServerResponse): unknown => response.end(build),
  }
  const tell: Answer = (_request, response) => response.end(feed.latest)
  const server = await startApiServer({
    ...Object.fromEntries(FEED_FILES.map((name) => [`/builds/${name}`, tell])),
    [`/builds/${FILE}`]: (_request, response) => {
      response.setHeader('Content-Length', build.length)
      feed.download(response)
    },
  })
  return Object.assign(feed, { url: `${server.url}/builds`, build, close: server.close })
}

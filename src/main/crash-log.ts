/*
 * Records failures of the main process in a log file of limited size and tells the user about them
 * in a dialog. Each failure is first classified by `isNetworkError`, then turned into text by
 * `describeError` and appended to the log; for an uncaught exception, the classification also
 * decides whether a dialog opens. All dialogs of one crash log share a flag, so only one is open
 * at a time. `createCrashLog` merely builds the handlers: they take effect once
 * `installMainProcessErrorHandlers` registers them.
 */
import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { inspect } from 'node:util'
import { isRecord } from '../shared/records'
import { inDialogLanguage } from './dialog-language'
import type { Platform } from './platform'

const LOG_FILE_NAME = 'main.log'
const ROTATED_LOG_FILE_NAME = 'main.old.log'
const MAX_LOG_BYTES = 1024 * 1024
/**
 * Limits both walks along `cause`: the error itself and four causes, so five levels. It also ends
 * a chain that leads back to itself.
 */
const MAX_CAUSES = 4

const NETWORK_ERROR_CODES = [
  'ECONNRESET',
  'ECONNREFUSED',
  'ECONNABORTED',
  'ETIMEDOUT',
  'EPIPE',
  'ENOTFOUND',
  'EAI_AGAIN',
  'ENETDOWN',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'UND_ERR_SOCKET',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_BODY_TIMEOUT',
]

const ERROR_STRINGS = {
  en: {
    message: 'Tavro ran into an unexpected error',
    detail: 'Tavro may not work correctly until it is restarted. Details were saved to:',
    startFailed: 'Tavro could not start',
    showLog: 'Show Log',
    ok: 'OK',
  },
  zh: {
    message: 'Tavro 遇到了意外错误',
    detail: '重启 Tavro 之前，部分功能可能无法正常工作。详细信息已保存到：',
    startFailed: 'Tavro 无法启动',
    showLog: '查看日志',
    ok: '好',
  },
  ja: {
    message: 'Tavro で予期しないエラーが発生しました',
    detail:
      'Tavro を再起動するまで、一部の機能が正しく動作しない可能性があります。詳細は次の場所に保存されました：',
    startFailed: 'Tavro を起動できませんでした',
    showLog: 'ログを表示',
    ok: 'OK',
  },
}

/** Network failures are common: they are logged, but never open a dialog. */
export function isNetworkError(value: unknown): boolean {
  let failure = value
  // The causes count too, because a failed `fetch` only says "fetch failed" and keeps the code,
  // such as ECONNRESET, in its cause.
  for (let depth = 0; depth <= MAX_CAUSES; depth++) {
    // Anything can be thrown, even null, and the destructuring below would throw on that.
    if (!isRecord(failure)) return false
    const { message, code, cause } = failure
    if (typeof message === 'string' && message.startsWith('net::ERR_')) return true
    if (typeof code === 'string' && NETWORK_ERROR_CODES.includes(code)) return true
    failure = cause
  }
  return false
}

function describeError(error: unknown, causesLeft = MAX_CAUSES): string {
  if (!(error instanceof Error)) return inspect(error, { depth: 3 })
  // `||` rather than `??`, so that an empty stack falls back to name and message as well.
  const text = error.stack || `${error.name}: ${error.message}`
  const hasCause = error.cause !== undefined && error.cause !== null
  return hasCause && causesLeft > 0
    ? `${text}\nCaused by: ${describeError(error.cause, causesLeft - 1)}`
    : text
}

export type CrashLog = ReturnType<typeof createCrashLog>

/** Writes the shell's failures to a log file, and shows the user where to find it. */
export function createCrashLog(platform: Platform) {
  const logFile = join(platform.logFolder, LOG_FILE_NAME)
  // While a dialog is open, further ones are dropped, not queued. Their failures are in the log
  // all the same.
  let dialogOpen = false

  function writeErrorLog(origin: string, error: unknown, network: boolean) {
    const description = describeError(error)
    console.error(`[main] ${origin}${network ? ' (network)' : ''}:`, description)
    const kind = network ? ' network' : ''
    const header = `[${new Date().toISOString()}] ${origin}${kind} app=${platform.version}`
    try {
      mkdirSync(platform.logFolder, { recursive: true })
      // Rotation comes before the append, which creates a new file after a rename. The other way
      // round, the latest entry could move away from the path that the dialog names.
      rotate()
      // The mode counts only when this call creates the file; an existing log keeps its own.
      appendFileSync(logFile, `${header}\n${description}\n\n`, { mode: 0o600 })
    } catch (failure) {
      console.error('[main] failed to write error log', failure)
    }
  }

  function rotate() {
    try {
      if (statSync(logFile).size > MAX_LOG_BYTES) {
        // Replaces the previous old log, so just one older file is kept. A log of exactly
        // 1,048,576 bytes stays; one byte more and it moves.
        renameSync(logFile, join(platform.logFolder, ROTATED_LOG_FILE_NAME))
      }
    } catch {
      // The log doesn't exist yet, or can't be renamed and goes on growing.
    }
  }

  async function show(message: string, detail: string) {
    if (dialogOpen) return
    dialogOpen = true
    const { ok, showLog } = inDialogLanguage(platform.locale, ERROR_STRINGS)
    try {
      const choice = await platform.showMessage({
        type: 'error',
        message,
        detail,
        buttons: [ok, showLog],
        cancelId: 0,
      })
      // The answer is an index into `buttons`: 0 is OK, 1 is Show Log.
      if (choice === 1) platform.showItemInFolder(logFile)
    } catch (failure) {
      console.error('[main] failed to show error dialog', failure)
    } finally {
      dialogOpen = false
    }
  }

  async function showErrorDialog() {
    const { message, detail } = inDialogLanguage(platform.locale, ERROR_STRINGS)
    await show(message, `${detail}\n${logFile}`)
  }

  /** A failure inside an error handler must not reach the error handlers again. */
  function guarded(handle: () => void) {
    // Catches only what `handle` throws before it returns. The dialog goes on after that, so
    // `show` has its own catch.
    try {
      handle()
    } catch (failure) {
      console.error('[main] error handler failed', failure)
    }
  }

  return {
    writeErrorLog,
    showErrorDialog,
    /**
     * Also shows a dialog: without a window, a shell that only logged its failure would look as if it never started.
     */
    async reportStartupFailure(error: unknown) {
      // Logged first, so that Show Log has a file to point to. Unlike an uncaught exception, a
      // network failure opens a dialog here too.
      writeErrorLog('startup', error, isNetworkError(error))
      const { startFailed } = inDialogLanguage(platform.locale, ERROR_STRINGS)
      await show(startFailed, error instanceof Error ? error.message : String(error))
    },
    handleUncaughtException: (error: unknown, origin: string) =>
      guarded(() => {
        const network = isNetworkError(error)
        writeErrorLog(origin, error, network)
        if (!network) void showErrorDialog()
      }),
    // Rejections are only logged, whether they come from the network or not.
    handleUnhandledRejection: (reason: unknown) =>
      guarded(() => writeErrorLog('unhandledRejection', reason, isNetworkError(reason))),
  }
}

/**
 * Belongs to the module, not to a crash log: a second call registers nothing, even with another
 * crash log. Otherwise each failure would be logged twice.
 */
let installed = false

/** An uncaught failure must not end the process: the window may still hold unsaved work. */
export function installMainProcessErrorHandlers(crashLog: CrashLog) {
  if (installed) return
  installed = true
  // Writing fails once the terminal that started the program is closed.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
  process.on('uncaughtException', crashLog.handleUncaughtException)
  process.on('unhandledRejection', crashLog.handleUnhandledRejection)
}

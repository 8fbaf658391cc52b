/*
 * Deals with a copy that was started outside the Applications folder of a Mac. The instance that
 * holds the lock runs `maybeSelfInstallMacOS`, which tries to move the application there and asks
 * about a copy in the way. A launch that was turned away uses `shouldPromptRunningInstall` and
 * then `showQuitRunningInstancePromptDetached`, which leaves the dialog to a system process. Both
 * ways share one set of texts, and a failed move or prompt is logged instead of thrown.
 */
import { spawn } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { DESKTOP_PRODUCT_NAME } from '../window/chat-window'
import { inDialogLanguage } from '../dialog-language'
import type { MacInstall, Platform } from '../platform'

/**
 * `runningDetail` is a list of lines because it is joined in two ways: with line breaks for the
 * platform's dialog, and with AppleScript's `return` for the system's. An empty entry makes a
 * blank line.
 */
const SELF_INSTALL_STRINGS = {
  en: {
    runningTitle: 'Quit Tavro to Install',
    runningDetail: [
      'You are installing Tavro, but Tavro is still',
      'running in the background. Quit Tavro to',
      'continue the installation.',
      '',
      'Closing the window does not quit Tavro. Click the',
      'Tavro menu bar icon and choose "Quit Tavro",',
      'then open this installer again.',
    ],
    conflictTitle: 'Tavro is already installed',
    conflictDetail:
      'A version of Tavro already exists in your Applications folder. Replace it with this one?',
    replace: 'Replace',
    keepBoth: 'Keep Both / Run Here',
    ok: 'OK',
  },
  zh: {
    runningTitle: '安装前请先退出 Tavro',
    runningDetail: [
      '你正在安装 Tavro，但 Tavro 仍在后台运行。',
      '请先退出 Tavro，再继续安装。',
      '',
      '仅关闭窗口不会退出 Tavro。请点击菜单栏的',
      'Tavro 图标，选择「退出 Tavro」，然后重新打开本安装包。',
    ],
    conflictTitle: '已安装 Tavro',
    conflictDetail: '「应用程序」文件夹中已存在一个 Tavro，要用当前版本替换它吗？',
    replace: '替换',
    keepBoth: '保留两者 / 原地运行',
    ok: '好',
  },
  ja: {
    runningTitle: 'インストールの前に Tavro を終了',
    runningDetail: [
      'Tavro をインストールしようとしていますが、',
      'Tavro はバックグラウンドで実行中です。',
      'Tavro を終了してからインストールを続けてください。',
      '',
      'ウインドウを閉じるだけでは終了しません。',
      'メニューバーの Tavro アイコンから「Tavro を終了」を選び、',
      'このインストーラーをもう一度開いてください。',
    ],
    conflictTitle: 'Tavro はすでにインストールされています',
    conflictDetail: 'アプリケーションフォルダにすでに Tavro があります。このバージョンで置き換えますか?',
    replace: '置き換える',
    keepBoth: '両方を残す / このまま実行',
    ok: 'OK',
  },
}

/** The version of the copy in the Applications folder, as far as it can be read. */
function installedAppVersion(applicationsFolder: string): string | undefined {
  try {
    const path = join(applicationsFolder, `${DESKTOP_PRODUCT_NAME}.app/Contents/Info.plist`)
    const info = readFileSync(path, 'utf8')
    // The first key wins. The second is read when the first is absent or blank, since a blank
    // value trims to an empty string and is passed over.
    for (const key of ['CFBundleShortVersionString', 'CFBundleVersion']) {
      const value = new RegExp(`<key>${key}</key>\\s*<string>([^<]*)</string>`).exec(info)?.[1]?.trim()
      if (value) return value
    }
  } catch {
    // There is no copy in the Applications folder.
  }
  return undefined
}

function isOutsideApplications(install: MacInstall): boolean {
  try {
    return !install.isInApplicationsFolder()
  } catch {
    // An unknown location counts as inside the folder, so nothing is moved and nobody is asked.
    return false
  }
}

/** Whether this launch, which the running copy has turned away, is an attempt to install another version over it. */
export function shouldPromptRunningInstall(
  { macInstall, version }: Platform,
  applicationsFolder = '/Applications',
): boolean {
  // A launch from the Applications folder is an ordinary second launch, not an install.
  if (!macInstall || !isOutsideApplications(macInstall)) return false
  // Without a readable installed version this compares undefined with the own version and gives
  // true. An equal version gives false, as there is nothing to replace.
  return installedAppVersion(applicationsFolder) !== version
}

/**
 * `$&` repeats the matched character after a backslash, so `a"b` becomes `"a\"b"`. Unescaped, a
 * quote would end the AppleScript text early.
 */
export function appleScriptString(text: string): string {
  return `"${text.replace(/["\\]/g, '\\$&')}"`
}

/** Asks through the system: a launch that was turned away never gets ready to show a dialog itself, and ends. */
export function showQuitRunningInstancePromptDetached({ macInstall, locale }: Platform) {
  const { runningTitle, runningDetail, ok } = inDialogLanguage(locale, SELF_INSTALL_STRINGS)
  const icon = macInstall && join(macInstall.resourcesFolder, 'icon.icns')
  // The parts form a single command. Two lines of detail come out as `"first" & return &
  // "second"`, and the icon is named only if its file exists.
  const command = [
    `display dialog ${runningDetail.map(appleScriptString).join(' & return & ')}`,
    `with title ${appleScriptString(runningTitle)}`,
    `buttons {${appleScriptString(ok)}} default button ${appleScriptString(ok)}`,
    ...(icon && existsSync(icon) ? [`with icon (POSIX file ${appleScriptString(icon)})`] : []),
  ].join(' ')
  const report = (error: unknown) => console.error('self-install: failed to spawn prompt helper', error)
  try {
    // Detached, without shared streams and unreferenced, the dialog can outlive this process,
    // which quits right afterwards. No shell is involved, so AppleScript's quoting is enough.
    const helper = spawn('/usr/bin/osascript', ['-e', command], { detached: true, stdio: 'ignore' })
    // A program that can't be started is reported through this event, which the `catch` doesn't
    // see. Without a listener the event would be thrown as an uncaught error.
    helper.on('error', report)
    helper.unref()
  } catch (error) {
    report(error)
  }
}

/** True when start-up ends here: the application has moved and starts anew, or it can't while another copy runs. */
export function maybeSelfInstallMacOS({ macInstall, locale, quit }: Platform): boolean {
  if (!macInstall || !isOutsideApplications(macInstall)) return false
  const texts = inDialogLanguage(locale, SELF_INSTALL_STRINGS)
  // Set by `mayReplace` while the move runs. It tells a refusal because of a running copy, which
  // ends the start, from "Keep Both", which doesn't.
  let hasAskedToQuit = false

  // Called by the platform when a copy is in the way. Its result says whether that copy may be
  // replaced.
  function mayReplace(isRunning: boolean): boolean {
    if (!isRunning) {
      const choice = macInstall!.showMessageAndWait({
        type: 'question',
        message: texts.conflictTitle,
        detail: texts.conflictDetail,
        buttons: [texts.replace, texts.keepBoth],
        cancelId: 1,
      })
      // "Replace" is index 0. "Keep Both" and a closed dialog both give 1, and the application
      // then runs where it is.
      return choice === 0
    }
    hasAskedToQuit = true
    macInstall!.showMessageAndWait({
      type: 'info',
      message: texts.runningTitle,
      detail: texts.runningDetail.join('\n'),
      buttons: [texts.ok],
      cancelId: 0,
    })
    return false
  }

  // Stays false if the move throws, so the start goes on in place.
  let hasMoved = false
  try {
    hasMoved = macInstall.moveToApplicationsFolder(mayReplace)
  } catch (error) {
    console.error('self-install: moveToApplicationsFolder failed', error)
  }
  // After a successful move there is no quit here, as the platform starts the moved application
  // itself. With a running copy nothing has moved, so this process has to end on its own.
  if (hasAskedToQuit) quit()
  return hasAskedToQuit || hasMoved
}

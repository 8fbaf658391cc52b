/*
 * Warns the user of an Intel build that runs translated on a Mac with Apple silicon, and offers
 * the matching build. `maybePromptAppleSiliconBuild` goes by the platform's translation flag and
 * by a small JSON file in the user data folder, which remembers the version whose warning was
 * dismissed. Accepting opens the download and quits, while every other outcome lets the start go
 * on.
 */
import { join } from 'node:path'
import { parseUrl } from '../addresses'
import { DESKTOP_PRODUCT_NAME } from '../window/chat-window'
import { inDialogLanguage } from '../dialog-language'
import { readJsonFile, writeJsonFile } from '../json-file'
import type { Platform } from '../platform'

/**
 * One language is picked as a whole, so all of them need the same keys.
 */
const ARCH_CHECK_STRINGS = {
  en: {
    title: 'You are using the Intel version of Tavro',
    reason:
      'This Mac has Apple silicon. The Intel version runs through Rosetta translation, which makes Tavro noticeably slower and uses more battery.',
    withDownload: 'Download the Apple silicon version, open it, and choose "Replace" to switch.',
    withoutDownload: 'Install the Apple silicon (arm64) version of Tavro instead.',
    download: 'Download Apple Silicon Version',
    continue: 'Continue Anyway',
  },
  zh: {
    title: '你正在使用 Intel 版 Tavro',
    reason: '这台 Mac 使用 Apple 芯片。Intel 版需要经过 Rosetta 转译运行，会明显变慢、更耗电。',
    withDownload: '请下载 Apple 芯片版，打开后选择「替换」即可切换。',
    withoutDownload: '请改为安装 Apple 芯片（arm64）版 Tavro。',
    download: '下载 Apple 芯片版',
    continue: '仍然继续',
  },
  ja: {
    title: 'Intel 版の Tavro を使用しています',
    reason:
      'この Mac は Apple シリコンを搭載しています。Intel 版は Rosetta による変換で動作するため、動作が遅くなり、バッテリーの消費も増えます。',
    withDownload: 'Apple シリコン版をダウンロードして開き、「置き換える」を選んで切り替えてください。',
    withoutDownload: '代わりに Apple シリコン（arm64）版の Tavro をインストールしてください。',
    download: 'Apple シリコン版をダウンロード',
    continue: 'このまま続ける',
  },
}

/** The download address of the build for Apple silicon, if the build names a download site. */
function arm64DmgUrl(downloadSite: string, version: string): string | undefined {
  const base = parseUrl(`${downloadSite.replace(/\/$/, '')}/`)
  return base && new URL(`${DESKTOP_PRODUCT_NAME}-${version}-mac-arm64.dmg`, base).href
}

/**
 * The file may hold anything, so the value stays `unknown` and is merely compared with the
 * version.
 */
function dismissedVersion(path: string): unknown {
  try {
    return (readJsonFile(path) as { dismissedVersion?: unknown } | null | undefined)?.dismissedVersion
  } catch {
    // An absent or damaged file counts as no dismissal, and the question is asked.
    return undefined
  }
}

/** Offers the build for Apple silicon if an Intel build runs there. True when the user accepts, and start-up ends. */
export async function maybePromptAppleSiliconBuild(
  platform: Platform,
  downloadSite: string,
): Promise<boolean> {
  const { macInstall, version, locale } = platform
  const dismissal = join(platform.userDataFolder, 'arch-check.json')
  // The dismissal holds for one version, so the next Intel version asks again.
  if (!macInstall?.isTranslated || dismissedVersion(dismissal) === version) return false

  const texts = inDialogLanguage(locale, ARCH_CHECK_STRINGS)
  const url = arm64DmgUrl(downloadSite, version)
  // "Continue" is the last button in both cases, at index 1 beside the download and at index 0
  // alone. Closing the dialog counts as that button.
  const buttons = url ? [texts.download, texts.continue] : [texts.continue]
  const choice = macInstall.showMessageAndWait({
    type: 'warning',
    message: texts.title,
    detail: `${texts.reason}\n\n${url ? texts.withDownload : texts.withoutDownload}`,
    buttons,
    cancelId: buttons.length - 1,
  })
  // The check of `url` matters, because index 0 means "Continue" when there is no download.
  if (url && choice === 0) {
    try {
      await platform.openExternal(url)
    } catch (error) {
      console.error('arch-check: failed to open download URL', error)
      // No dismissal is written on this path, so the next start offers the download again.
      return false
    }
    platform.quit()
    return true
  }
  // A failed write costs no more than a repeated question, so it doesn't stop the start.
  try {
    writeJsonFile(dismissal, { dismissedVersion: version })
  } catch (error) {
    console.error('arch-check: failed to persist dismissal', error)
  }
  return false
}

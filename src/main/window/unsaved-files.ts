import { inDialogLanguage } from '../dialog-language'
import type { AppWindow, MessageBox, Platform } from '../platform'

const TEXTS = {
  en: {
    message: 'You have unsaved files.',
    detail: "Your changes will be lost if you don't save them.",
    buttons: ['Cancel', "Don't save"],
  },
  zh: {
    message: '还有未保存的文件。',
    detail: '如果不保存，更改将会丢失。',
    buttons: ['取消', '不保存'],
  },
  ja: {
    message: '未保存のファイルがあります。',
    detail: '保存しないと変更内容は失われます。',
    buttons: ['キャンセル', '保存しない'],
  },
}
const CANCEL = 0
const DISCARD = 1

export type UnsavedFiles = ReturnType<typeof createUnsavedFiles>

/** Knows whether the page holds file edits that are not saved, and asks before the shell drops them. */
export function createUnsavedFiles(platform: Platform) {
  let holder: AppWindow | undefined
  let asking: Promise<boolean> | undefined

  const question = (): MessageBox => ({
    type: 'warning',
    cancelId: CANCEL,
    ...inDialogLanguage(platform.locale, TEXTS),
  })
  const exist = () => holder !== undefined && !holder.isDestroyed()

  async function ask() {
    // The window may be hidden in the tray, and saving needs it.
    holder?.focus()
    return (await platform.showMessage(question())) === DISCARD
  }

  return {
    exist,
    set(window: AppWindow, hasUnsavedFiles: boolean) {
      holder = hasUnsavedFiles ? window : undefined
    },
    /** True when there is nothing to lose, or the user gives it up. Callers share a question that is open. */
    async mayDiscard(): Promise<boolean> {
      if (!exist()) return true
      asking ??= ask().finally(() => (asking = undefined))
      return await asking
    },
    /** Call it for each new main window. When a quit closes the window, the user has been asked already. */
    attach(window: AppWindow, isQuitting: () => boolean) {
      window.onLoaded(() => (holder = undefined))
      window.onUnloadRefused?.((askAndWait) => isQuitting() || askAndWait(question()) === DISCARD)
    },
  }
}

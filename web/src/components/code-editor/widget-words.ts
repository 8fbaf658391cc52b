import { i18n } from '@/i18n'

const WORD_LISTS: Record<string, () => Promise<unknown>> = {
  zh: () => import('monaco-editor/nls/lang/zh-cn'),
  ja: () => import('monaco-editor/nls/lang/ja'),
}
let language: string | undefined

/**
 * Wraps an import of the editor widget. The widget's menus take their texts as its code starts, so the words are loaded
 * before, and stay those of the first language until the page is loaded anew.
 */
export const afterWidgetWords =
  <Module>(load: () => Promise<Module>) =>
  async () => {
    language ??= i18n.global.locale.value
    await WORD_LISTS[language]?.()
    return load()
  }

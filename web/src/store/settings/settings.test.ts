/*
 * Exercises the settings store against real local storage and the document's root element. Each
 * test starts a page with a fresh Pinia and chosen stored values, then reads the outcome from the
 * store, from storage or from the root. One group runs the pre-paint script too, since it must
 * agree with the store. The language tests replace locale loaders to decide when a download fails.
 */
import { toast } from '@tavro/ui'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { i18n } from '@/i18n'
import { localeLoaders } from '@/i18n/catalogs'
import * as platformUser from '@/lib/platform-user'
import { useUserStore } from '@/store/user'
import prePaint from '../../../public/pre-paint.js?raw'
import { useSettingsStore } from '.'

vi.mock('@tavro/ui', () => ({ toast: { error: vi.fn() } }))

const root = document.documentElement

/**
 * Storage is filled before the store is made, so that its preferences find the values at creation.
 * The new Pinia keeps a store from an earlier test from being handed out again.
 */
function startPage(stored: Record<string, string> = {}) {
  localStorage.clear()
  for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, value)
  setActivePinia(createPinia())
  return useSettingsStore()
}

/** Writes a preference as another window of the application does. */
function writeElsewhere(key: string, newValue: string) {
  localStorage.setItem(key, newValue)
  // A browser sends this event only to the other windows, so a write made in the same window has
  // to announce itself.
  window.dispatchEvent(new StorageEvent('storage', { key, newValue, storageArea: localStorage }))
}

beforeEach(() => {
  localStorage.clear()
  // The root element is shared by the tests, and font variables or a dark class left on it would
  // reach the next one.
  root.removeAttribute('style')
  root.className = ''
  vi.mocked(toast.error).mockClear()
})

describe('what storage holds', () => {
  it('is corrected where it is not allowed, and written back', () => {
    // The sizes fail in two ways: 25 is a number and is lowered to the maximum of 20, while "12px"
    // is no number and falls back to the default of 13.
    const wrong = {
      theme: 'sepia',
      'color-scheme': 'purple',
      'ui-font-size-px': '25',
      'code-font-size-px': '12px',
      'ui-font-family': 'Inter;;Arial',
      'shiki-theme-light': 'dracula',
      'mermaid-theme': 'loud',
      'composer-send-key': 'tab',
    }
    startPage(wrong)
    expect(Object.fromEntries(Object.keys(wrong).map((key) => [key, localStorage.getItem(key)]))).toEqual({
      theme: 'system',
      'color-scheme': 'tavro',
      'ui-font-size-px': '20',
      'code-font-size-px': '13',
      'ui-font-family': 'Inter, Arial',
      'shiki-theme-light': 'github-light',
      'mermaid-theme': 'auto',
      'composer-send-key': 'enter',
    })
    expect(root.dataset.colorScheme).toBe('tavro')
  })

  it('is followed when another window writes it', () => {
    const settings = startPage()
    writeElsewhere('theme', 'dark')
    writeElsewhere('composer-send-key', 'mod-enter')
    writeElsewhere('color-scheme', 'violet')
    expect(settings).toMatchObject({ isDark: true, composerSendKey: 'mod-enter', colorScheme: 'tavro' })
    expect(root.classList.contains('dark')).toBe(true)
  })

  // Text that is no number, zero and negative sizes give the defaults, and so does the empty
  // string, which converts to 0. Others are rounded and then limited: 10.4 becomes 10, which is
  // raised to 12 for the interface and 11 for code.
  it.each([
    ['abc', 16, 13],
    ['0', 16, 13],
    ['-3', 16, 13],
    ['', 16, 13],
    [12.5, 13, 13],
    [10.4, 12, 11],
    [11, 12, 11],
    [25, 20, 20],
  ])('a size of %j becomes %i for the interface and %i for code', (size, ui, code) => {
    const settings = startPage()
    settings.setUiFontSizePx(size)
    settings.setCodeFontSizePx(size)
    expect(settings).toMatchObject({ uiFontSizePx: ui, codeFontSizePx: code })
  })
})

it.each([
  ['dark', false, true],
  ['light', true, false],
  ['system', true, true],
  [undefined, false, false],
])('paints the first frame as the store will: theme %s, dark system %s', (theme, systemIsDark, isDark) => {
  // A real EventTarget, so that listeners can be added to the result as to a real media query
  // list.
  vi.spyOn(window, 'matchMedia').mockImplementation(
    (query) => Object.assign(new EventTarget(), { matches: systemIsDark, media: query }) as MediaQueryList,
  )
  const stored = { ...(theme && { theme }), 'color-scheme': 'ocean' }
  const shown = () => [root.classList.contains('dark'), root.dataset.colorScheme]
  for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, value)
  // Runs the script's text before this test makes a store, so the first check sees the script's
  // work alone.
  new Function(prePaint)()
  expect(shown()).toEqual([isDark, 'ocean'])
  startPage(stored)
  expect(shown()).toEqual([isDark, 'ocean'])
})

it('leaves the style sheet alone where nothing was chosen', () => {
  const settings = startPage()
  const variable = (name: string) => root.style.getPropertyValue(name)
  settings.setUiFontSizePx(17)
  settings.setCodeFontFamily('Menlo')
  expect(variable('--tavro-ui-font-size')).toBe('17px')
  expect(variable('--font-mono')).toMatch(/^"Menlo", /)
  expect(variable('--font-sans')).toBe('')

  // 16 is the default, so the variable set to 17px above must go again, not become 16px.
  settings.setUiFontSizePx(16)
  settings.setCodeFontFamily('default')
  expect(variable('--tavro-ui-font-size')).toBe('')
  expect(variable('--font-mono')).toBe('')
})

describe('the language', () => {
  it('is the last one picked, whichever arrives first, and only its failure is told', async () => {
    const settings = startPage({ language: 'en' })
    // The promise's executor replaces this at once, which lets the test fail the download after
    // the second pick has finished.
    let failJapanese = (_error: Error) => {}
    vi.spyOn(localeLoaders, 'ja').mockReturnValueOnce(new Promise((_, reject) => (failJapanese = reject)))
    vi.spyOn(console, 'error').mockReturnValue()

    const first = settings.setLanguage('ja')
    await settings.setLanguage('zh')
    failJapanese(new Error('offline'))
    // Resolves despite the failed download, because setLanguage catches the error itself.
    await first
    expect([settings.language, localStorage.getItem('language'), root.lang]).toEqual(['zh', 'zh', 'zh'])
    expect(i18n.global.locale.value).toBe('zh')
    expect(toast.error).not.toHaveBeenCalled()

    vi.spyOn(localeLoaders, 'ja').mockRejectedValueOnce(new Error('offline'))
    await settings.setLanguage('ja')
    expect(toast.error).toHaveBeenCalledOnce()
    expect(settings.language).toBe('zh')

    // The rejection above was set for one call, so this pick reaches the real loader.
    await settings.setLanguage('ja') // picked again, it is downloaded again
    expect(root.lang).toBe('ja')
  })

  it('is told to the server for a signed-in person only', async () => {
    const save = vi.spyOn(platformUser, 'updatePlatformUserLocale').mockResolvedValue()
    const settings = startPage({ language: 'en' })
    await settings.setLanguage('zh')
    expect(save).not.toHaveBeenCalled()
    // The id is what marks a person as signed in; the earlier pick of "zh" was made without one
    // and is not sent later.
    useUserStore().patchUserInfo({ id: 'u1' })
    await settings.setLanguage('en')
    expect(save).toHaveBeenCalledExactlyOnceWith('en')
  })
})

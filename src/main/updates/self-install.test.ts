/*
 * Tests what a Mac does early in its start: moving into the Applications folder, telling an
 * attempted install from an ordinary second launch, quoting for AppleScript and offering the build
 * for Apple silicon. `mac` supplies a fake platform that answers its dialogs with a fixed button
 * and can have a copy in the way. The tests then compare the returned decision with the recorded
 * dialogs, exits and opened addresses. Real files are used for the installed version and the
 * remembered dismissal.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { maybePromptAppleSiliconBuild } from './native-build'
import type { MacInstall } from '../platform'
import { fakePlatform } from '../platform/platform.fixtures'
import { appleScriptString, maybeSelfInstallMacOS, shouldPromptRunningInstall } from './self-install'
import { temporaryFolder } from '../temporary-folder.fixtures'

interface Mac extends Partial<MacInstall> {
  /** A copy in the Applications folder. */
  conflict?: 'idle' | 'running'
  /**
   * The index of the button that is pressed in every dialog, 0 unless given.
   */
  answer?: number
}

/** A Mac on which the application was started from a disk image. */
function mac({ conflict, answer = 0, ...overrides }: Mac = {}) {
  const showMessageAndWait = vi.fn<MacInstall['showMessageAndWait']>(() => answer)
  const openExternal = vi.fn(async () => {})
  const macInstall: MacInstall = {
    isTranslated: false,
    resourcesFolder: '/nowhere',
    isInApplicationsFolder: () => false,
    // Without a conflict the move succeeds and asks nothing. With one, the result is whatever the
    // callback of the code under test decides.
    moveToApplicationsFolder: (mayReplace) => !conflict || mayReplace(conflict === 'running'),
    showMessageAndWait,
    ...overrides,
  }
  return { ...fakePlatform({ macInstall, openExternal }), showMessageAndWait, openExternal }
}

// `ends` is the returned value, `quits` the number of exits and `asks` the title of the first
// dialog. A successful move ends the start without a quit, while a running copy needs one.
it.each([
  { from: 'a disk image', options: {}, ends: true, quits: 0, asks: undefined },
  {
    from: 'the Applications folder',
    options: { isInApplicationsFolder: () => true },
    ends: false,
    quits: 0,
    asks: undefined,
  },
  {
    from: 'a place that macOS does not name',
    options: {
      // When the location can't be found out, the application counts as installed and starts where
      // it is.
      isInApplicationsFolder: () => {
        throw new Error('no idea')
      },
    },
    ends: false,
    quits: 0,
    asks: undefined,
  },
  {
    from: 'an image, replacing',
    options: { conflict: 'idle' as const },
    ends: true,
    quits: 0,
    asks: 'Tavro is already installed',
  },
  {
    from: 'an image, keeping both',
    options: { conflict: 'idle' as const, answer: 1 },
    ends: false,
    quits: 0,
    asks: 'Tavro is already installed',
  },
  {
    from: 'an image while the installed copy runs',
    options: { conflict: 'running' as const },
    ends: true,
    quits: 1,
    asks: 'Quit Tavro to Install',
  },
])('started from $from: start-up ends here is $ends', ({ options, ends, quits, asks }) => {
  const { platform, exits, showMessageAndWait } = mac(options)
  expect(maybeSelfInstallMacOS(platform)).toBe(ends)
  expect(exits).toHaveLength(quits)
  // No dialog leaves no first call, so `message` is undefined and matches `asks: undefined`.
  expect(showMessageAndWait.mock.calls[0]?.[0].message).toBe(asks)
})

it('starts in place when the move fails', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { platform } = mac({
    // A move that throws is logged, and the user still gets a running application.
    moveToApplicationsFolder() {
      throw new Error('read-only')
    },
  })
  expect(maybeSelfInstallMacOS(platform)).toBe(false)
})

// The fake platform runs version 1.2.3. Blanks around the installed version don't matter, and
// having no readable copy counts as a different version.
it.each([
  ['1.2.3', false],
  [' 1.2.3 ', false],
  ['1.2.2', true],
  [undefined, true],
])('takes a launch beside an installed version %j for an attempt to install: %s', (installed, expected) => {
  const applications = temporaryFolder()
  if (installed) {
    const contents = join(applications, 'Tavro.app/Contents')
    mkdirSync(contents, { recursive: true })
    const key = '<key>CFBundleShortVersionString</key>'
    // The line break and tab between key and value are part of the test, since the pattern that
    // reads the file has to allow for them.
    writeFileSync(join(contents, 'Info.plist'), `<plist><dict>${key}\n\t<string>${installed}</string>`)
  }
  expect(shouldPromptRunningInstall(mac().platform, applications)).toBe(expected)
})

it('quotes a text for AppleScript', () => {
  // The text itself is `choose "Quit \ Tavro"`. Both quotes and the backslash gain one backslash
  // each, and the whole is put in quotes.
  expect(appleScriptString('choose "Quit \\ Tavro"')).toBe('"choose \\"Quit \\\\ Tavro\\""')
})

const SITE = 'https://downloads.example/tavro'

it('offers the build for Apple silicon until somebody goes on with this version', async () => {
  // Button 1 is "Continue Anyway", because the site is known and the download takes index 0.
  const { platform, openExternal, showMessageAndWait } = mac({ isTranslated: true, answer: 1 })
  expect(await maybePromptAppleSiliconBuild(platform, SITE)).toBe(false)
  const file = readFileSync(join(platform.userDataFolder, 'arch-check.json'), 'utf8')
  expect(file).toBe('{"dismissedVersion":"1.2.3"}')
  await maybePromptAppleSiliconBuild(platform, SITE)
  expect(showMessageAndWait).toHaveBeenCalledOnce()
  // The file names 1.2.3, so 1.3.0 doesn't match it and brings the second dialog.
  await maybePromptAppleSiliconBuild({ ...platform, version: '1.3.0' }, SITE)
  expect(showMessageAndWait).toHaveBeenCalledTimes(2)
  expect(openExternal).not.toHaveBeenCalled()
})

it('opens the download and quits, or goes on and asks again when it does not open', async () => {
  const { platform, openExternal, exits } = mac({ isTranslated: true })
  expect(await maybePromptAppleSiliconBuild(platform, SITE)).toBe(true)
  // The site has no slash at its end, and its last segment `tavro` must survive all the same.
  expect(openExternal).toHaveBeenCalledWith(`${SITE}/Tavro-1.2.3-mac-arm64.dmg`)
  expect(exits).toEqual([0])

  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Rejects a single time. The third call asks again and succeeds, which shows that the failure
  // wasn't saved as a dismissal.
  openExternal.mockRejectedValueOnce(new Error('no browser'))
  expect(await maybePromptAppleSiliconBuild(platform, SITE)).toBe(false)
  expect(await maybePromptAppleSiliconBuild(platform, SITE)).toBe(true)
})

it('names no download that the build does not know', async () => {
  // The answer is again button 0, but with no download that button is "Continue Anyway", so the
  // result is false.
  const { platform, showMessageAndWait, openExternal } = mac({ isTranslated: true })
  expect(await maybePromptAppleSiliconBuild(platform, '')).toBe(false)
  expect(showMessageAndWait.mock.calls[0]?.[0].buttons).toEqual(['Continue Anyway'])
  expect(openExternal).not.toHaveBeenCalled()
})

/** Tabs of terminals, browsers, the bot's desktop and schedules. */
import { defaultBrowserAddress, tryParseLocalhostHref } from '@/utils/browser-address'
import {
  activateTab,
  isTabOf,
  removeTab,
  type TabTarget,
  updateTabTarget,
  type WorkbenchTab,
} from '@/workbench'
import type { Commit } from './commit'
import type { LayoutState } from './layout-state'
import type { OpenTab } from './open-tabs'
import type { TabPermissions } from './permissions'
import type { Persistence } from './persistence'

const displayOf = (address: string) =>
  tryParseLocalhostHref(address.trim() || defaultBrowserAddress())?.display
const scheduleTitle = (title: string | null | undefined) => title?.trim() || undefined

export function createToolTabs(
  { workbench, isMobile, activeBotId }: LayoutState,
  { allocateTab }: Persistence,
  { commitWorkbench }: Commit,
  { isKindAllowed }: TabPermissions,
  openTab: OpenTab,
) {
  /** The window's bot, if the user may open such tabs of it. */
  const botFor = (kind: TabTarget['kind']) => (isKindAllowed(kind) ? activeBotId() : null)

  const tabsOf = (kind: TabTarget['kind']) =>
    Object.values(workbench.value.tabs).filter((tab) => isTabOf(tab, kind))

  /** Activates an open tab of the kind. Only in the compact shell, which shows one tab at a time. */
  function focusExisting(kind: TabTarget['kind']): boolean {
    const [existing] = isMobile.value ? tabsOf(kind) : []
    if (existing) commitWorkbench(activateTab(workbench.value, existing.id))
    return existing !== undefined
  }

  function newTerminalTab(botId: string): WorkbenchTab {
    const { id, number } = allocateTab(botId, 'terminal')
    return { id, pinned: false, target: { kind: 'terminal', instance: number } }
  }

  function newBrowserTab(botId: string, address: string, customTitle = false): WorkbenchTab {
    const { id, number } = allocateTab(botId, 'browser')
    return { id, pinned: false, target: { kind: 'browser', instance: number, address, customTitle } }
  }

  function openTerminal(groupId?: string | null) {
    const botId = botFor('terminal')
    if (botId && !focusExisting('terminal')) openTab(newTerminalTab(botId), { groupId })
  }

  function openBrowser(groupId?: string | null) {
    const botId = botFor('browser')
    if (botId && !focusExisting('browser')) {
      openTab(newBrowserTab(botId, defaultBrowserAddress()), { groupId })
    }
  }

  /** Opens an address of the bot's own computer; returns false for any other. */
  function openBrowserAt(address: string, groupId?: string | null): boolean {
    const botId = botFor('browser')
    const display = displayOf(address)
    if (!botId || !display) return false
    const shows = ({ target }: WorkbenchTab) =>
      target.kind === 'browser' && displayOf(target.address) === display
    const open = tabsOf('browser').find(shows)
    if (!open) return openTab(newBrowserTab(botId, display, true), { groupId })
    commitWorkbench(activateTab(workbench.value, open.id))
    return true
  }

  /** There is one desktop, hence one tab. */
  function openDisplay(groupId?: string | null) {
    if (!botFor('display')) return
    const [first, ...others] = tabsOf('display')
    if (!first) {
      openTab({ id: 'display:1', pinned: false, target: { kind: 'display' } }, { groupId })
      return
    }
    const alone = others.reduce((state, { id }) => removeTab(state, id), workbench.value)
    commitWorkbench(activateTab(alone, first.id))
  }

  /** Opens a schedule; without an id, a new one. */
  function openSchedule(scheduleId?: string | null, title?: string | null, groupId?: string | null) {
    const botId = botFor('schedule')
    if (!botId) return
    const customTitle = scheduleTitle(title)
    const shows = ({ target }: WorkbenchTab) => target.kind === 'schedule' && target.scheduleId === scheduleId
    const id = scheduleId
      ? (tabsOf('schedule').find(shows)?.id ?? `schedule:${scheduleId}`)
      : allocateTab(botId, 'schedule').id
    const state = workbench.value
    if (state.tabs[id]) {
      commitWorkbench(activateTab(customTitle ? withScheduleTitle(id, customTitle) : state, id))
    } else {
      const target = { kind: 'schedule', ...(scheduleId && { scheduleId }), customTitle } as const
      openTab({ id, pinned: false, target }, { groupId })
    }
  }

  const withScheduleTitle = (tabId: string, customTitle: string | undefined) =>
    updateTabTarget(workbench.value, tabId, (target) =>
      target.kind === 'schedule' && target.customTitle !== customTitle ? { ...target, customTitle } : target,
    )

  function updateScheduleTitle(tabId: string, title: string | null) {
    if (activeBotId()) commitWorkbench(withScheduleTitle(tabId, scheduleTitle(title)))
  }

  /** Turns the tab in which a schedule was created into that schedule's tab. */
  function adoptSchedule(tabId: string, scheduleId: string, title?: string) {
    if (!activeBotId()) return
    commitWorkbench(
      updateTabTarget(workbench.value, tabId, (target) =>
        target.kind === 'schedule' ? { ...target, scheduleId, customTitle: scheduleTitle(title) } : target,
      ),
    )
  }

  function updateTerminalTitle(tabId: string, title: string | null) {
    const shellTitle = title?.trim()
    if (!activeBotId() || !shellTitle) return
    commitWorkbench(
      updateTabTarget(workbench.value, tabId, (target) =>
        target.kind === 'terminal' && target.shellTitle !== shellTitle ? { ...target, shellTitle } : target,
      ),
    )
  }

  function updateBrowserAddress(tabId: string, address: string) {
    if (!activeBotId()) return
    commitWorkbench(
      updateTabTarget(workbench.value, tabId, (target) => {
        if (target.kind !== 'browser') return target
        const customTitle = address ? true : target.customTitle
        const isSame = target.address === address && target.customTitle === customTitle
        return isSame ? target : { ...target, address, customTitle }
      }),
    )
  }

  return {
    newTerminalTab,
    newBrowserTab,
    openTerminal,
    openBrowser,
    openBrowserAt,
    openDisplay,
    openSchedule,
    adoptSchedule,
    updateScheduleTitle,
    updateTerminalTitle,
    updateBrowserAddress,
  }
}

export type ToolTabs = ReturnType<typeof createToolTabs>

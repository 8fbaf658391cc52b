/** Which background tasks of a pane are out of sight, for the pill that leads to them. */
import { computed, inject, type InjectionKey, onScopeDispose, provide, shallowReactive, watch } from 'vue'
import { latestOutputLine } from '@/store/chat-list.utils'
import {
  type BgTaskBeacon,
  computeBgTaskPill,
  isBackgroundTaskActive,
} from '@/store/chat/runtime/background-tasks'
import type { BackgroundTask } from '@/store/chat/types'
import { prefersReducedMotion } from '@/utils/environment'

const DONE_LINGER_MS = 4000

export type BgTaskBeacons = ReturnType<typeof createBgTaskBeacons>
const beaconsKey: InjectionKey<BgTaskBeacons> = Symbol('bg-task-beacon')

export function createBgTaskBeacons() {
  const records = shallowReactive(new Map<string, BgTaskBeacon>())
  const lingering = new Map<string, ReturnType<typeof setTimeout>>()
  /** Several views can show one task: the call that started it, and the rows that report on it. */
  const views = new Map<string, Map<symbol, BgTaskBeacon>>()

  function stopLingering(taskId: string) {
    clearTimeout(lingering.get(taskId))
    lingering.delete(taskId)
  }
  function remove(taskId: string) {
    stopLingering(taskId)
    records.delete(taskId)
  }
  function upsert(beacon: BgTaskBeacon) {
    const { taskId, phase } = beacon
    const known = records.get(taskId)
    if (phase === 'done' && !known) return
    records.set(taskId, beacon)
    if (phase !== 'done') stopLingering(taskId)
    else if (known?.phase === 'active') lingering.set(taskId, setTimeout(remove, DONE_LINGER_MS, taskId))
  }

  /** What one view says of a task; nothing when the view is gone. A task is in sight while any of its views is. */
  function report(view: symbol, taskId: string, beacon?: BgTaskBeacon) {
    const reports = views.get(taskId) ?? new Map<symbol, BgTaskBeacon>()
    if (beacon) reports.set(view, beacon)
    else reports.delete(view)
    const all = [...reports.values()]
    const latest = beacon ?? all.at(-1)
    if (!latest) {
      views.delete(taskId)
      return remove(taskId)
    }
    views.set(taskId, reports)
    upsert({ ...latest, visible: all.some(({ visible }) => visible) })
  }

  return {
    upsert,
    remove,
    report,
    pill: computed(() => computeBgTaskPill([...records.values()])),
    scrollToOffscreen() {
      const hidden = [...records.values()].filter(({ visible }) => !visible)
      const first = hidden.find(({ phase }) => phase === 'active') ?? hidden[0]
      first?.scrollIntoView()
    },
    cleanup() {
      for (const taskId of records.keys()) remove(taskId)
      views.clear()
    },
  }
}

export function provideBgTaskBeacons(): BgTaskBeacons {
  const beacons = createBgTaskBeacons()
  provide(beaconsKey, beacons)
  onScopeDispose(beacons.cleanup)
  return beacons
}

/** Tells the pane of the tasks that an element shows. It watches nothing until one of them is at work. */
export function useBgTaskBeacons(element: () => Element | null, tasks: () => readonly BackgroundTask[]) {
  const beacons = inject(beaconsKey, undefined)
  if (!beacons) return
  const view = Symbol('view')
  let reported: string[] = []
  let observer: IntersectionObserver | undefined
  let observed: Element | null = null
  let visible = true

  const scrollIntoView = () =>
    element()?.scrollIntoView({ block: 'center', behavior: prefersReducedMotion() ? 'instant' : 'smooth' })

  function reportAll(shown: readonly BackgroundTask[]) {
    const ids = shown.map(({ taskId }) => taskId)
    for (const taskId of reported) if (!ids.includes(taskId)) beacons?.report(view, taskId)
    reported = ids
    for (const task of shown) {
      const phase = isBackgroundTaskActive(task) ? 'active' : 'done'
      const latestLine = latestOutputLine(task.outputTail)
      beacons?.report(view, task.taskId, { taskId: task.taskId, phase, visible, latestLine, scrollIntoView })
    }
  }

  watch(
    [element, () => tasks().map((task) => ({ ...task }))],
    ([shownIn, shown]) => {
      if (!observer && !shown.some(isBackgroundTaskActive)) return
      observer ??= new IntersectionObserver((entries) => {
        visible = entries.at(-1)?.isIntersecting ?? visible
        reportAll(tasks())
      })
      if (shownIn !== observed) {
        observer.disconnect()
        if (shownIn) observer.observe(shownIn)
        observed = shownIn
      }
      reportAll(shown)
    },
    { immediate: true, flush: 'post' },
  )
  onScopeDispose(() => {
    observer?.disconnect()
    reportAll([])
  })
}

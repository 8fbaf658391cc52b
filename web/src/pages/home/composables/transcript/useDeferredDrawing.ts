import { inject, type InjectionKey, onScopeDispose, queuePostFlushCb, type Ref, ref, watch } from 'vue'

/** Drawing a turn takes some milliseconds: an idle moment must have room for it. */
const IDLE_ROOM_MS = 12

/** Whether the run of turns around is near. */
export const IS_RUN_NEAR: InjectionKey<Readonly<Ref<boolean>>> = Symbol('isRunNear')

interface Waiting {
  place: Readonly<Ref<HTMLElement | null>>
  height: number
  draw: () => void
}
/** The turns that are not drawn yet, oldest first. */
const waiting = new Set<Waiting>()
const near = new Set<Waiting>()
let arrived: Waiting[] = []
let frame = 0
let isIdleDrawing = false

/**
 * A long transcript appears with its end, in the same step in which it is mounted. The rest of it is there as empty
 * places, which are filled when the reader comes near their run, or when there is time. A place that is filled in view
 * gets its height only there, and pushes away what is read.
 */
export function useDeferredDrawing(place: Readonly<Ref<HTMLElement | null>>, height: number) {
  const isDrawn = ref(false)
  const isNear = inject(IS_RUN_NEAR, ref(true))

  const turn: Waiting = {
    place,
    height,
    draw() {
      forget()
      isDrawn.value = true
    },
  }
  function forget() {
    waiting.delete(turn)
    near.delete(turn)
  }
  onScopeDispose(forget)

  waiting.add(turn)
  if (arrived.push(turn) === 1) queuePostFlushCb(drawLatest)
  watch(
    isNear,
    (isClose) => {
      if (!isClose) near.delete(turn)
      else if (!isDrawn.value) near.add(turn)
      frame ||= requestAnimationFrame(drawNearest)
    },
    { immediate: true },
  )
  return { isDrawn, isNear }
}

function drawLatest() {
  // Messages arrive in all panes that show the chat, and each pane needs its own end of them.
  const rooms = new Map<Element | null | undefined, number>()
  for (const turn of arrived.reverse()) {
    const pane = turn.place.value?.closest('[data-slot=scroll-area-viewport]')
    const room = rooms.get(pane) ?? window.innerHeight * 1.5
    if (room <= 0) continue
    rooms.set(pane, room - turn.height)
    turn.draw()
  }
  arrived = []
  drawInIdleTime()
}

/** Draws one turn in each frame: turns that fly by must not hold up fast scrolling. */
function drawNearest() {
  frame = 0
  const middle = window.innerHeight / 2
  const distance = ({ place }: Waiting) => {
    const { top = 0, bottom = 0 } = place.value?.getBoundingClientRect() ?? {}
    return Math.max(top - middle, middle - bottom)
  }
  const [nearest] = Array.from(near, (turn) => ({ turn, away: distance(turn) })).sort(
    (a, b) => a.away - b.away,
  )
  if (!nearest) return
  nearest.turn.draw()
  frame = requestAnimationFrame(drawNearest)
}

function drawInIdleTime() {
  if (isIdleDrawing || waiting.size === 0) return
  isIdleDrawing = true
  const next = (room: number) => {
    isIdleDrawing = false
    if (room >= IDLE_ROOM_MS) [...waiting].at(-1)?.draw()
    drawInIdleTime()
  }
  // Not every browser reports when it is idle.
  if (typeof requestIdleCallback === 'function') requestIdleCallback((idle) => next(idle.timeRemaining()))
  else setTimeout(() => next(Infinity), 50)
}

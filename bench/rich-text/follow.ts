/**
 * Shows a text as if it were being written, 4,000 characters a second, and measures long tasks and frames meanwhile.
 */
export async function follow(text: string, show: (text: string, isWhole: boolean) => void) {
  const page = document.documentElement
  // Keeps the end of the text in view, as the page has to scroll whenever the body grows.
  const growth = new ResizeObserver(() => page.scrollTo(0, page.scrollHeight))
  growth.observe(document.body)
  let longTasks = 0
  const tasks = new PerformanceObserver((list) => (longTasks += list.getEntries().length))
  tasks.observe({ type: 'longtask' })
  const frames: number[] = []
  let frame = requestAnimationFrame(function next(time) {
    frames.push(time)
    frame = requestAnimationFrame(next)
  })

  const start = performance.now()
  for (let length = 0; length < text.length;) {
    await new Promise((resolve) => setTimeout(resolve, 5))
    // The length follows the clock, not the number of steps, so a busy page gets larger pieces
    // instead of a slower text: after 12 ms it is 40 characters, after 50 ms 200.
    length = Math.min(text.length, Math.floor((performance.now() - start) / 5) * 20)
    show(text.slice(0, length), length === text.length)
  }

  cancelAnimationFrame(frame)
  growth.disconnect()
  tasks.disconnect()
  // Each gap is a frame's time less that of the frame before; the sorted gaps then give the 95th
  // percentile.
  const gaps = frames.slice(1).map((time, index) => time - frames[index]!)
  return { longTasks, frameGap: gaps.sort((a, b) => a - b)[Math.floor(gaps.length * 0.95)]! }
}

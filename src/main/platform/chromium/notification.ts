import type { Page } from 'playwright-core'

/**
 * Shows a notification in the page's name. Answers a function that closes it. The browser demands the page's permission
 * for both, which `withPermission` grants for the moment.
 */
export function showNotification(
  page: Page,
  { title, body }: { title: string; body: string },
  onClick: () => void,
  withPermission: <Result>(act: () => Promise<Result>) => Promise<Result>,
): () => void {
  const shown = withPermission(() =>
    page.evaluateHandle(
      ([text, options]) =>
        new Promise<Notification>((resolve, reject) => {
          const notification = new Notification(text, options)
          notification.onshow = () => resolve(notification)
          notification.onerror = reject
          setTimeout(reject, 2000, new Error('no notifications here'))
        }),
      [title, { body }] as const,
    ),
  )

  async function close() {
    const notification = await shown
    await withPermission(() => notification.evaluate((target) => target.close()))
  }

  async function waitForClick() {
    const notification = await shown
    await notification.evaluate((target) => new Promise((resolve) => (target.onclick = resolve)))
    onClick()
    await close()
  }

  waitForClick().catch(() => {}) // The page has gone.
  return () => void close().catch(() => {})
}

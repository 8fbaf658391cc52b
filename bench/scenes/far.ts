/** How long the way from the address to the first reply is when the server isn't next door. */
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'
import { openSignedIn } from '../../tests/support/browser'
import { browser, composer, control, type Scene, server } from './stage'

/** Carries everything to the server and back, each way with this delay. */
async function openLine(delayMs: number) {
  const line = createServer((near) => {
    const far = connect(Number(new URL(server.url).port), 'localhost')
    // One delay serves both directions of a connection and is read anew for each chunk, so the
    // answer to a request travels at that request's pace.
    let delay = delayMs
    // Closing waits as long as the data does; otherwise it would overtake chunks that are still on
    // their way. The empty error handler keeps a broken connection from ending the process.
    const carry = (from: Socket, to: Socket) =>
      from
        .on('data', (data) => setTimeout(() => to.write(data), delay))
        .on('close', () => setTimeout(() => to.destroy(), delay))
        .on('error', () => {})
    // The desktop's window has the page's own files.
    near.on('data', (data) => (delay = /^GET \/(?!api)/.test(data.toString('latin1', 0, 9)) ? 0 : delayMs))
    // This must come after the listener above: listeners run in order, so the delay is set before
    // the same chunk is sent on. `GET /logo` goes at once, while `GET /api/` or a POST waits.
    carry(near, far)
    carry(far, near)
  })
  await new Promise<void>((listening) => line.listen(0, 'localhost', listening))
  return { url: `http://localhost:${(line.address() as AddressInfo).port}`, close: () => line.close() }
}

async function firstMessage(delayMs: number) {
  await control('pace', { factor: 0 })
  const line = await openLine(delayMs)
  // Signing in goes over the line too, but before the clock starts. The blank page then ends that
  // visit, so the next navigation is a full load.
  const page = await openSignedIn(browser, { ...server, url: line.url }, { path: '/bot/mira' })
  await page.goto('about:blank')
  const start = performance.now()
  const since = () => performance.now() - start
  await page.goto(`${line.url}/bot/mira`, { waitUntil: 'commit' })
  await composer(page).fill('Is the berth free?')
  // All three times count from the same start, so each includes the one before. Filling waits for
  // the field to appear, and the click below for the button to be enabled.
  const fieldMs = since()
  await page.locator('.send-button:enabled').click()
  const sentMs = since()
  await page.locator('[data-role=assistant] [data-slot=message-actions]:not([inert])').waitFor()
  const replyMs = since()
  line.close()
  return { fieldMs, sentMs, replyMs }
}

export const farScenes: Record<string, Scene> = {
  far: {
    title: 'from the address to a first message and its reply, 300 ms each way',
    play: () => firstMessage(300),
    baseline: { is: 'beside the server', play: () => firstMessage(0) },
  },
}

import type { BrowserContext, CDPSession, Frame, Page } from 'playwright-core'
import type { Navigation } from '..'

type Decide = (navigation: Omit<Navigation, 'preventDefault'>) => 'go' | 'stay'

/**
 * Asks `decide` before each navigation of the page and its frames; a refused one leaves the document as it is. Only
 * requests for documents are held up: calls and streams pass untouched.
 */
export async function guardNavigations(
  context: BrowserContext,
  page: Page,
  main: CDPSession,
  decide: Decide,
) {
  await watch(main, page.mainFrame(), decide)
  // A frame without a web address (`srcdoc`, `blob:`) runs in a process of its own, and needs its own session.
  page.on('framenavigated', (frame) => {
    if (frame === page.mainFrame() || /^https?:/.test(frame.url())) return
    context
      .newCDPSession(frame)
      .then((session) => watch(session, frame, decide))
      .catch(() => {}) // The frame shares its parent's session, or has gone.
  })
}

async function watch(session: CDPSession, root: Frame, decide: Decide) {
  const pathTo = await followFrames(session)
  const isMain = root.parentFrame() === null
  session.on('Fetch.requestPaused', ({ requestId, request, frameId }) => {
    const path = pathTo(frameId)
    const [frameUrl, ...parents] = isMain ? path.slice(0, -1) : path
    const answer =
      isDownload(request) ||
      decide({
        url: request.url + (request.urlFragment ?? ''),
        isMainFrame: isMain && path.length === 1,
        frameUrl,
        ancestorUrls: [...parents, ...ancestorsOf(root)],
      }) === 'go'
        ? session.send('Fetch.continueRequest', { requestId })
        : session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    answer.catch(() => {}) // The frame has gone, and its request with it.
  })
  await session.send('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }] })
}

/** A request for a document accepts HTML; that of a download names no type. */
const isDownload = ({ headers }: { headers: Record<string, string> }) =>
  !headers.Accept?.includes('text/html')

interface FrameTree {
  frame: { id: string; url: string; parentId?: string }
  childFrames?: FrameTree[]
}

/**
 * Answers a function that gives the addresses from a frame up to the topmost one of the session. They are kept here,
 * since the browser tells nothing about a frame whose navigation waits for an answer.
 */
async function followFrames(session: CDPSession) {
  const frames = new Map<string, { url: string; parentId?: string }>()
  const add = ({ frame, childFrames = [] }: FrameTree) => {
    frames.set(frame.id, frame)
    childFrames.forEach(add)
  }
  session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
    frames.set(frameId, { url: '', parentId: parentFrameId })
  })
  session.on('Page.frameNavigated', ({ frame }) => frames.set(frame.id, frame))
  session.on('Page.frameDetached', ({ frameId, reason }) => {
    if (reason === 'remove') frames.delete(frameId)
  })
  await session.send('Page.enable')
  add((await session.send('Page.getFrameTree')).frameTree)

  return (frameId: string) => {
    const urls: string[] = []
    for (let frame = frames.get(frameId); frame; frame = frames.get(frame.parentId ?? ''))
      urls.push(frame.url)
    return urls
  }
}

/** The addresses from the frame's parent up to, not including, the main frame. */
function ancestorsOf(frame: Frame): string[] {
  const urls: string[] = []
  for (let parent = frame.parentFrame(); parent?.parentFrame(); parent = parent.parentFrame()) {
    urls.push(parent.url())
  }
  return urls
}

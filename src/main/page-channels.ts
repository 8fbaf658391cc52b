import type { RequestChannel, RequestChannels } from '../shared/bridge'
import type { AppWindow, PageSender, Platform } from './platform'
import { assertTrustedIpcSender, type RendererTrustOptions } from './renderer-trust'

/** The arguments come from the page: check each before use. */
type PageRequestHandler<Name extends RequestChannel> = (
  window: AppWindow,
  ...args: unknown[]
) => ReturnType<RequestChannels[Name]> | Promise<ReturnType<RequestChannels[Name]>>

export type PageChannels = ReturnType<typeof createPageChannels>

/** The only way from the page into the shell. Every request has to pass `assertTrustedRenderer`. */
export function createPageChannels(
  platform: Platform,
  chatWindow: () => AppWindow | undefined,
  trust: RendererTrustOptions,
) {
  /** Answers the sender's window; throws unless the sender is the page in the main window. */
  function assertTrustedRenderer({ window, frame }: PageSender): AppWindow {
    const main = chatWindow()
    assertTrustedIpcSender(
      {
        hasChatWindow: main !== undefined,
        isChatWindowSender: main !== undefined && window === main,
        hasSenderFrame: frame !== undefined,
        isMainFrame: frame?.isMainFrame === true,
        senderUrl: frame?.url ?? '',
      },
      trust,
    )
    return window!
  }

  return {
    handle<Name extends RequestChannel>(channel: Name, handler: PageRequestHandler<Name>) {
      platform.handleRequest(channel, async (sender, ...args) => {
        const window = assertTrustedRenderer(sender)
        return await handler(window, ...args)
      })
    },
  }
}

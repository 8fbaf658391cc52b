/** The whole WebRTC negotiation is one request: the offer goes out with its candidates, and the answer comes back. */
import {
  deleteBotsByBotIdContainerDisplaySessionsBySessionId,
  postBotsByBotIdContainerDisplayWebrtcOffer,
} from '@tavro/sdk'
import { getPublicOrigin } from '@/lib/api-client'
import { withErrorResponse } from '@/lib/api-error'

const ICE_GATHERING_LIMIT_MS = 3000

export function deleteSession(botId: string, sessionId: string | undefined) {
  if (!sessionId) return
  const path = { bot_id: botId, session_id: sessionId }
  // A failure does no harm: the server also ends a session whose peer has gone.
  deleteBotsByBotIdContainerDisplaySessionsBySessionId({ path }).catch(() => {})
}

/** Waits for the candidates. Ends early on abort, and after the limit with the candidates that there are. */
function waitForIceGatheringComplete(peer: RTCPeerConnection, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(finish, ICE_GATHERING_LIMIT_MS)
    function finish() {
      clearTimeout(timer)
      peer.removeEventListener('icegatheringstatechange', check)
      signal.removeEventListener('abort', finish)
      resolve()
    }
    function check() {
      if (signal.aborted || peer.iceGatheringState === 'complete') finish()
    }
    peer.addEventListener('icegatheringstatechange', check)
    signal.addEventListener('abort', finish)
    check()
  })
}

export interface Offer {
  botId: string
  peer: RTCPeerConnection
  /** The session of the link that was cut, if this one replaces it. */
  sessionId: string
  signal: AbortSignal
}

/** Resolves to the id of the server's session. A session whose answer can't be used is deleted again. */
export async function exchangeOffer({ botId, peer, sessionId, signal }: Offer): Promise<string> {
  await peer.setLocalDescription(await peer.createOffer())
  await waitForIceGatheringComplete(peer, signal)
  signal.throwIfAborted()
  const offer = peer.localDescription
  if (!offer?.sdp) throw new Error('local WebRTC offer is unavailable')

  const { data: answer, response } = await postBotsByBotIdContainerDisplayWebrtcOffer({
    path: { bot_id: botId },
    body: {
      type: offer.type,
      sdp: offer.sdp,
      session_id: sessionId || undefined,
      // The page's own host won't do: in the desktop window it is a made-up name.
      candidate_host: new URL(getPublicOrigin()).hostname,
    },
    signal,
    throwOnError: true,
  })
  try {
    if (!answer.sdp) throw withErrorResponse(new Error('display WebRTC answer is empty'), response)
    signal.throwIfAborted()
    await peer.setRemoteDescription({ type: 'answer', sdp: answer.sdp })
    return answer.session_id ?? ''
  } catch (error) {
    deleteSession(botId, answer.session_id)
    throw error
  }
}

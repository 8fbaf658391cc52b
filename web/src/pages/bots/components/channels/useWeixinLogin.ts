import { postBotsByBotIdChannelWeixinQrPoll, postBotsByBotIdChannelWeixinQrStart } from '@tavro/sdk'
import { onScopeDispose, reactive, ref, shallowRef } from 'vue'
import { createGeneration } from '@/utils/generation'

export const QR_SIZE = 208
const POLL_MS = 1500
const UNKNOWN_STATUS_POLL_MS = 2000
const FAILED_POLL_MS = 3000

async function drawQrCode(content: string): Promise<string> {
  const { default: qrcode } = await import('qrcode')
  return qrcode.toDataURL(content, { width: QR_SIZE, margin: 1 })
}

/** Connects a WeChat account: gets a QR code, and polls until the phone has confirmed it or the code is spent. */
export function useWeixinLogin(botId: string, onConnected: () => void) {
  const request = { path: { bot_id: botId }, throwOnError: true } as const
  const view = ref<'idle' | 'showing' | 'success' | 'error'>('idle')
  const isStarting = ref(false)
  const image = ref('')
  const status = ref('')
  const wasNumberRejected = ref(false)
  const failure = shallowRef<unknown>()

  const attempts = createGeneration()
  let nextPoll: { qr_code: string; poll_host?: string; verify_code?: string } = { qr_code: '' }
  let timer: ReturnType<typeof setTimeout> | undefined

  function reset() {
    attempts.advance()
    clearTimeout(timer)
    isStarting.value = false
    image.value = ''
    status.value = ''
    wasNumberRejected.value = false
  }
  onScopeDispose(reset)

  function pollIn(ms: number) {
    timer = setTimeout(pollOnce, ms)
  }

  async function pollOnce() {
    const isCurrent = attempts.begin()
    // A failed poll is repeated silently: the server ends the attempt by letting the code expire.
    const { data } = await postBotsByBotIdChannelWeixinQrPoll({ path: request.path, body: nextPoll })
    if (!isCurrent()) return
    if (!data) return pollIn(FAILED_POLL_MS)
    status.value = data.status ?? ''
    nextPoll.poll_host = data.poll_host || nextPoll.poll_host
    switch (data.status) {
      case 'confirmed':
      case 'already_bound':
        view.value = 'success'
        return onConnected()
      case 'need_verify_code':
        wasNumberRejected.value = !!nextPoll.verify_code
        nextPoll.verify_code = undefined
        return
      case 'expired':
      case 'verify_code_blocked':
        return
      case 'scanned':
        wasNumberRejected.value = false
        nextPoll.verify_code = undefined
        return pollIn(POLL_MS)
      default:
        return pollIn(data.status === 'wait' ? POLL_MS : UNKNOWN_STATUS_POLL_MS)
    }
  }

  async function startLogin() {
    reset()
    const isCurrent = attempts.begin()
    isStarting.value = true
    try {
      const { data } = await postBotsByBotIdChannelWeixinQrStart({ ...request, body: {} })
      // Without a code in the answer, drawing fails and the error shows.
      const drawn = await drawQrCode(data.qr_code_url || data.qr_code || '')
      if (!isCurrent()) return
      nextPoll = { qr_code: data.qr_code ?? '' }
      image.value = drawn
      view.value = 'showing'
      void pollOnce()
    } catch (error) {
      if (!isCurrent()) return
      failure.value = error
      view.value = 'error'
    }
    isStarting.value = false
  }

  function submitVerifyCode(number: string) {
    if (!number || status.value !== 'need_verify_code') return
    nextPoll.verify_code = number
    status.value = 'scanned'
    void pollOnce()
  }

  function cancel() {
    reset()
    view.value = 'idle'
  }

  return reactive({
    view,
    isStarting,
    image,
    status,
    wasNumberRejected,
    failure,
    startLogin,
    submitVerifyCode,
    cancel,
  })
}

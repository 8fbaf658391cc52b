/** Google's one-tap prompt: its client script is loaded when a page first asks for the prompt. */
const GIS_SCRIPT_SRC = 'https://accounts.google.com/gsi/client'

type GoogleIdentity = {
  initialize(options: {
    client_id: string
    nonce: string
    callback: (answer: { credential?: string }) => void
    auto_select: boolean
    cancel_on_tap_outside: boolean
    context: 'signin'
    itp_support: boolean
    use_fedcm_for_prompt: boolean
  }): void
  prompt(): void
  cancel(): void
}
type GoogleWindow = Window & { google?: { accounts?: { id?: GoogleIdentity } } }

export type OneTapOptions = { clientId: string; nonce: string; onCredential: (credential: string) => void }

let scriptPromise: Promise<GoogleIdentity> | undefined

const loadedIdentity = () => (window as GoogleWindow).google?.accounts?.id

export function loadGis(): Promise<GoogleIdentity> {
  const loaded = loadedIdentity()
  if (loaded) return Promise.resolve(loaded)
  scriptPromise ??= addScript().catch((error: unknown) => {
    scriptPromise = undefined // so that the next call tries again
    throw error
  })
  return scriptPromise
}

function addScript(): Promise<GoogleIdentity> {
  return new Promise((resolve, reject) => {
    const script = document.createElement('script')
    script.src = GIS_SCRIPT_SRC
    script.async = true
    script.defer = true
    script.onload = () => {
      const identity = loadedIdentity()
      if (identity) resolve(identity)
      else reject(new Error('Google Identity Services did not initialize'))
    }
    script.onerror = () => reject(new Error('Failed to load Google Identity Services'))
    document.head.append(script)
  })
}

/** Shows the prompt once its script is there; the returned function takes it back. */
export function showGoogleOneTap({ clientId, nonce, onCredential }: OneTapOptions): () => void {
  let cancelled = false
  let shown: GoogleIdentity | undefined
  loadGis()
    .then((identity) => {
      if (cancelled) return
      identity.initialize({
        client_id: clientId,
        nonce,
        callback: ({ credential }) => {
          if (credential) onCredential(credential)
        },
        auto_select: false,
        cancel_on_tap_outside: false,
        context: 'signin',
        itp_support: true,
        use_fedcm_for_prompt: true,
      })
      shown = identity
      identity.prompt()
    })
    // A failure does no harm: the page has a button that leads to the same sign-in.
    .catch(() => {})
  return () => {
    cancelled = true
    shown?.cancel()
  }
}

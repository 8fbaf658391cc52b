/** The sign-in form as a state machine: password or mailed code first, second factor last. */
import { useIntervalFn } from '@vueuse/core'
import { computed, onScopeDispose, ref, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { apiErrorReason, apiErrorStatus } from '@/lib/api-error'
import {
  loginWithPassword,
  sendLoginEmailCode,
  verifyLoginEmailCode,
  verifyLoginMfa,
} from '@/store/auth/auth-api'
import { pastedEmail } from '@/utils/pasted-text'
import { serverLocale } from '@/lib/platform-user'
import { useAfterSignIn } from './after-sign-in'
import { acceptedFields, clearFailure, reportFailure, showFailure } from './failures'
import { focusLoginField } from './focus-field'

export type SignInStep = 'identifier' | 'password' | 'code' | 'mfa' | 'notice'
export type NoticeKind = 'closed' | 'pending'

/**
 * Both the mailed code and the second-factor code have this length. A shorter one is ignored, and
 * reaching it submits the form by itself.
 */
export const CODE_LENGTH = 6
const DEFAULT_RESEND_COOLDOWN = 60
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/
/**
 * These refusals are final for now, so they lead to the notice step instead of an error that
 * invites another try.
 */
const NOTICE_OF_REASON: Record<string, NoticeKind> = {
  REGISTRATION_DISABLED: 'closed',
  ACCOUNT_PENDING_APPROVAL: 'pending',
}

export type SignIn = ReturnType<typeof useSignIn>

export function useSignIn() {
  const { t, locale } = useI18n()
  const { exiting, exitClass, continueAfterAuth } = useAfterSignIn()

  const step = ref<SignInStep>('identifier')
  const loginMethod = ref<'email' | 'password'>('email')
  const noticeKind = ref<NoticeKind>()
  const identifier = ref('')
  const password = ref('')
  const code = ref('')
  const mfaCode = ref('')
  // Not reactive and not returned, since only the request for the second factor needs it. startMfa
  // sets it and backToIdentifier drops it.
  let mfaToken = ''
  const loading = ref(false)
  /** The provider to which the user has been sent. */
  const oauthLoadingProvider = ref<string>()
  const busy = computed(() => loading.value || oauthLoadingProvider.value !== undefined)

  const isPasswordLogin = computed(() => loginMethod.value === 'password')
  const address = computed(() => pastedEmail(identifier.value))
  // A password login takes any text that is not empty, whereas a mailed code needs something
  // shaped like an address.
  const canContinue = computed(
    () => !busy.value && (isPasswordLogin.value ? address.value !== '' : EMAIL.test(address.value)),
  )
  const canSubmitPassword = computed(() => !loading.value && password.value !== '')

  /** Runs one request at a time, and ignores any other meanwhile. */
  async function exclusively(work: () => Promise<unknown>) {
    // The check and the flag run before the first await, so two quick calls cannot both get
    // through. The second is dropped, not queued.
    if (loading.value) return
    loading.value = true
    clearFailure()
    try {
      await work()
    } finally {
      // Also runs when the work throws; otherwise the form would stay locked.
      loading.value = false
    }
  }

  /** The server has accepted the sign-in, but what follows has failed. */
  let isAccepted = false

  async function followUp() {
    // Cleared before the attempt, so only a failure reported during this one can set it again.
    isAccepted = false
    await continueAfterAuth({
      reportTimezone: true,
      onFailure(failure) {
        // After a 401 the session does not hold, so the next submit must sign in afresh. With any
        // other status, or none at all, only the follow-up is repeated.
        isAccepted = apiErrorStatus(failure) !== 401
        reportFailure(failure, 'auth.loginFailed')
      },
    })
  }

  /** After an accepted sign-in, a retry repeats only what failed, since a code works only once. */
  const submit = (enter: () => Promise<unknown>) => exclusively(isAccepted ? followUp : enter)

  async function onContinue() {
    if (!canContinue.value) return
    // The mailed code has no step in between: onSendCode moves on to the code step itself once the
    // request went well.
    if (!isPasswordLogin.value) return onSendCode()
    password.value = ''
    step.value = 'password'
    await focusLoginField('password')
  }

  const onPasswordLogin = () =>
    submit(async () => {
      if (!address.value || !password.value) {
        showFailure(t('auth.invalidCredentials'), undefined, t('auth.retryHint'))
        return
      }
      try {
        await finish(await acceptedFields(loginWithPassword(address.value, password.value)))
      } catch (failure) {
        // A closed registration or a pending approval has its own step, so no error is reported
        // and the password field gets no focus.
        if (showNoticeFor(failure)) return
        // Suggest to check the input only if the server has refused it.
        const refused = [400, 401].includes(apiErrorStatus(failure) ?? 0)
        reportFailure(failure, 'auth.loginFailed', refused ? t('auth.retryHint') : undefined)
        void focusLoginField('password', refused)
      }
    })

  const onSendCode = () =>
    exclusively(async () => {
      // Checked again because onResend comes here without passing through canContinue.
      if (!EMAIL.test(address.value)) {
        showFailure(t('auth.unified.invalidEmail'))
        return
      }
      // Stays undefined when the server finds the request too frequent, so that the default
      // cooldown applies below.
      let wait: unknown
      try {
        const send = sendLoginEmailCode(address.value, serverLocale(locale.value))
        wait = (await acceptedFields(send)).resend_after
      } catch (failure) {
        const reason = apiErrorReason(failure)
        // If the server sends no code so soon again, the former one is still valid.
        if (reason !== 'LOGIN_CODE_SEND_TOO_FREQUENT') {
          if (reason === 'INVALID_ARGUMENT') {
            showFailure(t('auth.unified.invalidEmail'), failure)
          } else {
            reportFailure(failure, 'auth.unified.sendFailed')
          }
          // Leaves the user on the present step, with the cooldown untouched.
          return
        }
      }
      // A resend_after of 30 gives 30 seconds; 0, a missing value or the text "30" gives the
      // default of 60.
      startResendCooldown(typeof wait === 'number' && wait > 0 ? wait : DEFAULT_RESEND_COOLDOWN)
      code.value = ''
      step.value = 'code'
    })

  /** Any other failure says nothing about the code, which can be sent again. */
  const isRefusal = (failure: unknown) => (apiErrorStatus(failure) ?? 500) < 500

  const onVerifyCode = () =>
    submit(async () => {
      if (code.value.length < CODE_LENGTH) return
      try {
        await finish(await acceptedFields(verifyLoginEmailCode(address.value, code.value)))
      } catch (failure) {
        // Emptying the field lets the next full entry submit itself again. After a 503 or a lost
        // connection the code stays, and as its value does not change, the watcher does not fire:
        // onVerifyCode must be called for another try.
        if (isRefusal(failure)) code.value = ''
        if (!showNoticeFor(failure)) reportFailure(failure, 'auth.loginFailed')
      }
    })

  const onVerifyMfa = () =>
    submit(async () => {
      if (mfaCode.value.length < CODE_LENGTH) return
      try {
        await acceptedFields(verifyLoginMfa(mfaToken, mfaCode.value))
        // Still within the same exclusive run, so no other request can slip in between. Its own
        // failures are reported through onFailure.
        await followUp()
      } catch (failure) {
        if (isRefusal(failure)) mfaCode.value = ''
        if (!showNoticeFor(failure)) reportFailure(failure, 'auth.loginFailed')
      }
    })

  // Decides what follows accepted credentials: first the second factor, then the notice for a
  // pending account, and only otherwise the way into the workspace.
  async function finish({ mfa_required: required, mfa_token: token, user }: Record<string, unknown>) {
    if (required === true && typeof token === 'string' && token) return startMfa(token)
    if ((user as { status?: unknown } | undefined)?.status === 'USER_STATUS_PENDING_APPROVAL') {
      return showNotice('pending')
    }
    await followUp()
  }

  /** The token is empty where the server knows the half signed-in user by a cookie. */
  function startMfa(token: string) {
    mfaToken = token
    mfaCode.value = ''
    step.value = 'mfa'
  }

  function showNotice(kind: NoticeKind) {
    noticeKind.value = kind
    step.value = 'notice'
    code.value = ''
  }

  // Returns true if it has shown a notice, which tells the caller not to report the failure as
  // well.
  function showNoticeFor(failure: unknown): boolean {
    const kind = NOTICE_OF_REASON[apiErrorReason(failure) ?? '']
    if (kind) showNotice(kind)
    return kind !== undefined
  }

  function backToIdentifier() {
    // The answer to a running request would still change the step after the user had gone back.
    if (loading.value) return
    // Without this, signing in with another account would skip its credentials and only repeat the
    // follow-up of the former one.
    isAccepted = false
    step.value = 'identifier'
    noticeKind.value = undefined
    password.value = ''
    code.value = ''
    mfaCode.value = ''
    mfaToken = ''
  }

  // The toast of the last try must not lie over the workspace.
  onScopeDispose(clearFailure)

  const resendCooldown = ref(0)
  const countdown = useIntervalFn(
    () => {
      // One tick is one second; the interval stops itself at zero, and startResendCooldown sets it
      // going again.
      resendCooldown.value -= 1
      if (resendCooldown.value <= 0) countdown.pause()
    },
    1000,
    { immediate: false },
  )
  function startResendCooldown(seconds: number) {
    // Rounded up, so 12.3 seconds count down from 13 and a resend is not offered too early.
    resendCooldown.value = Math.ceil(seconds)
    countdown.resume()
  }
  const onResend = async () => {
    if (resendCooldown.value <= 0) await onSendCode()
  }

  // Submits once the last character is in. Emptying the field also fires this, but fails the
  // length check, and the step check keeps a code set elsewhere from being sent.
  watch(code, (typed) => {
    if (step.value === 'code' && typed.length === CODE_LENGTH) void onVerifyCode()
  })
  watch(mfaCode, (typed) => {
    if (step.value === 'mfa' && typed.length === CODE_LENGTH) void onVerifyMfa()
  })

  // The lock and the step changes are handed out too, so that other ways to sign in, such as the
  // redirect in useStart, share them with the form.
  return {
    step,
    loginMethod,
    isPasswordLogin,
    noticeKind,
    identifier,
    address,
    password,
    code,
    mfaCode,
    loading,
    oauthLoadingProvider,
    busy,
    exiting,
    exitClass,
    canContinue,
    canSubmitPassword,
    resendCooldown,
    exclusively,
    continueAfterAuth,
    onContinue,
    onPasswordLogin,
    onVerifyCode,
    onVerifyMfa,
    onResend,
    startMfa,
    showNotice,
    showNoticeFor,
    backToIdentifier,
  }
}

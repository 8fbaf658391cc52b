/*
 * Serves the sign-in routes of the control plane: public settings, password, mailed code, second
 * factor and logout. The routes are open, since whoever calls them may have no session yet. The
 * password and mailed-code paths both end in `signIn`, and `signedIn` turns its result into a
 * reply. When that result is not done, the client gets a token and has to go on to
 * `/auth/verify-mfa` for the session cookies. The commands at the end let a test change the
 * settings and read the current codes, working on the same state as the routes.
 */
import { SESSION_COOKIE } from '../core/call'
import { Failure } from '../core/failure'
import { json } from '../core/reply'
import { controlPlane, get, post } from '../core/route'
import type { State } from '../core/state'
import { closeSession, findUser } from '../world/accounts'
import {
  accountFor,
  clearedSession,
  isPassword,
  lastCode,
  secondFactorUser,
  sendCode,
  sessionCookies,
  type SignIn,
  signIn,
  type SignInSettings,
  signInSettings,
  takeCode,
} from '../world/signin'
import { totpCode, totpMatches } from '../world/totp'

const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/

/** Six digits can be guessed in time, so codes work only where a test has chosen them as the way to sign in. */
function refuseUnlessCodesAreOn(state: State) {
  // The settings are read on each call, so a change by command counts from the next request.
  if (signInSettings(state).login_method !== 'email') throw new Failure(404, 'NOT_FOUND')
}

/**
 * The cookies go out in both cases, and `more` is merged into the body whether or not a second
 * factor is still due.
 */
function signedIn(result: SignIn, more: object = {}) {
  const headers = { 'Set-Cookie': result.cookies }
  if (result.kind === 'done') return json(more, 200, headers)
  return json({ ...more, mfa_required: true, mfa_token: result.token }, 200, headers)
}

export default controlPlane(
  get('/auth/config', { open: true }, ({ state }) => ({ login_method: signInSettings(state).login_method })),
  get('/auth/oauth-providers', { open: true }, ({ state }) => ({
    providers: signInSettings(state).providers.map((provider) => ({ provider })),
  })),

  post('/auth/login', { open: true }, (call) => {
    const { email, username, password } = call.body<{ email?: string; username?: string; password: string }>(
      'password',
    )
    // An email wins over a username when both are sent.
    const user = findUser(call.state, email ?? username ?? '')
    // An unknown user and a wrong password give the same error, so the reply does not tell which
    // accounts exist.
    if (!user || !isPassword(call.state, password)) throw new Failure(401, 'INVALID_CREDENTIALS')
    return signedIn(signIn(call.state, user))
  }),

  post('/auth/email-code/send', { open: true }, (call) => {
    refuseUnlessCodesAreOn(call.state)
    // Trimmed and lowercased as in the verify route; both must do the same, or the code would be
    // kept under another address than the one looked up.
    const email = call.body<{ email: string }>('email').email.trim().toLowerCase()
    if (!EMAIL.test(email)) throw new Failure(400, 'INVALID_ARGUMENT', { field: 'email' })
    sendCode(call.state, email)
    return { resend_after: signInSettings(call.state).resend_after }
  }),

  post('/auth/email-code/verify', { open: true }, (call) => {
    refuseUnlessCodesAreOn(call.state)
    const { email, code } = call.body<{ email: string; code: string }>('email', 'code')
    // The result is not used, so only a throw from here keeps the request from reaching the
    // account below.
    takeCode(call.state, email.trim().toLowerCase(), code)
    const user = accountFor(call.state, email.trim().toLowerCase())
    const account = { user: { id: user.id, email: user.email, status: user.status } }
    // A newly registered user learns of the waiting list by the status, without a session.
    if (user.status === 'USER_STATUS_PENDING_APPROVAL') return account
    return signedIn(signIn(call.state, user), account)
  }),

  post('/auth/verify-mfa', { open: true }, (call) => {
    const { mfa_token, totp_code } = call.body<{ mfa_token?: string; totp_code: string }>('totp_code')
    const pending = secondFactorUser(call.state, {
      given: mfa_token ?? '',
      readCookie: (name) => call.cookie(name),
    })
    const secret = pending?.user.totpSecret
    // No pending sign-in, no secret and a wrong code share one error. `finish` runs only after a
    // match.
    if (!pending || !secret || !totpMatches(secret, totp_code)) throw new Failure(400, 'MFA_INVALID_CODE')
    pending.finish()
    return json({}, 200, { 'Set-Cookie': sessionCookies(call.state, pending.user.id) })
  }),

  post('/auth/logout', { open: true }, (call) => {
    closeSession(call.state, call.cookie(SESSION_COOKIE))
    return json({}, 200, { 'Set-Cookie': clearedSession })
  }),
)

export const commands = {
  /** Changes the sign-in: `login_method`, `registration`, `providers`, `one_tap`, `resend_after`. */
  'sign-in-settings': (args: Partial<SignInSettings>, state: State) =>
    Object.assign(signInSettings(state), args),
  /** The codes that `user` would read in mail and authenticator app. */
  codes: ({ user: name = '' }: { user?: string }, state: State) => {
    // A name without a user is taken as the address itself, because a code can be sent before the
    // account exists.
    const user = findUser(state, name)
    return {
      email_code: lastCode(state, user?.email ?? name),
      totp_code: user?.totpSecret && totpCode(user.totpSecret),
    }
  },
}

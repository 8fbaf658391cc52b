import { randomInt, randomUUID, timingSafeEqual } from 'node:crypto'
import { SESSION_COOKIE } from '../core/call'
import { Failure } from '../core/failure'
import { liveSlice, type State } from '../core/state'
import { findUser, openSession, type User, users } from './accounts'

const SECOND_FACTOR_COOKIE = 'tavro_second_factor'
const SECOND_FACTOR_MS = 10 * 60_000

export interface SignInSettings {
  login_method: 'password' | 'email'
  /** What an unknown address gets: an account, an account that waits for approval, or a refusal. */
  registration: 'open' | 'approval' | 'closed'
  providers: string[]
  one_tap: boolean
  resend_after: number
}

export const signInSettings = liveSlice<SignInSettings>(() => ({
  login_method: 'password',
  registration: 'open',
  providers: ['google', 'github', 'microsoft'],
  one_tap: false,
  resend_after: 30,
}))

const secondFactors = liveSlice(() => new Map<string, { userId: string; expiresAt: number }>())

export const cookie = (name: string, value: string, seconds: number) =>
  `${name}=${value}; Path=/; HttpOnly; SameSite=Lax; Max-Age=${seconds}`

export const clearedSession = [cookie(SESSION_COOKIE, '', 0), cookie(SECOND_FACTOR_COOKIE, '', 0)]

export function isPassword({ options }: State, typed: string) {
  const [given, wanted] = [Buffer.from(typed), Buffer.from(options.password)]
  return given.length === wanted.length && timingSafeEqual(given, wanted)
}

export function refuseUnlessActive(user: User) {
  if (user.status === 'USER_STATUS_PENDING_APPROVAL') throw new Failure(403, 'ACCOUNT_PENDING_APPROVAL')
  if (user.status === 'USER_STATUS_INACTIVE') throw new Failure(403, 'USER_INACTIVE')
}

export type SignIn =
  { kind: 'done'; cookies: string[] } | { kind: 'second-factor'; token: string; cookies: string[] }

/** Signs in a user whose password, code or provider has already been checked. */
export function signIn(state: State, user: User): SignIn {
  refuseUnlessActive(user)
  if (!user.totpSecret) return { kind: 'done', cookies: sessionCookies(state, user.id) }
  const token = randomUUID()
  secondFactors(state).set(token, { userId: user.id, expiresAt: Date.now() + SECOND_FACTOR_MS })
  // Provider sign-ins come back without a token, so the browser keeps it as well.
  return {
    kind: 'second-factor',
    token,
    cookies: [cookie(SECOND_FACTOR_COOKIE, token, SECOND_FACTOR_MS / 1000)],
  }
}

export function sessionCookies(state: State, userId: string) {
  return [
    cookie(SESSION_COOKIE, openSession(state, userId), 30 * 24 * 3600),
    cookie(SECOND_FACTOR_COOKIE, '', 0),
  ]
}

/** The user who still owes the second factor, by the token from the body or from the cookie. */
export function secondFactorUser(
  state: State,
  tokens: { given: string; readCookie: (name: string) => string },
) {
  const token = tokens.given || tokens.readCookie(SECOND_FACTOR_COOKIE)
  const pending = secondFactors(state).get(token)
  const user = pending && pending.expiresAt > Date.now() ? users(state).get(pending.userId) : undefined
  return user && { user, finish: () => secondFactors(state).delete(token) }
}

const emailCodes = liveSlice(() => new Map<string, { code: string; sentAt: number; attempts: number }>())
const CODE_MS = 10 * 60_000
const CODE_ATTEMPTS = 5

/** Makes a sign-in code. It is written to the log, since this server sends no mail. */
export function sendCode(state: State, email: string) {
  const { resend_after: wait } = signInSettings(state)
  const last = emailCodes(state).get(email)
  if (last && Date.now() - last.sentAt < wait * 1000) throw new Failure(429, 'LOGIN_CODE_SEND_TOO_FREQUENT')
  const code = String(randomInt(1_000_000)).padStart(6, '0')
  emailCodes(state).set(email, { code, sentAt: Date.now(), attempts: 0 })
  state.log(`Sign-in code for ${email}: ${code}`)
}

export const lastCode = (state: State, email: string) => emailCodes(state).get(email)?.code

/** A code works once, for ten minutes, and is gone after five wrong guesses. */
export function takeCode(state: State, email: string, code: string) {
  const sent = emailCodes(state).get(email)
  const good = sent && sent.code === code && Date.now() - sent.sentAt < CODE_MS
  if (good || (sent && ++sent.attempts >= CODE_ATTEMPTS)) emailCodes(state).delete(email)
  if (!good) throw new Failure(400, 'LOGIN_CODE_INVALID')
}

/** The account of an address that was proven by a code or a provider; a new one where registration allows it. */
export function accountFor(state: State, email: string): User {
  const known = findUser(state, email)
  if (known) return known
  const { registration } = signInSettings(state)
  if (registration === 'closed') throw new Failure(403, 'REGISTRATION_DISABLED')
  const username = email.replace(/@.*/, '')
  const user: User = {
    id: randomUUID(),
    username,
    email,
    displayName: username,
    avatarUrl: '',
    timezone: 'UTC',
    locale: 'en-US',
    status: registration === 'approval' ? 'USER_STATUS_PENDING_APPROVAL' : 'USER_STATUS_ACTIVE',
    teamCreationAllowed: true,
  }
  users(state).set(user.id, user)
  return user
}

import { randomBytes } from 'node:crypto'
import { liveSlice, slice, type State } from '../core/state'

export interface User {
  id: string
  username: string
  email: string
  displayName: string
  avatarUrl: string
  timezone: string
  locale: string
  status: 'USER_STATUS_ACTIVE' | 'USER_STATUS_PENDING_APPROVAL' | 'USER_STATUS_INACTIVE'
  teamCreationAllowed: boolean
  /** Base32 secret of the authenticator app; without one, no second factor is asked for. */
  totpSecret?: string
}

const SESSION_MS = 30 * 24 * 3600_000
const TICKET_MS = 60_000

export const people = {
  elena: '0b6f1c52-5d0e-4c0a-9f0e-3a1f5b7c1001',
  tomas: '0b6f1c52-5d0e-4c0a-9f0e-3a1f5b7c1002',
  amara: '0b6f1c52-5d0e-4c0a-9f0e-3a1f5b7c1003',
  kenji: '0b6f1c52-5d0e-4c0a-9f0e-3a1f5b7c1004',
  nora: '0b6f1c52-5d0e-4c0a-9f0e-3a1f5b7c1005',
  idris: '0b6f1c52-5d0e-4c0a-9f0e-3a1f5b7c1006',
  priya: '0b6f1c52-5d0e-4c0a-9f0e-3a1f5b7c1007',
  jonas: '0b6f1c52-5d0e-4c0a-9f0e-3a1f5b7c1008',
  marta: '0b6f1c52-5d0e-4c0a-9f0e-3a1f5b7c1020',
} as const

function person(id: string, displayName: string, username: string, more: Partial<User> = {}): User {
  return {
    id,
    username,
    email: `${username}@northwind.test`,
    displayName,
    avatarUrl: '',
    timezone: 'UTC',
    locale: 'en-US',
    status: 'USER_STATUS_ACTIVE',
    teamCreationAllowed: true,
    ...more,
  }
}

export const users = slice<Map<string, User>>(
  'users',
  () =>
    new Map(
      [
        person(people.elena, 'Elena Krüger', 'elena', { timezone: 'Europe/Berlin' }),
        person(people.tomas, 'Tomás Silva', 'tomas', {
          timezone: 'Europe/Lisbon',
          teamCreationAllowed: false,
        }),
        // Signs in with a second factor.
        person(people.amara, 'Amara Okafor', 'amara', { totpSecret: 'NB2W45DFOIZA3LKPTAVR' }),
        // Belongs to no team: one may create a team, one may not.
        person(people.kenji, '森 健司', 'kenji', { timezone: 'Asia/Tokyo', locale: 'ja-JP' }),
        person(people.nora, 'Nora Lind', 'nora', { teamCreationAllowed: false }),
        // Member, and owner, of a team that is still being set up.
        person(people.idris, 'Idris Bello', 'idris', { teamCreationAllowed: false }),
        person(people.priya, 'Priya Raman', 'priya', { timezone: 'Asia/Kolkata' }),
        person(people.jonas, 'Jonas Weber', 'jonas', { status: 'USER_STATUS_PENDING_APPROVAL' }),
        // Owns a team that is free, one that is past due and one that is changing plan.
        person(people.marta, 'Marta Nowak', 'marta'),
      ].map((user) => [user.id, user]),
    ),
)

type Session = { userId: string; expiresAt: number }

const sessions = slice('sign-ins', () => new Map<string, Session>())

const tickets = liveSlice(() => new Map<string, { userId: string; teamId: string; expiresAt: number }>())

const randomToken = () => randomBytes(24).toString('base64url')

export function findUser(state: State, identifier: string): User | undefined {
  const wanted = identifier.trim().toLowerCase()
  return [...users(state).values()].find(({ email, username }) => email === wanted || username === wanted)
}

/** Starts a session; its token goes into the cookie. */
export function openSession(state: State, userId: string): string {
  const token = randomToken()
  sessions(state).set(token, { userId, expiresAt: Date.now() + SESSION_MS })
  return token
}

export function closeSession(state: State, token: string) {
  sessions(state).delete(token)
}

/** Ends the sessions of one user, or of everybody. */
export function expireSessions(state: State, userId?: string) {
  for (const [token, session] of sessions(state)) {
    if (!userId || session.userId === userId) sessions(state).delete(token)
  }
}

export function sessionUserId(state: State, token: string): string | undefined {
  const session = sessions(state).get(token)
  const isOpen = session && session.expiresAt > Date.now() && users(state).has(session.userId)
  return isOpen ? session.userId : undefined
}

export function issueTicket(state: State, userId: string, teamId: string): string {
  const ticket = randomToken()
  tickets(state).set(ticket, { userId, teamId, expiresAt: Date.now() + TICKET_MS })
  return ticket
}

/** A ticket opens one WebSocket: taking it uses it up. */
export function takeTicket(state: State, ticket: string) {
  const found = tickets(state).get(ticket)
  tickets(state).delete(ticket)
  return found && found.expiresAt > Date.now() ? found : undefined
}

/** Control-plane calls on one team: members, invitations, the invite link, ownership, seats and the runtime. */
import { asList, asRecord, firstText } from '@/utils/records'
import { jsonBody, PlatformApiError, platformJson, platformJsonOrNull, startReadLimit } from './platform-api'

/**
 * Compare these with the result of normalizeTeamRole, not with a role as the server sent it, which
 * may be spelled otherwise.
 */
export const TEAM_ROLE_OWNER = 'TEAM_ROLE_OWNER'
export const TEAM_ROLE_ADMIN = 'TEAM_ROLE_ADMIN'
export const TEAM_ROLE_MEMBER = 'TEAM_ROLE_MEMBER'
export const TEAM_ROLE_UNSPECIFIED = 'TEAM_ROLE_UNSPECIFIED'
export type TeamRole =
  typeof TEAM_ROLE_OWNER | typeof TEAM_ROLE_ADMIN | typeof TEAM_ROLE_MEMBER | typeof TEAM_ROLE_UNSPECIFIED

/** Where the invitation page keeps a pending invitation across sign-in. */
export const INVITE_TOKEN_STORAGE_KEY = 'tavro.invite_token'

export type TeamMember = {
  team_id: string
  user_id: string
  /**
   * The server's own text, which need not be a TeamRole. Pass it through normalizeTeamRole before
   * comparing it.
   */
  role: string
  joined_at: string
  display_name: string
  avatar_url: string
  username: string
  email: string
}
export type TeamInvitation = {
  invitation_id: string
  team_id: string
  email: string
  status: string
  expires_at: string
  created_at: string
}
export type TeamInviteLink = {
  invite_link_id: string
  team_id: string
  status: string
  expires_at: string
  created_at: string
  invite_token: string
  /**
   * Undefined when the server sent no number, so that an unknown count can be told from a link
   * used 0 times.
   */
  usage_count?: number
  last_used_at: string
}
export type TeamRuntimeStatus = { status?: string; request_id?: string; trace_id?: string }

/**
 * Takes a role in any case, with or without a prefix: `admin` becomes `ADMIN` and equals the name,
 * while `TEAM_ROLE_ADMIN` ends with `_ADMIN`, so both give TEAM_ROLE_ADMIN. Whatever matches no
 * name becomes TEAM_ROLE_UNSPECIFIED rather than an error.
 */
export function normalizeTeamRole(role: unknown): TeamRole {
  const text = firstText(role).toUpperCase()
  // The underscore keeps a longer word from matching: `COOWNER` is no owner, though `CO_OWNER` is
  // one.
  const is = (name: string) => text === name || text.endsWith(`_${name}`)
  if (is('OWNER')) return TEAM_ROLE_OWNER
  if (is('ADMIN')) return TEAM_ROLE_ADMIN
  return is('MEMBER') ? TEAM_ROLE_MEMBER : TEAM_ROLE_UNSPECIFIED
}

/**
 * Takes a raw role as well as a normalized one. An unknown role counts as unspecified and
 * therefore may not manage the team.
 */
export const canManageTeamRole = (role: unknown) =>
  [TEAM_ROLE_OWNER, TEAM_ROLE_ADMIN].includes(normalizeTeamRole(role))

/**
 * True for status 401 alone. A 403, or an error of another class such as a failed connection,
 * gives false.
 */
export const isPlatformApiUnauthorizedError = (error: unknown) =>
  error instanceof PlatformApiError && error.status === 401

/**
 * Builds one flat shape from answers that spell their fields in snake or camel case and may nest
 * the person's details under a user or a profile.
 */
export function normalizeTeamMember(value: unknown): TeamMember {
  const member = asRecord(value)
  const user = asRecord(member.user)
  // `user_profile` wins over `profile`, which is looked at only when the first is null or
  // undefined.
  const profile = asRecord(member.user_profile ?? member.profile)
  return {
    team_id: firstText(member.team_id, member.teamId),
    user_id: firstText(member.user_id, member.userId),
    role: firstText(member.role) || TEAM_ROLE_UNSPECIFIED,
    joined_at: firstText(member.joined_at, member.joinedAt),
    display_name: firstText(
      ...[member, profile, user].flatMap((source) => [source.display_name, source.displayName]),
    ),
    avatar_url: firstText(
      ...[member, profile, user].flatMap((source) => [source.avatar_url, source.avatarUrl]),
    ),
    username: firstText(member.username, member.userName, user.username, user.userName),
    email: firstText(member.email, user.email),
  }
}

/**
 * The address may also come under the invitee's name for it; the invitation's own `email` is
 * offered first.
 */
function normalizeTeamInvitation(value: unknown): TeamInvitation {
  const invitation = asRecord(value)
  return {
    invitation_id: firstText(invitation.invitation_id, invitation.invitationId),
    team_id: firstText(invitation.team_id, invitation.teamId),
    email: firstText(invitation.email, invitation.invitee_email, invitation.inviteeEmail),
    status: firstText(invitation.status),
    expires_at: firstText(invitation.expires_at, invitation.expiresAt),
    created_at: firstText(invitation.created_at, invitation.createdAt),
  }
}

/**
 * Gives null for an answer without a link id, so callers can take any object they get for a real
 * link.
 */
function normalizeInviteLink(value: unknown): TeamInviteLink | null {
  const answer = asRecord(value)
  // The link may be wrapped under either spelling, or be the answer itself.
  const link = asRecord(answer.invite_link ?? answer.inviteLink ?? answer)
  const id = firstText(link.invite_link_id, link.inviteLinkId)
  if (!id) return null
  // `??` rather than `||`, so that a count of 0 in the first spelling is kept.
  const uses = link.usage_count ?? link.usageCount
  return {
    invite_link_id: id,
    team_id: firstText(link.team_id, link.teamId),
    status: firstText(link.status),
    expires_at: firstText(link.expires_at, link.expiresAt),
    created_at: firstText(link.created_at, link.createdAt),
    invite_token: firstText(link.invite_token, link.inviteToken),
    usage_count: typeof uses === 'number' ? uses : undefined,
    last_used_at: firstText(link.last_used_at, link.lastUsedAt),
  }
}

/**
 * Encodes the team id, so an id `a/b` stays one segment: `/teams/a%2Fb`. The rest is appended as
 * it is, so callers must encode the ids they put into it.
 */
const teamPath = (teamId: string, rest = '') => `/teams/${encodeURIComponent(teamId)}${rest}`

/**
 * Takes the members from the `members` field of the answer, and brings each into the flat shape.
 */
export async function listTeamMembers(teamId: string): Promise<TeamMember[]> {
  const answer = asRecord(await platformJson(teamPath(teamId, '/members')))
  return asList(answer.members).map(normalizeTeamMember)
}

export const inviteTeamMember = (teamId: string, email: string, preferredLocale = '') =>
  platformJson(
    teamPath(teamId, '/invitations'),
    jsonBody('POST', { email, preferred_locale: preferredLocale }),
  )

export async function listTeamInvitations(teamId: string): Promise<TeamInvitation[]> {
  const answer = asRecord(await platformJson(teamPath(teamId, '/invitations')))
  return asList(answer.invitations).map(normalizeTeamInvitation)
}

export async function cancelTeamInvitation(teamId: string, invitationId: string) {
  await platformJson(teamPath(teamId, `/invitations/${encodeURIComponent(invitationId)}`), {
    method: 'DELETE',
  })
}

/**
 * Null when the answer holds no link with an id. Reading never makes a link; that takes
 * regenerateTeamInviteLink.
 */
export const getTeamInviteLink = async (teamId: string) =>
  normalizeInviteLink(await platformJsonOrNull(teamPath(teamId, '/invite-link')))

/**
 * Returns the link from the server's answer, so a caller can show it without a second read. It is
 * normalized like a read one and can be null too.
 */
export const regenerateTeamInviteLink = async (teamId: string) =>
  normalizeInviteLink(await platformJson(teamPath(teamId, '/invite-link:regenerate'), jsonBody('POST', {})))

/** The number of seats of the plan; undefined when no limit is known. */
export async function getTeamSeatLimit(): Promise<number | undefined> {
  const answer = asRecord(await platformJson('/subscription/entitlements/tavro'))
  // `team.max_seats` is a single key with a dot in it, not a path through two records.
  const claim = asRecord(asRecord(answer.effective_claims).claims)['team.max_seats']
  // The claim may be a number or text: `"25"` gives 25. Text without a leading number gives NaN,
  // which fails the test below, as do 0, negative numbers and Infinity; all of them count as no
  // known limit.
  const limit = typeof claim === 'string' ? Number.parseInt(claim, 10) : claim
  return typeof limit === 'number' && limit > 0 && Number.isFinite(limit) ? limit : undefined
}

/**
 * Sends the token in the body, which keeps it out of the request's address. The answer is passed
 * on without being normalized.
 */
export const resolveInvitationToken = (token: string) =>
  platformJson<Record<string, unknown>>('/invitations/resolve', jsonBody('POST', { token }))

export const acceptInvitationToken = (token: string) =>
  platformJson<Record<string, unknown>>('/invitations/accept', jsonBody('POST', { token }))

export async function removeTeamMember(teamId: string, userId: string) {
  await platformJsonOrNull(teamPath(teamId, `/members/${encodeURIComponent(userId)}`), { method: 'DELETE' })
}

/**
 * Resolves to the member as the server now describes it. Undefined means only that the answer held
 * no member, so a caller needing the new role must read the list again.
 */
export async function updateTeamMemberRole(
  teamId: string,
  userId: string,
  role: TeamRole,
): Promise<TeamMember | undefined> {
  const path = teamPath(teamId, `/members/${encodeURIComponent(userId)}`)
  const { member } = asRecord(await platformJson(path, jsonBody('PATCH', { role })))
  return member ? normalizeTeamMember(member) : undefined
}

/**
 * Returns nothing of the answer, so member lists read earlier still show the former roles until
 * they are read again.
 */
export async function transferTeamOwnership(teamId: string, newOwnerUserId: string) {
  await platformJson(teamPath(teamId, '/owner'), jsonBody('PUT', { new_owner_user_id: newOwnerUserId }))
}

/**
 * startReadLimit is called for each read, so one read's limit isn't shared with the next.
 */
export const fetchTeamRuntime = (teamId: string) =>
  platformJson<TeamRuntimeStatus>(teamPath(teamId, '/runtime'), startReadLimit())

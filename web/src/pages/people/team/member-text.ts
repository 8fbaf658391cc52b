import { normalizeTeamRole, type TeamMember, type TeamRole } from '@/lib/team-api'

const ROLE_KEYS: Record<TeamRole, string> = {
  TEAM_ROLE_OWNER: 'people.roles.owner',
  TEAM_ROLE_ADMIN: 'people.roles.admin',
  TEAM_ROLE_MEMBER: 'people.roles.member',
  TEAM_ROLE_UNSPECIFIED: 'people.roles.unknown',
}

export const roleLabelKey = (role: unknown) => ROLE_KEYS[normalizeTeamRole(role)]

export const isOwnerRole = (role: unknown) => normalizeTeamRole(role) === 'TEAM_ROLE_OWNER'

export const memberName = ({ display_name, username, email, user_id }: TeamMember) =>
  display_name || username || email || user_id

export const memberSubtitle = ({ username, email, user_id }: TeamMember) =>
  [username && `@${username}`, email].filter(Boolean).join(' · ') || user_id

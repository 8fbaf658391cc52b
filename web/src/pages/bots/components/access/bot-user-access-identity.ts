/** Names and pictures of grants and candidates. The team's member list is fresher than their own names. */
import type { UserAccessCandidate, UserAccessGrant } from '@tavro/sdk'
import type { TeamMember } from '@/lib/team-api'
import { firstAvatarCharacter } from '@/utils/avatar-initials'
import { firstText as firstNonBlank } from '@/utils/records'

type MembersById = ReadonlyMap<string, TeamMember>

export const indexTeamMembers = (members: readonly TeamMember[] = []): MembersById =>
  new Map(members.filter(({ user_id }) => user_id).map((member) => [member.user_id, member]))

export function resolveUserGrantIdentity(
  grant: UserAccessGrant,
  membersById: MembersById,
  ownerFallback: string,
) {
  const member = membersById.get(grant.user_id ?? '')
  const label = firstNonBlank(
    member?.display_name,
    member?.username,
    member?.email,
    grant.user_display_name,
    grant.user_username,
    grant.is_owner && ownerFallback,
    grant.user_id,
  )
  return {
    label,
    username: firstNonBlank(member?.username, grant.user_username),
    avatarUrl: firstNonBlank(member?.avatar_url, grant.user_avatar_url),
    initials: firstAvatarCharacter(label).toUpperCase() || '?',
  }
}

/** The candidates who have no grant yet, as options of the member picker. */
export function memberOptions(
  candidates: readonly UserAccessCandidate[],
  grants: readonly UserAccessGrant[],
  membersById: MembersById,
) {
  const granted = new Set(grants.map(({ user_id }) => user_id))
  return candidates.flatMap(({ id, display_name = '', username: ownUsername }) => {
    if (!id || granted.has(id)) return []
    const member = membersById.get(id)
    const username = firstNonBlank(member?.username, ownUsername)
    return {
      value: id,
      label: firstNonBlank(
        member?.display_name,
        member?.username,
        member?.email,
        display_name,
        ownUsername,
        id,
      ),
      username: username || undefined,
      description: username ? `@${username}` : member?.email || undefined,
      keywords: [username, member?.display_name ?? '', member?.email ?? '', display_name],
    }
  })
}
export type MemberOption = ReturnType<typeof memberOptions>[number]

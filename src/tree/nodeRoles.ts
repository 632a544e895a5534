/*
 * Turns members into display names and filters the member list by the texts that describe a
 * member, the shown name among them.
 */
import type { NodeMember, NodeRole } from '@/api/routes/tree'
import { t } from '@/i18n'
import './texts'

export const nodeRoles = ['readonly', 'editor', 'maintainer', 'admin'] as const satisfies readonly NodeRole[]

export function memberName({ displayName, username, email }: NodeMember): string {
  // Uses `||`, so an empty string falls through like a missing value.
  return displayName || username || email || t('nodeMembers.unknownMember')
}

export function filterMembers(members: readonly NodeMember[], filter: string): readonly NodeMember[] {
  // A blank filter becomes the empty string, which each name includes, so it keeps all members.
  const searchText = filter.trim().toLocaleLowerCase()
  return members.filter((member) =>
    [memberName(member), member.username, member.email, t(`nodeMembers.${member.rolePreset}`)].some((value) =>
      value?.toLocaleLowerCase().includes(searchText),
    ),
  )
}

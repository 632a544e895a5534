import type { WorkspaceRole } from '@/api/routes/accounts'

/** Those that can be given; `owner` never is. */
export const givenRoles = ['admin', 'editor', 'commenter', 'viewer'] as const satisfies readonly WorkspaceRole[]

export function isGivenRole(role: unknown): role is (typeof givenRoles)[number] {
  return (givenRoles as readonly unknown[]).includes(role)
}

/** Members, invites and the workspace itself. */
export const managesWorkspace = (role: WorkspaceRole) => role === 'owner' || role === 'admin'

import type { WorkspaceRole } from '@/api/routes/accounts'

/** Those that can be given; `owner` never is. */
export const assignableRoles = ['admin', 'editor', 'commenter', 'viewer'] as const satisfies readonly WorkspaceRole[]

export function isAssignableRole(role: unknown): role is (typeof assignableRoles)[number] {
  return (assignableRoles as readonly unknown[]).includes(role)
}

/** Members, invites and the workspace itself. */
export const managesWorkspace = (role: WorkspaceRole) => role === 'owner' || role === 'admin'

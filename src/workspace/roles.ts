import type { WorkspaceRole } from '@/api/routes/accounts'

/** Roles that can be assigned, which excludes `owner`. */
export const assignableRoles = ['admin', 'editor', 'commenter', 'viewer'] as const satisfies readonly WorkspaceRole[]

export function isAssignableRole(role: unknown): role is (typeof assignableRoles)[number] {
  return (assignableRoles as readonly unknown[]).includes(role)
}

/** May change members, invitations and the workspace itself. */
export const managesWorkspace = (role: WorkspaceRole) => role === 'owner' || role === 'admin'

/*
 * Describes a workspace dialog: 'create' and 'join' stand alone, the other kinds carry their
 * workspace.
 */
import type { Workspace } from '@/api/routes/accounts'

export type WorkspaceDialog =
  { kind: 'create' | 'join' } | { kind: 'members' | 'edit' | 'delete'; workspace: Workspace }

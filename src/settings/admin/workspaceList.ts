import type { Workspace } from '@/api/routes/accounts'
import { ownerOf } from '@/workspace/workspaceLabels'

/** By name, description and owner; an owner's username only counts where no other name is shown. */
export function filterWorkspaces(workspaces: readonly Workspace[], typed: string): Workspace[] {
  const sought = typed.trim().toLowerCase()
  return workspaces.filter((workspace) =>
    [workspace.name, workspace.description ?? '', ownerOf(workspace)].some((text) =>
      text.toLowerCase().includes(sought),
    ),
  )
}

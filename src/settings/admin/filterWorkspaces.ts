/*
 * Keeps the workspaces whose name, description or owner contains the typed text, ignoring case and
 * outer spaces.
 */
import type { Workspace } from '@/api/routes/accounts'
import { ownerOf } from '@/workspace/workspaceLabels'

export function filterWorkspaces(workspaces: readonly Workspace[], query: string): Workspace[] {
  // Blank input becomes '', which every string includes, so all workspaces stay.
  const searchText = query.trim().toLowerCase()
  return workspaces.filter((workspace) =>
    [workspace.name, workspace.description ?? '', ownerOf(workspace)].some((text) =>
      text.toLowerCase().includes(searchText),
    ),
  )
}

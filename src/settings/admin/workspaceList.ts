import type { Workspace, WorkspaceChange } from '@/api/routes/accounts'

export function ownerOf({ ownerName, ownerUsername }: Workspace): string {
  return ownerName || ownerUsername || ''
}

/** By name, description and owner; an owner's username only counts where no other name is shown. */
export function filterWorkspaces(workspaces: readonly Workspace[], typed: string): Workspace[] {
  const sought = typed.trim().toLowerCase()
  return workspaces.filter((workspace) =>
    [workspace.name, workspace.description ?? '', ownerOf(workspace)].some((text) =>
      text.toLowerCase().includes(sought),
    ),
  )
}

export type WorkspaceForm = Record<'name' | 'description', string>

/** Only what differs from the workspace as it was listed. */
export function workspaceChange(workspace: Workspace, { name, description }: WorkspaceForm): WorkspaceChange {
  return {
    ...(name.trim() !== workspace.name && { name: name.trim() }),
    ...(description !== (workspace.description ?? '') && { description }),
  }
}

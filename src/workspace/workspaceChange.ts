import type { Workspace, WorkspaceChange } from '@/api/routes/accounts'

type WorkspaceForm = Record<'name' | 'description' | 'icon', string>

/** Where a workspace has chosen none. The personal space always shows a house. */
export const DEFAULT_WORKSPACE_ICON = '🏢'

export function formOf({ name, description, icon }: Workspace): WorkspaceForm {
  return { name, description: description ?? '', icon: icon || DEFAULT_WORKSPACE_ICON }
}

/** Only what differs from the workspace as it was listed. */
export function workspaceChange(workspace: Workspace, form: WorkspaceForm): WorkspaceChange {
  const before = formOf(workspace)
  return {
    ...(form.name.trim() !== before.name && { name: form.name.trim() }),
    ...(form.description !== before.description && { description: form.description }),
    ...(form.icon !== before.icon && { icon: form.icon }),
  }
}

export const ownerOf = ({ ownerName, ownerUsername }: Workspace) => ownerName || ownerUsername || ''

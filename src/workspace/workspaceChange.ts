/*
 * Fills the form from a workspace, and reduces an edited form to the change to send.
 */
import type { Workspace, WorkspaceChange } from '@/api/routes/accounts'
import { mergeChange } from '@/lib/mergeChange'
import { DEFAULT_WORKSPACE_ICON } from './workspaceLabels'

type WorkspaceForm = Record<'name' | 'description' | 'icon', string>

export function formOf({ name, description, icon }: Workspace): WorkspaceForm {
  // The defaults go into the base as well, so a default icon left as it is doesn't count as a
  // change.
  return { name, description: description ?? '', icon: icon || DEFAULT_WORKSPACE_ICON }
}

export function workspaceChange(base: WorkspaceForm, form: WorkspaceForm): WorkspaceChange {
  // Only the name is trimmed: ' Garden ' equals 'Garden', while 'Beds ' keeps its space.
  return mergeChange({ ...form, name: form.name.trim(), base })
}

/**
 * English labels for the context menu of a workspace.
 */
export const workspaceSwitcher = {
  contextMenu: {
    manageMembers: 'Manage members',
    edit: 'Edit workspace',
    delete: 'Delete workspace',
  },
}

/**
 * Chinese texts for the context menu of a workspace.
 */
export const workspaceSwitcher = {
  contextMenu: {
    manageMembers: '管理成员',
    edit: '编辑工作区',
    delete: '删除工作区',
  },
}

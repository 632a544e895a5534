/*
 * Registers the Chinese and English texts of a workspace context menu and of a view that lists,
 * edits and deletes the workspaces of the whole system. Importing the module runs addTexts, after
 * which a text is found by its path, such as 'workspaceManagement.refresh'. That group is separate
 * from workspaceManage in the manage folder, so equal names such as loadFailed do not collide.
 */
import { addTexts } from '@/i18n/texts'

/**
 * Callers must pass their values under the names in double braces: count, name and owner.
 * deleteConfirmHintNoOwner is the same warning without the owner's name, for which
 * deleteConfirmHint has a slot. members and notebooks add a counting word: a count of 3 gives '3
 * 人' and '3 本'.
 */
const zhCN = {
  workspaceSwitcher: {
    contextMenu: {
      manageMembers: '管理成员',
      edit: '编辑工作区',
      delete: '删除工作区',
    },
  },
  workspaceManagement: {
    title: '工作区管理',
    description: '查看并管理系统内全部工作区，管理员可跨用户编辑、删除任意工作区',
    total: '共 {{count}} 个工作区',
    loadFailed: '加载工作区列表失败',
    refresh: '刷新',
    noResult: '没有匹配的工作区',
    searchPlaceholder: '搜索名称 / 描述 / 所有者',
    colName: '工作区',
    colOwner: '所有者',
    colMembers: '成员',
    colNotebooks: '笔记本',
    colCreatedAt: '创建时间',
    colActions: '操作',
    members: '{{count}} 人',
    notebooks: '{{count}} 本',
    ownerUnknown: '（未知用户）',
    edit: '编辑工作区',
    editTitle: '编辑工作区 {{name}}',
    fieldName: '名称',
    fieldDescription: '描述',
    fieldIcon: '图标（emoji）',
    save: '保存',
    saveSuccess: '已更新工作区',
    saveFailed: '保存失败',
    delete: '删除工作区',
    deleteTitle: '删除工作区 {{name}}',
    deleteConfirmHint:
      '删除后，该工作区下的笔记本与笔记会被归还到所有者「{{owner}}」的个人空间，工作区成员关系与邀请码会被清除。此操作不可撤销。',
    deleteConfirmHintNoOwner:
      '删除后，该工作区下的笔记本与笔记会被归还到所有者的个人空间，工作区成员关系与邀请码会被清除。此操作不可撤销。',
    deleteSummaryMembers: '成员',
    deleteSummaryNotebooks: '笔记本',
    confirmDelete: '确认删除',
    deleteSuccess: '工作区已删除',
    deleteFailed: '删除失败',
    iconPlaceholder: '🏢',
  },
}

/**
 * Needs the same paths and placeholders as zhCN. members and notebooks hold the bare number, so a
 * count of 3 gives '3' and the column heading has to say what is counted. total writes
 * 'workspace(s)' so that one text serves 1 and 5 alike.
 */
const en = {
  workspaceSwitcher: {
    contextMenu: {
      manageMembers: 'Manage members',
      edit: 'Edit workspace',
      delete: 'Delete workspace',
    },
  },
  workspaceManagement: {
    title: 'Workspace Management',
    description: 'Browse and manage all workspaces. Admins can edit or delete any workspace across users.',
    total: '{{count}} workspace(s) in total',
    loadFailed: 'Failed to load workspaces',
    refresh: 'Refresh',
    noResult: 'No matching workspaces',
    searchPlaceholder: 'Search name / description / owner',
    colName: 'Workspace',
    colOwner: 'Owner',
    colMembers: 'Members',
    colNotebooks: 'Notebooks',
    colCreatedAt: 'Created',
    colActions: 'Actions',
    members: '{{count}}',
    notebooks: '{{count}}',
    ownerUnknown: '(unknown)',
    edit: 'Edit workspace',
    editTitle: 'Edit workspace {{name}}',
    fieldName: 'Name',
    fieldDescription: 'Description',
    fieldIcon: 'Icon (emoji)',
    save: 'Save',
    saveSuccess: 'Workspace updated',
    saveFailed: 'Failed to save',
    delete: 'Delete workspace',
    deleteTitle: 'Delete workspace {{name}}',
    deleteConfirmHint:
      'After deletion, notebooks and notes in this workspace will be moved back to the personal space of owner "{{owner}}". Members and invite codes will be removed. This action cannot be undone.',
    deleteConfirmHintNoOwner:
      "After deletion, notebooks and notes in this workspace will be moved back to the owner's personal space. Members and invite codes will be removed. This action cannot be undone.",
    deleteSummaryMembers: 'Members',
    deleteSummaryNotebooks: 'Notebooks',
    confirmDelete: 'Confirm delete',
    deleteSuccess: 'Workspace deleted',
    deleteFailed: 'Failed to delete',
    iconPlaceholder: '🏢',
  },
}

// Happens on import, so the module must be loaded before a component that shows these texts
// renders.
addTexts({ 'zh-CN': zhCN, en })

/**
 * Affects types alone. The entry is named workspace, but the paths start with the groups inside
 * typeof en, workspaceSwitcher and workspaceManagement. A group added to en is therefore covered
 * without a change here.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    workspace: typeof en
  }
}

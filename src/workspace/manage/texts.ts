/*
 * Registers the Chinese and English texts of the dialogs in this folder and holds the table from
 * which FeatureList builds its rows. Importing the module is what adds the texts, hence the bare
 * import of './texts' in the components. They then find a text by its path, such as
 * 'workspaceManage.retry', and fill in the names in double braces. Both languages need the same
 * paths and the same placeholders.
 */
import type { WorkspaceFeatures } from '@/api/routes/accounts'
import type { TextKey } from '@/i18n'
import { addTexts } from '@/i18n/texts'

interface Feature {
  /**
   * The name used in the server's feature set, read as features[key] and sent back in the update.
   * It can differ from the shown text: 'diaries' appears as 'Moments'.
   */
  key: keyof WorkspaceFeatures
  /**
   * A key and not the text itself, so that t(label) picks the language while rendering.
   */
  label: TextKey
  description: TextKey
}

/** In the order of the list. */
export const WORKSPACE_FEATURE_TABLE: readonly Feature[] = [
  {
    key: 'notes',
    label: 'workspaceFeatures.notes',
    description: 'workspaceFeatures.notebooksTextsTagsAnd',
  },
  { key: 'diaries', label: 'workspaceFeatures.moments', description: 'workspaceFeatures.shortPostsOnTimeline' },
  { key: 'tasks', label: 'workspaceFeatures.tasks', description: 'workspaceFeatures.taskListsAndBoards' },
  { key: 'mindmaps', label: 'workspaceFeatures.mindMaps', description: 'workspaceFeatures.ideasAsTreeNodes' },
  { key: 'files', label: 'workspaceFeatures.files', description: 'workspaceFeatures.filesBesideNotes' },
  { key: 'favorites', label: 'workspaceFeatures.favorites', description: 'workspaceFeatures.listStarredNotes' },
]

/**
 * Placeholders must keep the names the callers pass: username in MemberList, time in InviteList.
 * The keys of workspaceRoles must equal the role values, because the components build the path
 * from the role: 'editor' gives 'workspaceRoles.editor'.
 */
const zhCN = {
  workspaceManage: {
    workspace: '工作区',
    members: '成员',
    invites: '邀请码',
    features: '功能模块',
    loading: '加载中...',
    loadFailed: '加载失败',
    retry: '重试',
    noEmail: '无邮箱',
    joined: '加入于 ',
    changeRole: '更改角色：{{username}}',
    removeMember: '移除成员',
    remove: '移除',
    removed: '已移除',
    removeFailed: '移除失败',
    roleChanged: '角色已更新',
    roleFailed: '更新失败',
    createInvite: '创建邀请码',
    noInvites: '暂无邀请码',
    copied: '邀请码已复制',
    copyFailed: '复制失败，请手动选择并复制',
    clickToCopy: '点击复制',
    role: '角色',
    uses: '使用',
    validUntil: '有效期至 {{time}}',
    forever: '永久有效',
    expired: '已过期',
    usedUp: '已用尽',
    revoke: '撤销',
    revokeQuestion: '确定要撤销这个邀请码吗？',
    revoked: '邀请码已撤销',
    revokeFailed: '操作失败',
    maxUses: '最大使用次数',
    days: '有效期（天）',
    daysExample: '0 表示永久',
    daysHint: '0 表示永久有效',
    generate: '生成邀请码',
    generating: '创建中...',
    generated: '邀请码已生成',
    generateFailed: '创建失败',
    featuresNote: '关闭的模块对所有成员隐藏入口，且无法读取/写入对应数据。',
    ownerOnly: '仅所有者可修改',
    featuresMissing: '功能开关暂不可用',
    saveFailed: '保存失败',
    onlyOwner: '仅所有者可修改。',
    removeMemberTitle: '确定要移除成员「{{username}}」吗？',
  },
  workspaceRoles: {
    owner: '所有者',
    admin: '管理员',
    editor: '编辑者',
    commenter: '评论者',
    viewer: '查看者',
  },
  workspaceFeatures: {
    notes: '笔记',
    notebooksTextsTagsAnd: '笔记本、正文、标签等核心功能',
    moments: '说说',
    shortPostsOnTimeline: '时间线式短内容',
    tasks: '待办',
    taskListsAndBoards: '任务清单与看板',
    mindMaps: '思维导图',
    ideasAsTreeNodes: '节点式思维导图',
    files: '文件',
    filesBesideNotes: '独立文件管理',
    favorites: '收藏',
    listStarredNotes: '快速收藏的笔记集合',
  },
}

/**
 * Has the same tree as zhCN. The space at the end of 'joined ' and the one at the start of
 * onlyOwner are needed: MemberList puts the date right after the first, and FeatureList puts the
 * second right after featuresNote. Trimmed, the note would read 'written.Only the owner'.
 */
const en = {
  workspaceManage: {
    workspace: 'Workspace',
    members: 'Members',
    invites: 'Invite codes',
    features: 'Modules',
    loading: 'Loading...',
    loadFailed: 'Could not be loaded',
    retry: 'Try again',
    noEmail: 'No email',
    joined: 'joined ',
    changeRole: 'Role of {{username}}',
    removeMember: 'Remove member',
    remove: 'Remove',
    removed: 'Removed',
    removeFailed: 'Could not remove',
    roleChanged: 'Role updated',
    roleFailed: 'Could not update',
    createInvite: 'Create invite code',
    noInvites: 'No invite codes yet',
    copied: 'Invite code copied',
    copyFailed: 'Could not copy: please select the code and copy it',
    clickToCopy: 'Click to copy',
    role: 'Role',
    uses: 'used',
    validUntil: 'Valid until {{time}}',
    forever: 'Never expires',
    expired: 'Expired',
    usedUp: 'Used up',
    revoke: 'Revoke',
    revokeQuestion: 'Revoke this invite code?',
    revoked: 'Invite code revoked',
    revokeFailed: 'That did not work',
    maxUses: 'Most uses',
    days: 'Valid for (days)',
    daysExample: '0 for ever',
    daysHint: '0: never expires',
    generate: 'Generate code',
    generating: 'Creating...',
    generated: 'Invite code created',
    generateFailed: 'Could not create',
    featuresNote: 'A module that is off is hidden from all members, and its data can be neither read nor written.',
    ownerOnly: 'Only the owner can change this',
    featuresMissing: 'The switches are not available right now',
    saveFailed: 'Could not save',
    onlyOwner: ' Only the owner can change this.',
    removeMemberTitle: 'Remove the member "{{username}}"?',
  },
  workspaceRoles: {
    owner: 'Owner',
    admin: 'Admin',
    editor: 'Editor',
    commenter: 'Commenter',
    viewer: 'Viewer',
  },
  workspaceFeatures: {
    notes: 'Notes',
    notebooksTextsTagsAnd: 'Notebooks, texts, tags and all around them',
    moments: 'Moments',
    shortPostsOnTimeline: 'Short posts on a timeline',
    tasks: 'Tasks',
    taskListsAndBoards: 'Task lists and boards',
    mindMaps: 'Mind maps',
    ideasAsTreeNodes: 'Ideas as a tree of nodes',
    files: 'Files',
    filesBesideNotes: 'Files beside the notes',
    favorites: 'Favorites',
    listStarredNotes: 'The list of starred notes',
  },
}

// Runs once, when the module is first imported. The keys of this object are the language codes.
addTexts({ 'zh-CN': zhCN, en })

/**
 * Merges into the TextSources interface and affects types alone. typeof en also covers
 * workspaceRoles and workspaceFeatures, although the entry is named after the first group. The
 * entry name must be unique: declaring it elsewhere with another type does not compile.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    workspaceManage: typeof en
  }
}

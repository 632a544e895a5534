import type { WorkspaceFeatures, WorkspaceRole } from '@/api/routes/accounts'

export const WORKSPACE_ROLE_LABELS = {
  owner: ['所有者', 'Owner'],
  admin: ['管理员', 'Admin'],
  editor: ['编辑者', 'Editor'],
  commenter: ['评论者', 'Commenter'],
  viewer: ['查看者', 'Viewer'],
} as const satisfies Record<WorkspaceRole, readonly [string, string]>

interface Feature {
  key: keyof WorkspaceFeatures
  label: readonly [zh: string, en: string]
  description: readonly [zh: string, en: string]
}

/** In the order of the list. */
export const WORKSPACE_FEATURE_TABLE: readonly Feature[] = [
  {
    key: 'notes',
    label: ['笔记', 'Notes'],
    description: ['笔记本、正文、标签等核心功能', 'Notebooks, texts, tags and all around them'],
  },
  { key: 'diaries', label: ['说说', 'Moments'], description: ['时间线式短内容', 'Short posts on a timeline'] },
  { key: 'tasks', label: ['待办', 'Tasks'], description: ['任务清单与看板', 'Task lists and boards'] },
  { key: 'mindmaps', label: ['思维导图', 'Mind maps'], description: ['节点式思维导图', 'Ideas as a tree of nodes'] },
  { key: 'files', label: ['文件', 'Files'], description: ['独立文件管理', 'Files beside the notes'] },
  { key: 'favorites', label: ['收藏', 'Favorites'], description: ['快速收藏的笔记集合', 'The list of starred notes'] },
]

export const texts = {
  workspace: ['工作区', 'Workspace'],
  members: ['成员', 'Members'],
  invites: ['邀请码', 'Invite codes'],
  features: ['功能模块', 'Modules'],
  loading: ['加载中...', 'Loading...'],
  loadFailed: ['加载失败', 'Could not be loaded'],
  retry: ['重试', 'Try again'],
  close: ['关闭', 'Close'],
  cancel: ['取消', 'Cancel'],
  noEmail: ['无邮箱', 'No email'],
  joined: ['加入于 ', 'joined '],
  changeRole: ['更改角色：', 'Role of '],
  removeMember: ['移除成员', 'Remove member'],
  remove: ['移除', 'Remove'],
  removed: ['已移除', 'Removed'],
  removeFailed: ['移除失败', 'Could not remove'],
  roleChanged: ['角色已更新', 'Role updated'],
  roleFailed: ['更新失败', 'Could not update'],
  createInvite: ['创建邀请码', 'Create invite code'],
  noInvites: ['暂无邀请码', 'No invite codes yet'],
  copied: ['邀请码已复制', 'Invite code copied'],
  copyFailed: ['复制失败，请手动选择并复制', 'Could not copy: please select the code and copy it'],
  clickToCopy: ['点击复制', 'Click to copy'],
  copy: ['复制', 'Copy'],
  role: ['角色', 'Role'],
  uses: ['使用', 'used'],
  validUntil: ['有效期至 ', 'Valid until '],
  forever: ['永久有效', 'Never expires'],
  expired: ['已过期', 'Expired'],
  usedUp: ['已用尽', 'Used up'],
  revoke: ['撤销', 'Revoke'],
  revokeQuestion: ['确定要撤销这个邀请码吗？', 'Revoke this invite code?'],
  revoked: ['邀请码已撤销', 'Invite code revoked'],
  revokeFailed: ['操作失败', 'That did not work'],
  maxUses: ['最大使用次数', 'Most uses'],
  days: ['有效期（天）', 'Valid for (days)'],
  daysExample: ['0 表示永久', '0 for ever'],
  daysHint: ['0 表示永久有效', '0: never expires'],
  generate: ['生成邀请码', 'Generate code'],
  generating: ['创建中...', 'Creating...'],
  generated: ['邀请码已生成', 'Invite code created'],
  generateFailed: ['创建失败', 'Could not create'],
  featuresNote: [
    '关闭的模块对所有成员隐藏入口，且无法读取/写入对应数据。',
    'A module that is off is hidden from all members, and its data can be neither read nor written.',
  ],
  ownerOnly: ['仅所有者可修改', 'Only the owner can change this'],
  featuresMissing: ['功能开关暂不可用', 'The switches are not available right now'],
  saveFailed: ['保存失败', 'Could not save'],
} as const

import type { NodeMember, NodeRole } from './knowledgeTreeApi'

/** In the order of every list. */
export const nodeRoles = ['readonly', 'editor', 'maintainer', 'admin'] as const satisfies readonly NodeRole[]

export const memberTexts = {
  title: ['成员与权限', 'Members & rights'],
  scope: [' · 权限作用于当前节点及其下级内容', ' · Permissions hold here and for everything below'],
  inherits: ['继承上级权限', 'Inherits permissions from above'],
  inheritsText: [
    '未直接设置的成员继续继承上级权限；这里设置的角色优先生效。',
    'Whoever has no role here keeps the one from above. Roles set here come first.',
  ],
  independent: ['当前节点独立管理', 'Managed here alone'],
  independentText: [
    '当前节点没有上级权限来源；直接权限仅在这里管理，下级节点已有的独立权限仍保留。',
    'No permissions come from above. They are managed here only; what lies below keeps roles of its own.',
  ],
  members: ['成员', 'Members'],
  addMember: ['添加成员', 'Add member'],
  confirmingAccount: ['正在确认当前账号', 'Checking your account'],
  add: ['添加', 'Add'],
  newRole: ['新成员的角色', 'Role of the new member'],
  you: ['你自己', 'You'],
  isMember: ['已在成员列表中', 'Already a member'],
  search: ['搜索成员', 'Search members'],
  clearSearch: ['清空成员搜索', 'Clear the member search'],
  noneInherit: ['暂无独立成员，当前全部继承上级权限', 'Nobody has a role here: all permissions come from above'],
  none: ['暂无其他成员', 'No other members yet'],
  noMatch: ['没有匹配的成员', 'No matching members'],
  changeRole: ['调整 {name} 的角色', 'Role of {name}'],
  notOneself: ['不能修改自己的权限', 'You cannot change your own permissions'],
  accountUnknown: [
    '正在确认当前账号，请稍后重试',
    'Your account is still being checked. Please try again in a moment.',
  ],
  alreadyMember: ['该用户已在成员列表中', 'This user is a member already'],
  loadFailed: ['读取权限失败', 'Permissions could not be loaded'],
  updateFailed: ['更新权限失败', 'Permissions could not be changed'],
  removeFailed: ['操作失败', 'That did not work'],
  added: ['成员权限已更新', 'Member permissions updated'],
  roleChanged: ['成员角色已更新', 'Member role updated'],
  restoreTitle: ['恢复继承权限？', 'Return to inherited permissions?'],
  restoreText: [
    '{name} 将不再使用当前节点的独立角色，改为继承上级权限。',
    '{name} will no longer have a role of their own here, and get the permissions from above.',
  ],
  restore: ['恢复继承', 'Inherit again'],
  restored: ['已恢复继承', 'Permissions are inherited again'],
  removeTitle: ['移除成员？', 'Remove member?'],
  removeText: [
    '{name} 在当前节点的直接权限将被移除；下级节点已有的独立权限不会被删除。',
    'The direct permissions of {name} here will be removed. Roles of their own further down stay.',
  ],
  remove: ['移除成员', 'Remove member'],
  removed: ['当前节点权限已移除', 'Permissions here have been removed'],
  unknownMember: ['未知成员', 'Unknown member'],
  legend: ['角色说明', 'What the roles allow'],
  readonly: ['只读成员', 'Viewer'],
  readonlyText: ['可查看和下载', 'Can view and download'],
  editor: ['编辑成员', 'Editor'],
  editorText: ['可评论、创建和编辑', 'Can comment, create and edit'],
  maintainer: ['维护成员', 'Maintainer'],
  maintainerText: ['可编辑、移动和删除', 'Can edit, move and delete'],
  admin: ['管理员', 'Administrator'],
  adminText: ['可管理成员和再次分享', 'Can manage members and share again'],
} as const

export type MemberText = (key: keyof typeof memberTexts) => string

export function memberName({ displayName, username, email }: NodeMember, text: MemberText): string {
  return displayName || username || email || text('unknownMember')
}

/** By name, e-mail address or role. */
export function filterMembers(members: readonly NodeMember[], filter: string, text: MemberText): readonly NodeMember[] {
  const sought = filter.trim().toLocaleLowerCase()
  return members.filter((member) =>
    [memberName(member, text), member.username, member.email, text(member.rolePreset)].some((value) =>
      value?.toLocaleLowerCase().includes(sought),
    ),
  )
}

import type {
  NewAccessToken,
  PersonalAccessToken,
  TokenNotebookOption,
  TokenNotebookResource,
} from '@/api/routes/accounts'
import { formatDayAndTime } from '@/lib/formatDate'
import { parseServerDate } from '@/lib/serverTime'

/** What the dialogs fill in. */
export interface AccessTokenForm extends NewAccessToken {
  notebookResources: TokenNotebookResource[]
}

export const tokenLives = [30, 90, 180, 365] as const

export const tokenTexts = {
  title: ['个人访问令牌', 'Personal access tokens'],
  subtitle: [
    '为 MCP、CLI 和自动化 Agent 创建独立令牌，并限制其可访问的笔记本。',
    'Create a token of its own for each MCP server, command-line tool or agent, and choose the notebooks it may enter.',
  ],
  create: ['创建令牌', 'Create token'],
  enforced: [
    'restricted 模式采用服务端强制校验。即使绕过 MCP 直接调用 REST API，也不能访问未授权笔记本。',
    'The server itself enforces these limits. Even direct calls of the REST API reach no notebook that wasn’t granted.',
  ],
  loading: ['加载中...', 'Loading...'],
  empty: ['尚未创建访问令牌', 'No access tokens yet'],
  emptyHint: ['建议为每个 Agent 单独创建 restricted Token。', 'It is best to create a limited token for each program.'],
  loadFailed: ['加载访问令牌失败', 'Access tokens could not be loaded'],
  notebooksFailed: ['加载笔记本列表失败', 'Notebooks could not be loaded'],
  active: ['有效', 'Active'],
  expired: ['已过期', 'Expired'],
  revoked: ['已吊销', 'Revoked'],
  restricted: ['限定笔记本', 'Chosen notebooks'],
  restrictedHint: ['推荐用于 MCP 与 Agent', 'Recommended for MCP and agents'],
  unrestricted: ['全部可访问资源', 'Everything you can reach'],
  unrestrictedHint: ['兼容旧 Token 行为', 'As older tokens did'],
  readWrite: ['读写', 'Read and write'],
  readOnly: ['只读', 'Read only'],
  withBelow: [' · 含子笔记本', ' · with sub-notebooks'],
  emptyList: ['空白名单：所有笔记本请求都会被拒绝', 'No notebook chosen: every request for one is refused'],
  created: ['创建：', 'Created: '],
  expires: [' · 过期：', ' · Expires: '],
  lastUsed: [' · 最近使用：', ' · Last used: '],
  never: ['永不过期', 'Never'],
  grant: ['授权', 'Access'],
  revoke: ['吊销', 'Revoke'],
  revokeTitle: ['吊销访问令牌', 'Revoke access token'],
  revokeText: ['「{name}」将立即失效，此操作不可撤销。', '“{name}” stops working at once. This cannot be undone.'],
  revokeDone: ['令牌已吊销', 'Token revoked'],
  revokeFailed: ['吊销失败', 'The token could not be revoked'],
  createTitle: ['创建访问令牌', 'Create access token'],
  editTitle: ['编辑资源范围 · ', 'Edit access · '],
  updated: ['资源授权已更新', 'Access updated'],
  name: ['名称', 'Name'],
  namePlaceholder: ['例如：读书摘录助手', 'For example: reading notes helper'],
  scopes: ['能力 scopes', 'What it may do'],
  resources: ['资源范围', 'What it may reach'],
  notebooks: ['笔记本白名单', 'Notebooks'],
  chosen: ['已选 ', 'Chosen: '],
  noNotebooks: ['暂无可授权笔记本', 'There are no notebooks to grant'],
  below: ['自动包含子笔记本', 'Include sub-notebooks'],
  permissionOf: ['权限：', 'Access to '],
  emptyWarning: ['空白名单会拒绝所有笔记本访问。', 'With no notebook chosen, none can be entered.'],
  life: ['有效期', 'Valid for'],
  days: [' 天', ' days'],
  save: ['保存', 'Save'],
  nameMissing: ['请填写令牌名称', 'Please enter a name for the token'],
  scopeMissing: ['请至少选择一个 scope', 'Please choose at least one thing that it may do'],
  saveFailed: ['保存失败', 'Saving failed'],
  revealTitle: ['保存令牌 · ', 'Keep this token · '],
  revealText: [
    '明文只显示这一次。请立即复制到 MCP 配置或密码管理器。',
    'It is shown only this once. Copy it now, into the program’s settings or a password manager.',
  ],
  copy: ['复制', 'Copy'],
  copied: ['令牌已复制', 'Token copied'],
  copyFailed: ['复制失败，请手动选中复制', 'Copying failed. Please select the text and copy it yourself.'],
  kept: ['我已保存', 'I have saved it'],
  'notes:read': ['读取笔记', 'Read notes'],
  'notes:write': ['写入笔记', 'Write notes'],
  'notebooks:read': ['读取笔记本', 'Read notebooks'],
  'notebooks:write': ['管理笔记本', 'Manage notebooks'],
  'attachments:write': ['写入附件', 'Write attachments'],
  'tags:read': ['读取标签', 'Read tags'],
  'tags:write': ['管理标签', 'Manage tags'],
  'export:import': ['导入导出', 'Import and export'],
} as const

export type TokenText = (key: keyof typeof tokenTexts) => string

/** A scope that this page doesn't know yet speaks for itself. */
export function tokenScopeLabel(scope: string, text: TokenText): string {
  return Object.hasOwn(tokenTexts, scope) ? text(scope as keyof typeof tokenTexts) : scope
}

export function formatTokenExpiry(value: string | null | undefined, text: TokenText): string {
  if (!value) return text('never')
  return formatDayAndTime(value) || '—'
}

export function tokenState({ revokedAt, expiresAt }: PersonalAccessToken): 'active' | 'expired' | 'revoked' {
  if (revokedAt) return 'revoked'
  const end = parseServerDate(expiresAt)
  return end && end.getTime() < Date.now() ? 'expired' : 'active'
}

export function emptyTokenForm(availableScopes: readonly string[]): AccessTokenForm {
  return {
    name: '',
    scopes: ['notes:read', 'notebooks:read'].filter((scope) => availableScopes.includes(scope)),
    expiresInDays: 90,
    resourceMode: 'restricted',
    notebookResources: [],
  }
}

/** Newly ticked, a notebook gets all that the user may grant. */
export function grantOf({ id, name, canWrite }: TokenNotebookOption): TokenNotebookResource {
  return {
    notebookId: id,
    notebookName: name,
    permission: canWrite ? 'write' : 'read',
    includeDescendants: false,
  }
}

import clsx from 'clsx'
import { ShieldCheck, X } from 'lucide-react'
import { useMemo, useState } from 'react'
import type { PackagePermissionInspection, PackagePrincipal } from '@/api/routes/packageImports'
import { useInlineTexts } from '@/i18n/inlineTexts'
import type { QueuedRequest } from '@/lib/requestQueue'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { IconButton } from '@/ui/IconButton'
import { IconText } from '@/ui/IconText'
import { Switch } from '@/ui/Switch'
import { UserPicker } from '@/workspace/UserPicker'
import { type Person, userDisplayName } from '@/workspace/userDisplayName'
import type { PermissionMappingAnswer } from './requests'

const texts = {
  title: ['成员与权限恢复确认', 'Restore members and permissions'],
  subtitle: [
    '内容导入可以独立完成。权限恢复默认关闭，只有明确映射的目标账号会获得权限。',
    'The content comes in either way. Permissions are restored only for the accounts that you choose here.',
  ],
  skip: ['跳过权限恢复', 'Skip the permissions'],
  heading: ['恢复成员与权限', 'Members and permissions'],
  explanation: [
    '默认关闭。开启后仅恢复已明确映射的成员，不创建新账号，也不会替换目标工作区所有者或降低已有权限。新建的文件夹会按原有规则开放或关闭。',
    'Off unless you turn it on. No account is made, the owner of the workspace stays, and nobody loses a right that they have here. New folders are as open, or as closed, as they were.',
  ],
  apply: ['应用权限', 'Apply permissions'],
  principals: ['来源成员 ', 'Source members '],
  workspaceMembers: ['工作区授权 ', 'Workspace roles '],
  notebookMembers: ['目录直接授权 ', 'Folder grants '],
  mapped: ['已映射 ', 'Chosen '],
  unavailable: ['当前目标不能恢复成员与权限', 'Members can’t be restored here'],
  note: [
    '未映射成员会被跳过，不影响目录、笔记和附件导入。一个目标账号只能对应一个来源成员。',
    'Members without an account are passed over. One account can stand for one member only.',
  ],
  contentOnly: ['仅导入内容', 'Import the content only'],
  confirm: ['确认映射并恢复权限', 'Restore these permissions'],
  email: ['已按邮箱找到建议账号', 'Suggested by e-mail address'],
  username: ['已按用户名找到建议账号', 'Suggested by username'],
  ambiguous: ['存在多个候选，需要手动确认', 'Several accounts fit: please choose'],
  none: ['未自动匹配，可搜索目标账号或保持跳过', 'No match. Search for an account, or leave them out.'],
  search: ['搜索目标实例中的账号', 'Search the accounts of this server'],
  taken: ['已映射', 'Chosen already'],
  closed: ['原先无法打开：', 'Could not open: '],
  willOpen: ['未恢复权限时，工作区所有成员都能打开：', 'Without this, everybody in the workspace can open: '],
  owner: ['所有者（导入时按管理员处理）', 'Owner (becomes an administrator)'],
  admin: ['管理员', 'Administrator'],
  editor: ['编辑者', 'Editor'],
  commenter: ['评论者', 'Commenter'],
  viewer: ['查看者', 'Viewer'],
  foldersOnly: ['仅目录授权', 'Folder grants only'],
} as const

type Mappings = Readonly<Record<string, Person>>

/** Whom the server has recognised. */
function suggestedPermissionMappings({ principals = [] }: PackagePermissionInspection): Mappings {
  return Object.fromEntries(
    principals.flatMap(({ sourceUserId, suggestedTarget }) =>
      suggestedTarget?.id ? [[sourceUserId, { displayName: null, avatarUrl: null, ...suggestedTarget }]] : [],
    ),
  )
}

interface PermissionMappingDialogProps {
  request: QueuedRequest<PackagePermissionInspection, PermissionMappingAnswer>
}

/** Accounts don't travel with a package: somebody says who its members are here. Only a button ends the question. */
export function PermissionMappingDialog({ request }: PermissionMappingDialogProps) {
  const { text, isChinese } = useInlineTexts(texts)
  const separator = isChinese ? '、' : ', '
  const inspection = request.question
  const [isOn, setOn] = useState(false)
  const [mappings, setMappings] = useState(() => suggestedPermissionMappings(inspection))
  const skip = () => request.answer({ applyPermissions: false, permissionMappings: {} })
  const { counts, canApply, principals = [] } = inspection
  const closedFolders = [...new Set(principals.flatMap((principal) => principal.closedFolders ?? []))]

  const confirm = () =>
    request.answer({
      applyPermissions: true,
      permissionMappings: Object.fromEntries(Object.entries(mappings).map(([source, { id }]) => [source, id])),
    })

  function choose(source: string, person: Person | null) {
    const { [source]: _, ...others } = mappings
    setMappings(person ? { ...others, [source]: person } : others)
  }

  return (
    <Dialog
      open
      size="lg"
      dismissible={false}
      onOpenChange={() => {}}
      icon={<ShieldCheck />}
      title={text('title')}
      description={text('subtitle')}
      headerEnd={
        <IconButton label={text('skip')} size="md" className="-mt-1" onClick={skip}>
          <X />
        </IconButton>
      }
      footer={
        <>
          <Button variant="outline" onClick={skip}>
            {text('contentOnly')}
          </Button>
          <Button disabled={!isOn} onClick={confirm}>
            {text('confirm')}
          </Button>
        </>
      }
    >
      <section className="flex flex-col gap-3">
        <div className="flex items-start gap-4">
          <div className="min-w-0 flex-1">
            <h3 className="font-semibold">{text('heading')}</h3>
            <p className="mt-0.5 text-sm text-tertiary">{text('explanation')}</p>
          </div>
          <div className="flex shrink-0 items-center gap-2">
            <label htmlFor="apply-permissions">{text('apply')}</label>
            <Switch id="apply-permissions" checked={isOn} disabled={canApply !== true} onCheckedChange={setOn} />
          </div>
        </div>
        <p className="flex flex-wrap gap-x-5 border-line border-y py-2 text-sm text-tertiary">
          <span>
            {text('principals')}
            {counts?.principals ?? 0}
          </span>
          <span>
            {text('workspaceMembers')}
            {counts?.workspaceMembers ?? 0}
          </span>
          <span>
            {text('notebookMembers')}
            {counts?.notebookMembers ?? 0}
          </span>
          {isOn && (
            <strong className="font-semibold text-accent-strong">
              {text('mapped')}
              {Object.keys(mappings).length}
            </strong>
          )}
        </p>
        {canApply !== true && (
          <p className="rounded-card bg-warning-muted px-3 py-2 text-sm text-warning">
            {inspection.reason || inspection.issues?.[0] || text('unavailable')}
          </p>
        )}
        {!isOn && closedFolders.length > 0 && (
          <p className="rounded-card bg-warning-muted px-3 py-2 text-sm text-warning [overflow-wrap:anywhere]">
            {text('willOpen')}
            <IconText text={closedFolders.join(separator)} />
          </p>
        )}
        {isOn && (
          <>
            <ul className="flex flex-col divide-y divide-line">
              {principals.map((principal) => (
                <PrincipalMappingRow
                  key={principal.sourceUserId}
                  principal={principal}
                  mappings={mappings}
                  onSelect={(person) => choose(principal.sourceUserId, person)}
                />
              ))}
            </ul>
            <p className="text-sm text-tertiary">{text('note')}</p>
          </>
        )}
      </section>
    </Dialog>
  )
}

interface PrincipalMappingRowProps {
  principal: PackagePrincipal
  mappings: Mappings
  onSelect(person: Person | null): void
}

function PrincipalMappingRow({ principal, mappings, onSelect }: PrincipalMappingRowProps) {
  const { text, isChinese } = useInlineTexts(texts)
  const { sourceUserId, username, displayName, email, workspaceRole, match, closedFolders = [] } = principal
  const isMapped = mappings[sourceUserId] !== undefined
  const isKnownMatch = match === 'email' || match === 'username' || match === 'ambiguous'
  const taken = useMemo(
    () =>
      new Map(
        Object.entries(mappings).flatMap(([source, { id }]) =>
          source === sourceUserId ? [] : [[id, text('taken')] as const],
        ),
      ),
    [mappings, sourceUserId, text],
  )
  return (
    <li className="flex gap-4 py-3 max-md:flex-col max-md:gap-2">
      <div className="min-w-0 flex-1">
        <p className="flex flex-wrap items-center gap-1.5">
          <span className="font-medium">{userDisplayName({ displayName: displayName ?? null, username })}</span>
          <Badge>@{username}</Badge>
          <Badge tone="accent">{text(workspaceRole ?? 'foldersOnly')}</Badge>
        </p>
        {email && (
          <p className="truncate text-sm text-tertiary" title={email}>
            {email}
          </p>
        )}
        <p className="text-sm text-tertiary">{text(isKnownMatch ? match : 'none')}</p>
        {closedFolders.length > 0 && (
          <p className={clsx('text-sm [overflow-wrap:anywhere]', isMapped ? 'text-tertiary' : 'text-warning')}>
            {text('closed')}
            <IconText text={closedFolders.join(isChinese ? '、' : ', ')} />
          </p>
        )}
      </div>
      <div className="md:w-72">
        <UserPicker
          value={mappings[sourceUserId] ?? null}
          onChange={onSelect}
          disabledUserLabels={taken}
          placeholder={text('search')}
          idPrefix={`member-${sourceUserId}`}
        />
      </div>
    </li>
  )
}

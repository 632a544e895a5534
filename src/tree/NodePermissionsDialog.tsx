import { GitBranch, Search, ShieldCheck, Trash2, Undo2, UserPlus, Users, X } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { IconButton } from '@/ui/IconButton'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { UserAvatar } from '@/workspace/UserAvatar'
import { UserPicker } from '@/workspace/UserPicker'
import type { Person } from '@/workspace/userDisplayName'
import type { NodeMember, NodeRole } from './knowledgeTreeApi'
import type { KnowledgeTreeNode } from './model'
import { filterMembers, type MemberText, memberName, memberTexts, nodeRoles } from './nodeRoles'
import { nodeTitle } from './nodeTitle'
import { type PermissionChange, useNodeMembers } from './useNodeMembers'

const titleId = 'knowledge-tree-permissions-title'

interface NodePermissionsDialogProps {
  node: KnowledgeTreeNode
  onClose(): void
  onChanged(reason: PermissionChange): void
}

/** Who may do what with one node and all below it. */
export function NodePermissionsDialog({ node, onClose, onChanged }: NodePermissionsDialogProps) {
  const { text } = useInlineTexts(memberTexts)
  const { members, inherits, me, isLoading, busy, add, changeRole, remove } = useNodeMembers(node.id, onChanged)
  const [isAdding, setAdding] = useState(false)
  const [filter, setFilter] = useState('')
  const shown = filterMembers(members, filter, text)
  const unavailable = useMemo(() => {
    const labels = new Map(members.map(({ userId }) => [userId, text('isMember')]))
    return me ? labels.set(me.id, text('you')) : labels
  }, [members, me, text])

  return (
    <Dialog
      open
      size="lg"
      onOpenChange={(open) => !open && onClose()}
      icon={<Users />}
      title={<span id={titleId}>{text('title')}</span>}
      description={nodeTitle(node) + text('scope')}
      aria-labelledby={titleId}
      data-knowledge-tree-permissions-dialog="true"
      style={{ maxWidth: 720 }}
    >
      <div className="flex gap-3 rounded-card bg-surface px-3 py-2.5">
        {inherits ? <GitBranch className="mt-0.5 size-4" /> : <ShieldCheck className="mt-0.5 size-4" />}
        <div className="flex-1">
          <p className="font-medium">{text(inherits ? 'inherits' : 'independent')}</p>
          <p className="text-sm text-tertiary">{text(inherits ? 'inheritsText' : 'independentText')}</p>
        </div>
      </div>

      <div className="mt-4 mb-2 flex items-center gap-2">
        <h3 className="font-semibold">{text('members')}</h3>
        <span className="text-tertiary tabular-nums">{members.length}</span>
        <Button
          variant="outline"
          size="sm"
          icon={<UserPlus />}
          aria-expanded={isAdding}
          disabled={!me}
          title={text(me ? 'addMember' : 'confirmingAccount')}
          onClick={() => setAdding(!isAdding)}
          className="ml-auto"
        >
          {text('addMember')}
        </Button>
      </div>
      {isAdding && (
        <NewMember unavailable={unavailable} isBusy={busy !== null} isSending={busy === 'add'} onAdd={add} />
      )}

      <div className="relative">
        <Search aria-hidden className="absolute top-1/2 left-2.5 size-3.5 -translate-y-1/2 text-faint" />
        <input
          type="text"
          aria-label={text('search')}
          placeholder={text('search')}
          value={filter}
          onChange={(event) => setFilter(event.target.value)}
          className="ui-field pr-9 pl-8"
        />
        {filter && (
          <button
            type="button"
            aria-label={text('clearSearch')}
            onClick={() => setFilter('')}
            className="ui-icon-button absolute top-1/2 right-1 -translate-y-1/2"
          >
            <X />
          </button>
        )}
      </div>
      {isLoading ? (
        <Spinner className="mx-auto my-8 size-5 text-tertiary" />
      ) : shown.length === 0 ? (
        <p className="py-8 text-center text-tertiary">
          {text(members.length > 0 ? 'noMatch' : inherits ? 'noneInherit' : 'none')}
        </p>
      ) : (
        <ul className="mt-1 divide-y divide-line">
          {shown.map((member) => (
            <MemberRow
              key={member.userId}
              member={member}
              isOwn={member.userId === me?.id}
              inherits={inherits}
              isBusy={busy !== null}
              isChanging={busy === member.userId}
              text={text}
              onRole={(role) => changeRole(member, role)}
              onRemove={() => remove(member)}
            />
          ))}
        </ul>
      )}

      <dl
        aria-label={text('legend')}
        className="mt-4 grid gap-x-6 gap-y-1 border-line border-t pt-3 text-sm sm:grid-cols-2"
      >
        {nodeRoles.map((role) => (
          <div key={role} className="flex gap-2">
            <dt className="shrink-0 font-medium text-secondary">{text(role)}</dt>
            <dd className="text-tertiary">{text(`${role}Text`)}</dd>
          </div>
        ))}
      </dl>
    </Dialog>
  )
}

function roleOptions(text: MemberText) {
  return nodeRoles.map((value) => ({ value, label: text(value) }))
}

interface NewMemberProps {
  unavailable: ReadonlyMap<string, string>
  isBusy: boolean
  isSending: boolean
  /** Whether it worked. */
  onAdd(userId: string, role: NodeRole): Promise<boolean>
}

function NewMember({ unavailable, isBusy, isSending, onAdd }: NewMemberProps) {
  const { text, isChinese } = useInlineTexts(memberTexts)
  const [person, setPerson] = useState<Person | null>(null)
  /** Each one begins with an empty search. */
  const [added, setAdded] = useState(0)
  const [role, setRole] = useState<NodeRole>('readonly')
  return (
    <div className="mb-3 rounded-card border border-line p-3">
      <div className="flex flex-wrap gap-2">
        <div className="min-w-56 flex-1">
          <UserPicker
            key={added}
            value={person}
            onChange={setPerson}
            disabledUserLabels={unavailable}
            autoFocus={added === 0}
            idPrefix="knowledge-tree-user"
          />
        </div>
        <Select<NodeRole>
          value={role}
          onValueChange={setRole}
          options={roleOptions(text)}
          aria-label={text('newRole')}
          className="w-36"
        />
        <Button
          size="lg"
          busy={isSending}
          disabled={!person || isBusy}
          onClick={async () => {
            if (!person || !(await onAdd(person.id, role))) return
            setPerson(null)
            setAdded(added + 1)
          }}
        >
          {text('add')}
        </Button>
      </div>
      <p className="mt-2 text-sm text-tertiary">
        {text(role)}
        {isChinese ? '：' : ': '}
        {text(`${role}Text`)}
      </p>
    </div>
  )
}

interface MemberRowProps {
  member: NodeMember
  isOwn: boolean
  inherits: boolean
  /** Any change runs. */
  isBusy: boolean
  isChanging: boolean
  text: MemberText
  onRole(role: NodeRole): void
  onRemove(): void
}

function MemberRow({ member, isOwn, inherits, isBusy, isChanging, text, onRole, onRemove }: MemberRowProps) {
  const name = memberName(member, text)
  const removal = text(inherits ? 'restore' : 'remove')
  return (
    <li className="flex items-center gap-3 py-2 max-sm:flex-wrap">
      <UserAvatar name={name} avatarUrl={member.avatarUrl} className="size-8" />
      <div className="min-w-0 flex-1 max-sm:basis-[calc(100%-44px)]">
        <p className="flex items-center gap-2 font-medium">
          <span className="truncate">{name}</span>
          {isOwn && <Badge tone="accent">{text('you')}</Badge>}
        </p>
        <p className="truncate text-sm text-tertiary">
          {member.email || member.username} · {text(`${member.rolePreset}Text`)}
        </p>
      </div>
      <Select
        value={member.rolePreset}
        onValueChange={onRole}
        options={roleOptions(text)}
        disabled={isBusy || isOwn}
        aria-label={text('changeRole').replace('{name}', () => name)}
        className="w-32 max-sm:ml-11 max-sm:flex-1"
      />
      <IconButton
        size="md"
        label={`${removal} ${name}`}
        title={isOwn ? text('notOneself') : removal}
        disabled={isBusy || isOwn}
        onClick={onRemove}
      >
        {isChanging ? <Spinner /> : inherits ? <Undo2 /> : <Trash2 />}
      </IconButton>
    </li>
  )
}

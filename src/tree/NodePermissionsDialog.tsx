/*
 * Renders a dialog that lists who has a role on one tree node and lets members be added, given
 * another role or removed. Data and changes come from useNodeMembers; the dialog itself holds only
 * the filter text and whether the form for a new member is open. A missing `me` after loading
 * counts as failure, so the banner, the count and the add button wait for it. One pendingChange is
 * shared by the form and the rows, so a change in one place locks the controls that edit members
 * in the others.
 */
import { CloudOff, GitBranch, ShieldCheck, Trash2, Undo2, UserPlus, Users } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { NodeMember, NodeRole } from '@/api/routes/tree'
import { t } from '@/i18n'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { SearchField } from '@/ui/SearchField'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { UserAvatar } from '@/workspace/UserAvatar'
import { UserPicker } from '@/workspace/UserPicker'
import type { Person } from '@/workspace/userDisplayName'
import type { KnowledgeTreeNode } from './model'
import { filterMembers, memberName, nodeRoles } from './nodeRoles'
import { nodeTitle } from './nodeTitle'
import { type PermissionChange, useNodeMembers } from './useNodeMembers'
import './texts'

interface NodePermissionsDialogProps {
  node: KnowledgeTreeNode
  onClose(): void
  onChanged(reason: PermissionChange): void
}

/**
 * Links aria-labelledby of the dialog to the span in its title, so both must use this same id.
 */
const titleId = 'knowledge-tree-permissions-title'

/**
 * The body tests its states in a fixed order: loading, then failure (no `me`), then an empty
 * result, then the rows. With failure tested before emptiness, a failed load is not shown as a
 * node without members. The dialog is rendered as open throughout, so onOpenChange can only mean a
 * wish to close and goes straight to onClose; the parent closes it by no longer rendering it.
 */
export function NodePermissionsDialog({ node, onClose, onChanged }: NodePermissionsDialogProps) {
  const { t } = useTranslation()
  // pendingChange is null when idle, 'add' while a new member is being sent, and a userId while
  // that member's row is being changed. Comparing it with null locks the controls, and comparing
  // it with one value tells where to show progress.
  const { members, inherits, me, isLoading, pendingChange, load, add, changeRole, remove } = useNodeMembers(
    node.id,
    onChanged,
  )
  // Only the button toggles this, so the form stays open after a member was added and several can
  // be added in a row. Closing it unmounts NewMember, which drops the chosen person and role.
  const [isAdding, setAdding] = useState(false)
  const [filter, setFilter] = useState('')
  // The filter narrows only the rows. The count in the heading uses the full list: with 5 members
  // and a filter that fits none, it still says 5, and the text is the one for no match instead of
  // the one for an empty list.
  const shownMembers = filterMembers(members, filter)
  // Maps user ids to the reason why the picker should not offer them. The own entry is set last,
  // so that it replaces the member label if the current user is in the list too. Calling set on
  // the map is fine here because it was created just before.
  const disabledUserLabels = useMemo(() => {
    const labels = new Map(members.map(({ userId }) => [userId, t('nodeMembers.isMember')]))
    return me ? labels.set(me.id, t('nodeMembers.you')) : labels
  }, [members, me, t])
  return (
    <Dialog
      open
      size="lg"
      onOpenChange={onClose}
      icon={<Users />}
      title={<span id={titleId}>{t('nodeMembers.title')}</span>}
      description={nodeTitle(node) + t('nodeMembers.scope')}
      aria-labelledby={titleId}
      data-knowledge-tree-permissions-dialog
      style={{ maxWidth: 720 }}
    >
      {me && (
        <div className="flex gap-3 rounded-card bg-surface px-3 py-2.5">
          {inherits ? <GitBranch className="mt-0.5 size-4" /> : <ShieldCheck className="mt-0.5 size-4" />}
          <div className="flex-1">
            <p className="font-medium">{t(inherits ? 'nodeMembers.inherits' : 'nodeMembers.independent')}</p>
            <p className="text-sm text-tertiary">
              {t(inherits ? 'nodeMembers.inheritsText' : 'nodeMembers.independentText')}
            </p>
          </div>
        </div>
      )}

      <div className="mt-4 mb-2 flex items-center gap-2">
        <h3 className="font-semibold">{t('nodeMembers.members')}</h3>
        <span className="text-tertiary tabular-nums">{me && members.length}</span>
        <Button
          size="sm"
          variant="outline"
          icon={<UserPlus />}
          aria-expanded={isAdding}
          disabled={!me}
          title={t(me ? 'nodeMembers.addMember' : 'nodeMembers.confirmingAccount')}
          onClick={() => setAdding(!isAdding)}
          className="ml-auto"
        >
          {t('nodeMembers.addMember')}
        </Button>
      </div>
      {isAdding && (
        <NewMember
          disabledUserLabels={disabledUserLabels}
          busy={pendingChange !== null}
          isSending={pendingChange === 'add'}
          onAdd={add}
        />
      )}

      <SearchField label={t('nodeMembers.search')} value={filter} onChange={setFilter} />
      {isLoading ? (
        <Spinner label={t('common.loading')} className="mx-auto my-8 size-5 text-tertiary" />
      ) : !me ? (
        <EmptyState
          failed
          icon={<CloudOff />}
          title={t('nodeMembers.loadFailed')}
          action={<Button onClick={load}>{t('tree.load.retry')}</Button>}
        />
      ) : shownMembers.length === 0 ? (
        <p className="py-8 text-center text-tertiary">
          {t(
            members.length > 0 ? 'nodeMembers.noMatch' : inherits ? 'nodeMembers.noneInherit' : 'nodeMembers.noOthers',
          )}
        </p>
      ) : (
        <ul className="mt-1 divide-y divide-line">
          {shownMembers.map((member) => (
            <MemberRow
              key={member.userId}
              member={member}
              isMe={member.userId === me?.id}
              inherits={inherits}
              busy={pendingChange !== null}
              isChanging={pendingChange === member.userId}
              onRole={(role) => void changeRole(member, role)}
              onRemove={() => void remove(member)}
            />
          ))}
        </ul>
      )}

      <dl
        aria-label={t('nodeMembers.legend')}
        className="mt-4 grid gap-x-6 gap-y-1 border-line border-t pt-3 text-sm sm:grid-cols-2"
      >
        {nodeRoles.map((role) => (
          <div key={role} className="flex gap-2">
            <dt className="shrink-0 font-medium text-secondary">{t(`nodeMembers.${role}`)}</dt>
            <dd className="text-tertiary">{t(`nodeMembers.${role}Text`)}</dd>
          </div>
        ))}
      </dl>
    </Dialog>
  )
}

interface NewMemberProps {
  disabledUserLabels: ReadonlyMap<string, string>
  /**
   * True during any change, also one in a member's row, whereas isSending is true only while this
   * form's own request runs.
   */
  busy: boolean
  isSending: boolean
  /** Resolves to false if it failed. */
  onAdd(userId: string, role: NodeRole): Promise<boolean>
}

/**
 * Holds a draft of person and role until onAdd has succeeded. The role is kept afterwards, so the
 * next person gets the same one unless it is changed.
 */
function NewMember({ disabledUserLabels, busy, isSending, onAdd }: NewMemberProps) {
  const { t } = useTranslation()
  const [person, setPerson] = useState<Person | null>(null)
  /** Counts added members, as a key that resets the search field. */
  const [addedCount, setAddedCount] = useState(0)
  // A new member starts with the readonly role, so a higher one has to be chosen on purpose.
  const [role, setRole] = useState<NodeRole>('readonly')
  return (
    <div className="mb-3 rounded-card border border-line p-3">
      <div className="flex flex-wrap gap-2">
        <div className="min-w-56 flex-1">
          <UserPicker
            key={addedCount}
            value={person}
            onChange={setPerson}
            disabledUserLabels={disabledUserLabels}
            autoFocus={addedCount === 0}
            idPrefix="knowledge-tree-user"
          />
        </div>
        <Select<NodeRole>
          value={role}
          options={roleOptions()}
          aria-label={t('nodeMembers.newRole')}
          onValueChange={setRole}
          className="w-36"
        />
        <Button
          size="lg"
          busy={isSending}
          disabled={!person || busy}
          onClick={async () => {
            // After a failure the person stays selected, so the same button can send the request
            // again.
            if (!person || !(await onAdd(person.id, role))) return
            // An empty person also disables the button until somebody else is picked.
            setPerson(null)
            // The new key remounts UserPicker, which clears text typed into it that `value` does
            // not cover. As the count is then above 0, the remounted picker does not ask for focus
            // again.
            setAddedCount(addedCount + 1)
          }}
        >
          {t('nodeMembers.add')}
        </Button>
      </div>
      <p className="mt-2 text-sm text-tertiary">
        {t(`nodeMembers.${role}`)}
        {t('common.colon')}
        {t(`nodeMembers.${role}Text`)}
      </p>
    </div>
  )
}

/**
 * A function and not a constant, because the module's `t` has to run during rendering to give
 * labels in the current language. The entry 'none' is added by MemberRow where it is needed.
 */
const roleOptions = () => nodeRoles.map((value) => ({ value, label: t(`nodeMembers.${value}`) }))

interface MemberRowProps {
  member: NodeMember
  isMe: boolean
  /**
   * Decides whether the last button reads as restoring or as removing; both call the same
   * onRemove.
   */
  inherits: boolean
  /** Any change is being saved. */
  busy: boolean
  /**
   * This row's own change is being saved, which puts a spinner in place of the button's icon.
   */
  isChanging: boolean
  /**
   * Not called with 'none', which the row filters out of the Select's values.
   */
  onRole(role: NodeRole): void
  onRemove(): void
}

/**
 * Shows one member with a role Select and a button. Both are locked for the current user's own row
 * and, in all rows, while any change is pending, so a second change cannot start from here before
 * the first has ended.
 */
function MemberRow({ member, isMe, inherits, busy, isChanging, onRole, onRemove }: MemberRowProps) {
  const { t } = useTranslation()
  const name = memberName(member)
  // Somebody without access needs 'none' among the options, or the Select could not show the
  // present value. Other members don't get this option, so access is taken from them with the
  // button and not with the Select.
  const isDenied = member.rolePreset === 'none'
  // The visible tooltip uses this alone, while the accessible label adds the name, so that the
  // buttons of different rows can be told apart.
  const removeLabel = t(inherits ? 'nodeMembers.restore' : 'nodeMembers.remove')
  return (
    <li className="flex items-center gap-3 py-2 max-sm:flex-wrap">
      <UserAvatar name={name} avatarUrl={member.avatarUrl} className="size-8" />
      <div className="min-w-0 flex-1 max-sm:basis-[calc(100%-44px)]">
        <p className="flex items-center gap-2 font-medium">
          <span className="truncate">{name}</span>
          {isMe && <Badge tone="accent">{t('nodeMembers.you')}</Badge>}
        </p>
        <p className="truncate text-sm text-tertiary">
          {member.email || member.username} · {t(`nodeMembers.${member.rolePreset}Text`)}
        </p>
      </div>
      <Select
        value={member.rolePreset}
        options={isDenied ? [{ value: 'none', label: t('nodeMembers.none') }, ...roleOptions()] : roleOptions()}
        disabled={busy || isMe}
        aria-label={t('nodeMembers.changeRole', { name })}
        onValueChange={(role) => role !== 'none' && onRole(role)}
        className="w-32 max-sm:ml-11 max-sm:flex-1"
      />
      <IconButton
        label={`${removeLabel} ${name}`}
        title={isMe ? t('nodeMembers.notOneself') : removeLabel}
        size="md"
        disabled={busy || isMe}
        onClick={onRemove}
      >
        {isChanging ? <Spinner /> : inherits ? <Undo2 /> : <Trash2 />}
      </IconButton>
    </li>
  )
}

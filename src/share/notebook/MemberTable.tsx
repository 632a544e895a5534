/*
 * Shows who has access to a notebook: the owner, the collaborators, whose roles can be changed
 * here, and people admitted by other means, who are only listed. People, selection and the
 * functions that change them come from `sharing`; the table itself keeps just the search text and
 * whether the transfer dialog is open. Ticking a checkbox puts a new set into `sharing`, and the
 * bar with the bulk buttons is there while that set isn't empty. Those buttons name no members,
 * because `sharing` holds the selection. All three kinds of people use the same row, which
 * receives its controls from outside.
 */
import clsx from 'clsx'
import { Trash2 } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { NotebookMember } from '@/api/routes/sharing'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { IconButton } from '@/ui/IconButton'
import { SearchField } from '@/ui/SearchField'
import { Select } from '@/ui/Select'
import { UserAvatar } from '@/workspace/UserAvatar'
import { findMembers, memberDisplayName } from './records'
import { TransferDialog } from './TransferDialog'
import type { NotebookRole, NotebookSharing } from './useNotebookSharing'
import './texts'

export function MemberTable({ sharing, onTransferred }: { sharing: NotebookSharing; onTransferred(): void }) {
  const { t } = useTranslation()
  const { me, owner, collaborators, admitted, selected, setSelected, isBusy, mayTransfer } = sharing
  const [search, setSearch] = useState('')
  const [isTransferring, setTransferring] = useState(false)
  // The search narrows collaborators and admitted people. The owner's row doesn't depend on it.
  const shownCollaborators = findMembers(collaborators, search)
  const shownAdmitted = findMembers(admitted, search)
  // Counts the full lists, not the search results, so a search without a match keeps the heading
  // and says so below it. The heading is missing only if there are no collaborators but some
  // admitted people: with 0 and 2 it is left out, with 0 and 0 it stands above the text that there
  // are no others.
  const hasCaption = collaborators.length > 0 || admitted.length === 0
  // Users can't change their own permissions.
  const selectable = shownCollaborators.filter(({ userId }) => userId !== me?.id)
  // Refers to the rows on screen: if a search shows 2 of 5 collaborators and both are selected,
  // the box is checked. The length is tested because `every` is true for an empty list.
  const areAllSelected = selectable.length > 0 && selectable.every(({ userId }) => selected.has(userId))

  // Works on a copy and touches only the given ids, so a selection made before a search survives
  // it. With a and b selected and only c on screen, "select all" gives a, b and c, and clearing it
  // again removes just c. Members that the search hides therefore still count in the bar and for
  // its buttons.
  const changeSelection = (userIds: readonly string[], isChecked: boolean) => {
    const next = new Set(selected)
    for (const userId of userIds) isChecked ? next.add(userId) : next.delete(userId)
    setSelected(next)
  }

  // The label is also the translation key, and decides that only removing is shown as dangerous.
  // All bulk buttons are disabled while `sharing` is busy.
  const renderBulkButton = (label: 'makeViewers' | 'makeEditors' | 'remove', onClick: () => void) => (
    <Button
      size="sm"
      variant="ghost"
      disabled={isBusy}
      onClick={onClick}
      className={clsx(label === 'remove' && 'text-danger')}
    >
      {t(`notebookSharing.${label}`)}
    </Button>
  )
  return (
    <div className="rounded-card border border-line">
      <div className="flex min-h-11 flex-wrap items-center gap-x-3 gap-y-1 border-line border-b px-3 py-1.5">
        <Checkbox
          checked={areAllSelected}
          disabled={selectable.length === 0}
          aria-label={t('notebookSharing.selectAllCollaborators')}
          label={t('notebookSharing.selectAll')}
          onCheckedChange={(isChecked) =>
            changeSelection(
              selectable.map(({ userId }) => userId),
              isChecked,
            )
          }
        />
        <SearchField
          label={t('notebookSharing.searchCollaborators')}
          value={search}
          onChange={setSearch}
          className="ml-auto w-52 max-md:w-40"
        />
      </div>
      {selected.size > 0 && (
        <div className="flex flex-wrap items-center gap-1 border-line border-b bg-active px-3 py-1">
          <span className="mr-auto font-medium">{t('notebookSharing.selected', { n: selected.size })}</span>
          {renderBulkButton('makeViewers', () => void sharing.changeSelected('viewer'))}
          {renderBulkButton('makeEditors', () => void sharing.changeSelected('editor'))}
          {renderBulkButton('remove', () => void sharing.removeSelected())}
        </div>
      )}
      {owner && (
        <>
          <Caption>{t('notebookSharing.owner')}</Caption>
          <Row
            member={owner}
            isMe={owner.userId === me?.id}
            detail={t('notebookSharing.ownerText')}
            checkbox={<Checkbox checked={false} disabled aria-label={t('notebookSharing.ownerNotSelectable')} />}
            badge={<Badge>{t('notebookSharing.owner')}</Badge>}
          >
            {mayTransfer ? (
              <Button size="sm" variant="outline" onClick={() => setTransferring(true)}>
                {t('notebookSharing.transfer')}
              </Button>
            ) : (
              <span className="text-tertiary">{t('notebookSharing.canManage')}</span>
            )}
          </Row>
        </>
      )}
      {hasCaption && <Caption>{t('notebookSharing.collaborators')}</Caption>}
      {hasCaption && shownCollaborators.length === 0 && (
        <p className="px-3 pt-2 pb-5 text-center text-tertiary">
          {t(collaborators.length === 0 ? 'notebookSharing.noOthers' : 'notebookSharing.noMatch')}
        </p>
      )}
      <ul>
        {shownCollaborators.map((member) => {
          const { userId, role, email, source } = member
          // Also part of the accessible labels below, as otherwise the controls of all rows would
          // sound the same.
          const name = memberDisplayName(member)
          const labelWithName = (key: 'select' | 'roleOf') => t(`notebookSharing.${key}`, { name })
          // Disables the checkbox, the role and the remove button in the user's own row, in line
          // with `selectable`, which leaves that row out of "select all".
          const isMe = userId === me?.id
          // Any source other than these two is described as added directly. In the same way, the
          // select below shows every role but "editor" as viewer.
          const sourceKey =
            source === 'invite_link' ? 'byInvitation' : source === 'publication' ? 'byPublication' : 'directly'
          return (
            <li key={userId}>
              <Row
                member={member}
                isMe={isMe}
                detail={t(`notebookSharing.${sourceKey}`) + (email ? ` · ${email}` : '')}
                checkbox={
                  <Checkbox
                    checked={selected.has(userId)}
                    disabled={isMe}
                    aria-label={labelWithName('select')}
                    onCheckedChange={(isChecked) => changeSelection([userId], isChecked)}
                  />
                }
              >
                <Select<NotebookRole>
                  value={role === 'editor' ? 'editor' : 'viewer'}
                  options={[
                    { value: 'viewer', label: t('notebookSharing.viewer') },
                    { value: 'editor', label: t('notebookSharing.editor') },
                  ]}
                  disabled={isMe}
                  aria-label={labelWithName('roleOf')}
                  onValueChange={(next) => void sharing.changeRole(member, next)}
                  className="w-[112px]"
                />
                <IconButton
                  label={`${t('notebookSharing.removeCollaborator')} ${name}`}
                  title={t('notebookSharing.removeCollaborator')}
                  disabled={isMe}
                  onClick={() => void sharing.removeMember(member)}
                >
                  <Trash2 />
                </IconButton>
              </Row>
            </li>
          )
        })}
      </ul>
      {shownAdmitted.length > 0 && (
        <>
          <Caption>{t('notebookSharing.admitted')}</Caption>
          <ul>
            {shownAdmitted.map((person) => (
              <li key={person.userId}>
                <Row
                  member={person}
                  isMe={person.userId === me?.id}
                  detail={t(person.source === 'workspace' ? 'notebookSharing.byWorkspace' : 'notebookSharing.byGrant')}
                  checkbox={<span className="size-4" />}
                >
                  <span className="text-tertiary">{t(`notebookSharing.${person.permission}`)}</span>
                </Row>
              </li>
            ))}
          </ul>
        </>
      )}
      {isTransferring && (
        <TransferDialog sharing={sharing} onClose={() => setTransferring(false)} onTransferred={onTransferred} />
      )}
    </div>
  )
}

function Caption({ children }: { children: ReactNode }) {
  return <p className="ui-caption px-3 pt-2.5 pb-0.5">{children}</p>
}

/**
 * What the three kinds of rows have in common. The role is omitted from `member` because the row
 * doesn't show it; callers pass a select or a text as children instead.
 */
interface RowProps {
  member: Omit<NotebookMember, 'role'>
  isMe: boolean
  detail: string
  /**
   * Required, since it also holds the place in front of the avatar: the owner gets a disabled
   * checkbox and admitted people an empty box, which keeps the names in line.
   */
  checkbox: ReactNode
  badge?: ReactNode
  children: ReactNode
}

function Row({ member, isMe, detail, checkbox, badge, children }: RowProps) {
  const { t } = useTranslation()
  const name = memberDisplayName(member)
  // On narrow screens the row wraps: the text claims the full width less 92px, which moves the
  // controls to a line of their own, indented below the name.
  return (
    <div className="flex items-center gap-3 px-3 py-2 max-sm:flex-wrap">
      {checkbox}
      <UserAvatar name={name} avatarUrl={member.avatarUrl} className="size-8" />
      <div className="min-w-0 flex-1 max-sm:basis-[calc(100%-92px)]">
        <p className="flex items-center gap-1.5 font-medium">
          <span className="truncate">{name}</span>
          {isMe && <Badge tone="accent">{t('notebookSharing.myself')}</Badge>}
          {badge}
        </p>
        <p className="truncate text-sm text-tertiary max-sm:whitespace-normal">{detail}</p>
      </div>
      <div className="flex shrink-0 items-center gap-1 max-sm:ml-[68px]">{children}</div>
    </div>
  )
}

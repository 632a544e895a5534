/*
 * Shows the start view of the dialog: who can reach the notebook now, its collaborators, and
 * buttons to the two other views. What it displays comes from `sharing`; the one piece of state
 * kept here is whether the form for a new member is open. That form calls `addMember`, which
 * reloads the data, so the table and the count follow without extra work here. Opening a view or
 * finishing a transfer is reported to the parent through callbacks.
 */
import { ChevronRight, Copy, Globe, Link2, Lock, SlidersHorizontal, UserPlus } from 'lucide-react'
import { type ReactNode, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { Select } from '@/ui/Select'
import { UserPicker } from '@/workspace/UserPicker'
import type { Person } from '@/workspace/userDisplayName'
import { MemberTable } from './MemberTable'
import { FolderPasswordWarning } from './ScopeView'
import type { NotebookRole, NotebookSharing } from './useNotebookSharing'
import './texts'

interface OverviewProps {
  sharing: NotebookSharing
  onOpen(view: 'scope' | 'permissions'): void
  /**
   * Handed on to the member table. The dialog passes its own close function here.
   */
  onTransferred(): void
}

export function Overview({ sharing, onOpen, onTransferred }: OverviewProps) {
  const { t } = useTranslation()
  const [isAdding, setAdding] = useState(false)
  const { members, admitted, scope, invitation, publication, publicUrl, inviteUrl } = sharing
  // The capital letter matters: JSX treats a lowercase tag as an HTML element, not as a component
  // held in a variable.
  const Icon = { private: Lock, invite: Link2, public: Globe }[scope]
  // Undefined without a publication, which ends in the `publicRead` text below. That text is
  // displayed for the public scope alone.
  const permission = publication?.permission
  // The three texts are built on each render, and `scope` picks one of them. With scope `public`
  // and permission `comment`, for example, the result is `publicComment`. The private text differs
  // once there are admitted users, since people can then have access without being members.
  const description = {
    private: t(admitted.length > 0 ? 'notebookSharing.admittedText' : 'notebookSharing.privateText'),
    invite: t(invitation?.role === 'editor' ? 'notebookSharing.inviteEdit' : 'notebookSharing.inviteView'),
    public: t(
      permission === 'write'
        ? 'notebookSharing.publicWrite'
        : permission === 'comment'
          ? 'notebookSharing.publicComment'
          : 'notebookSharing.publicRead',
    ),
  }
  // A public link wins over an invitation link, both for copying and for the password warning, so
  // the warning concerns the link that the button copies. With neither link, `copy` gets an empty
  // string and shows a warning. The count adds members, including the owner, to admitted users: 3
  // members and 2 admitted users give 5.
  return (
    <div className="flex flex-col gap-6 px-6 py-5 max-md:px-[18px]">
      <section>
        <Heading title={t('notebookSharing.scope')}>
          <Button size="sm" variant="outline" icon={<Copy />} onClick={() => void sharing.copy(publicUrl || inviteUrl)}>
            {t('notebookSharing.copyLink')}
          </Button>
        </Heading>
        <ViewButton
          icon={<Icon />}
          title={t(`notebookSharing.${scope}Title`)}
          description={description[scope]}
          onClick={() => onOpen('scope')}
        />
        {(publicUrl ? publication : invitation)?.isBehindPassword && <FolderPasswordWarning />}
      </section>
      <section>
        <Heading title={t('notebookSharing.allCollaborators')} count={members.length + admitted.length}>
          <Button
            size="sm"
            variant="outline"
            icon={<UserPlus />}
            aria-expanded={isAdding}
            onClick={() => setAdding(!isAdding)}
          >
            {t('notebookSharing.addCollaborator')}
          </Button>
        </Heading>
        {isAdding && <AddMemberForm sharing={sharing} onAdded={() => setAdding(false)} />}
        <MemberTable sharing={sharing} onTransferred={onTransferred} />
      </section>
      <ViewButton
        icon={<SlidersHorizontal />}
        title={t('notebookSharing.permissions')}
        description={t('notebookSharing.rulesText')}
        onClick={() => onOpen('permissions')}
      />
    </div>
  )
}

/**
 * `count` is compared with undefined, so a count of 0 is still displayed, while a heading without
 * a count shows nothing.
 */
function Heading({ title, count, children }: { title: string; count?: number; children: ReactNode }) {
  return (
    <div className="mb-2 flex items-center gap-2">
      <h3 className="font-semibold">{title}</h3>
      {count !== undefined && <span className="text-tertiary tabular-nums">{count}</span>}
      <span className="ml-auto">{children}</span>
    </div>
  )
}

/**
 * A wide button that leads to another view. Its type is `button`, so it wouldn't submit a form
 * around it.
 */
function ViewButton({
  icon,
  title,
  description,
  onClick,
}: {
  icon: ReactNode
  title: string
  description: string
  onClick(): void
}) {
  return (
    <button
      type="button"
      onClick={onClick}
      className="flex w-full items-center gap-3 rounded-card border border-line px-3.5 py-2.5 text-left hover:bg-hover"
    >
      <span className="text-tertiary [&_svg]:size-[18px]">{icon}</span>
      <span className="min-w-0 flex-1">
        <span className="block font-medium">{title}</span>
        <span className="block text-sm text-tertiary">{description}</span>
      </span>
      <ChevronRight className="size-4 shrink-0 text-faint" />
    </button>
  )
}

/**
 * The parent mounts this form when it opens and unmounts it when it closes, so the chosen person
 * and role start afresh each time.
 */
function AddMemberForm({ sharing, onAdded }: { sharing: NotebookSharing; onAdded(): void }) {
  const { t } = useTranslation()
  const { me, members, isBusy, addMember } = sharing
  const [person, setPerson] = useState<Person | null>(null)
  const [role, setRole] = useState<NotebookRole>('viewer')
  // Maps user ids to the reason why they can't be picked. The current user is set last and so
  // replaces the member label: if `me` is also in `members`, the picker says `yourself`. The map
  // is memoized, so it stays the same object until the members, the user or the language function
  // change.
  const disabledUserLabels = useMemo(() => {
    const labels = new Map(members.map(({ userId }) => [userId, t('notebookSharing.isMember')]))
    return me ? labels.set(me.id, t('notebookSharing.yourself')) : labels
  }, [members, me, t])
  // Just the two roles of `NotebookRole` are offered. Ownership moves by a transfer instead.
  return (
    <div className="mb-3 flex flex-wrap gap-2 rounded-card border border-line p-3">
      <div className="min-w-56 flex-1">
        <UserPicker
          value={person}
          onChange={setPerson}
          disabledUserLabels={disabledUserLabels}
          placeholder={t('notebookSharing.findPeople')}
          autoFocus
          idPrefix="notebook-member-user"
        />
      </div>
      <Select<NotebookRole>
        value={role}
        options={[
          { value: 'viewer', label: t('notebookSharing.viewer') },
          { value: 'editor', label: t('notebookSharing.editor') },
        ]}
        aria-label={t('notebookSharing.newRole')}
        onValueChange={setRole}
        className="w-32"
      />
      <Button
        size="lg"
        busy={isBusy}
        disabled={!person}
        onClick={async () => {
          // `addMember` resolves to true after both the request and the reload have succeeded, so
          // the list is up to date when the form closes. On false the form stays open with its
          // entries, and the user can try again.
          if (person && (await addMember(person.id, role))) onAdded()
        }}
      >
        {t(isBusy ? 'notebookSharing.adding' : 'notebookSharing.add')}
      </Button>
    </div>
  )
}

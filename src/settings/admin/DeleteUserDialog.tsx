/*
 * Asks how to delete an account and then does it, either handing its data to another active user
 * or passing no receiver. On opening, two independent requests fetch the counts of the user's data
 * and the possible receivers. Their errors share one error line with the deletion itself. Deleting
 * runs through `send` for the busy state and `withTabSudo` for the token, and success ends in
 * `onDeleted`.
 */
import clsx from 'clsx'
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { ManagedUser, UserDataSummary } from '@/api/routes/accounts'
import { messageOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import { useSending } from '@/shell/feedback/useSending'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { ErrorLine } from '@/ui/Field'
import { Radio } from '@/ui/Radio'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { describeRevokedInvitations } from '@/workspace/knownInvitations'
import type { WithTabSudo } from './useTabSudo'
import './texts'

interface DeleteUserDialogProps {
  user: ManagedUser
  withTabSudo: WithTabSudo
  onClose(): void
  onDeleted(): void
}

/**
 * Pairs a field of the summary with the key of its label, in the order shown. `as const` keeps the
 * literal names, so that the compiler can check `summary[name]`.
 */
const summaryLines = [
  ['notebooks', 'userManagement.summaryNotebooks'],
  ['notes', 'userManagement.summaryNotes'],
  ['tags', 'userManagement.summaryTags'],
  ['tasks', 'userManagement.summaryTasks'],
  ['diaries', 'userManagement.summaryDiaries'],
  ['shares', 'userManagement.summaryShares'],
  ['ownedWorkspaces', 'userManagement.summaryOwnedWorkspaces'],
  ['workspaceMemberships', 'userManagement.summaryMemberships'],
] as const

export function DeleteUserDialog({ user, withTabSudo, onClose, onDeleted }: DeleteUserDialogProps) {
  const { t } = useTranslation()
  // Starts with the transfer, so that deleting without a receiver takes a deliberate choice.
  const [mode, setMode] = useState<'cascade' | 'transfer'>('transfer')
  // Empty means that no receiver is chosen, which is also the value of the first option in the
  // list.
  const [transferToId, setTransferToId] = useState('')
  /** All users who can receive the data, independent of the list's filters. */
  const [possibleReceivers, setPossibleReceivers] = useState<readonly ManagedUser[]>([])
  // The two strings are states and an object is the answer, hence the `typeof` check when
  // rendering. After a failure the box stays empty, and the error line tells why.
  const [summary, setSummary] = useState<UserDataSummary | 'loading' | 'failed'>('loading')
  const { isBusy, error, setError, send } = useSending(t('userManagement.deleteFailed'))
  const isTransfer = mode === 'transfer'

  useEffect(() => {
    let isCurrent = true
    // Shared by both requests. It stays silent once the effect has been cleaned up, so a late
    // failure cannot put its message into a dialog that has moved on.
    const showError = (error: unknown) => isCurrent && setError(messageOf(error, t('userManagement.deleteFailed')))
    // Not chained with the request below: if the counts fail to load, a receiver can still be
    // chosen and the user deleted.
    api.adminGetUserDataSummary(user.id).then(
      (answer) => isCurrent && setSummary(answer),
      (error) => {
        if (isCurrent) setSummary('failed')
        showError(error)
      },
    )
    // Asks for active users only and leaves out the user being deleted, who cannot inherit their
    // own data.
    api
      .adminListUsers({ status: 'active' })
      .then((users) => isCurrent && setPossibleReceivers(users.filter(({ id }) => id !== user.id)), showError)
    // Runs on unmounting and before the effect repeats, for example for another user, so that old
    // answers cannot overwrite newer ones.
    return () => {
      isCurrent = false
    }
  }, [user.id, t, setError])

  const deleteUser = () => {
    // The button is disabled in this state too. The check here makes sure that a transfer is not
    // sent with an empty receiver, whatever calls this function.
    if (isTransfer && !transferToId) {
      setError(t('userManagement.deleteNeedReceiver'))
      return
    }
    void send(async () => {
      // Unlike creating or editing a user, this asks for a new token each time. The receiver is
      // passed only in transfer mode, because `transferToId` keeps its value when the mode
      // changes.
      const result = await withTabSudo(
        (token) => api.adminDeleteUser(user.id, token, isTransfer ? transferToId : undefined),
        { needsNewToken: true },
      )
      // Leaves the dialog open with the chosen mode and receiver, so that the user can try again.
      if (result === 'cancelled') return
      // The message follows what the server reports as done, not the mode chosen here.
      toast.success(
        result.transferred
          ? t('userManagement.deleteTransferSuccess', { name: user.username })
          : t('userManagement.deleteSuccess'),
      )
      onDeleted()
    })
  }

  // Clears the error, since a request to choose a receiver makes no sense in the other mode. The
  // receiver itself is kept, so switching back restores it.
  const selectMode = (next: typeof mode) => {
    setMode(next)
    setError('')
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissible={!isBusy}
      title={t('userManagement.deleteTitle', { name: user.username })}
      footer={
        <DialogActions
          onCancel={onClose}
          variant={isTransfer ? 'default' : 'destructive'}
          busy={isBusy}
          disabled={isTransfer && !transferToId}
          onClick={deleteUser}
        >
          {t(isTransfer ? 'userManagement.deleteConfirmTransfer' : 'userManagement.deleteConfirmCascade')}
        </DialogActions>
      }
    >
      <div className="min-h-36 rounded-card border border-line bg-surface px-4 py-3 text-sm">
        {summary === 'loading' && (
          <p className="flex items-center gap-2 text-tertiary">
            <Spinner /> {t('userManagement.deleteLoadingSummary')}
          </p>
        )}
        {typeof summary === 'object' && (
          <>
            <p className="text-tertiary">{t('userManagement.deleteSummaryHint')}</p>
            <dl className="mt-2 grid grid-cols-2 gap-x-8 gap-y-1.5">
              {summaryLines.map(([name, label]) => (
                <div key={name} className="flex justify-between gap-2">
                  <dt className="text-secondary">{t(label)}</dt>
                  <dd className={clsx('tabular-nums', summary[name] > 0 ? 'font-semibold' : 'text-quaternary')}>
                    {summary[name]}
                  </dd>
                </div>
              ))}
            </dl>
            <p className="mt-2 whitespace-pre-line text-secondary empty:hidden">
              {describeRevokedInvitations(summary)}
            </p>
          </>
        )}
      </div>
      <div className="my-3 flex flex-col gap-2">
        <ModeCard
          checked={isTransfer}
          onChoose={() => selectMode('transfer')}
          label={t('userManagement.deleteModeTransfer')}
          description={t('userManagement.deleteModeTransferDesc')}
        >
          {isTransfer && (
            <>
              <p className="mt-1 text-sm text-tertiary">{t('userManagement.deleteTransferLinks')}</p>
              <Select
                aria-label={t('userManagement.deleteNeedReceiver')}
                value={transferToId}
                options={[
                  { value: '', label: t('userManagement.deleteSelectReceiver') },
                  ...possibleReceivers.map((other) => ({
                    value: other.id,
                    label:
                      (other.displayName ? `${other.displayName} (@${other.username})` : other.username) +
                      (other.role === 'admin' ? ` · ${t('userManagement.roleAdmin')}` : ''),
                  })),
                ]}
                onValueChange={(id) => {
                  // The choice answers the message about a missing receiver, so that message goes
                  // away.
                  setTransferToId(id)
                  setError('')
                }}
                className="mt-2.5"
              />
            </>
          )}
        </ModeCard>
        <ModeCard
          checked={!isTransfer}
          onChoose={() => selectMode('cascade')}
          label={t('userManagement.deleteModeCascade')}
          description={t('userManagement.deleteModeCascadeDesc')}
        />
      </div>
      <ErrorLine text={error} />
    </Dialog>
  )
}

interface ModeCardProps {
  checked: boolean
  onChoose(): void
  label: string
  description: string
  /**
   * Shown indented below the radio button. The transfer card passes false while it is not chosen,
   * which also omits the indented box.
   */
  children?: ReactNode
}

/**
 * Holds no state: the parent passes `checked` to both cards from one `mode`, so exactly one of
 * them is chosen.
 */
function ModeCard({ checked, onChoose, label, description, children }: ModeCardProps) {
  return (
    <div className={clsx('rounded-card border px-3.5 py-3', checked ? 'border-accent' : 'border-line')}>
      <Radio
        name="delete-mode"
        checked={checked}
        onChoose={onChoose}
        label={label}
        hint={description}
        className="font-medium"
      />
      {children && <div className="pl-6">{children}</div>}
    </div>
  )
}

/*
 * Asks for a folder's password to unlock it, or lets the user set, change or remove that password.
 * The mode and the protection state decide which fields appear and what counts as complete. Each
 * request goes through `run`, which turns failures into messages and closes the dialog only after
 * success. Results reach the caller through `onUnlocked` and `onChanged`, which are called before
 * `onClose`. The dialog itself stores no token.
 */
import { type ComponentProps, type SubmitEvent, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TextIn } from '@/i18n'
import { codeOf } from '@/lib/errors'
import { showConfirmDialog } from '@/shell/feedback'
import { useSending } from '@/shell/feedback/useSending'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { Dialog } from '@/ui/Dialog'
import { ErrorLine, WarningLine } from '@/ui/Field'
import { PasswordInput } from '@/ui/PasswordInput'
import { knowledgeTreeApi } from './knowledgeTreeApi'
import type { KnowledgeTreeNode } from './model'
import { failureMessage } from './treeStore'
import './texts'

interface FolderPasswordDialogProps {
  node: Pick<KnowledgeTreeNode, 'id' | 'title' | 'isPasswordProtected'>
  /** `unlock` opens the folder until the tab is closed, `manage` sets, changes or removes its password. */
  mode: 'unlock' | 'manage'
  onClose(): void
  onUnlocked(folderId: string, token: string): void
  onChanged(folderId: string, isProtected: boolean): void
}

/**
 * Both limits are compared with the string length, and the upper one also caps what can be typed
 * in each field.
 */
const minPasswordLength = 4
const maxPasswordLength = 64

export function FolderPasswordDialog({ node, mode, onClose, onUnlocked, onChanged }: FolderPasswordDialogProps) {
  const { t } = useTranslation()
  // Kept as state because a failed save can show that the folder has a password by now. The dialog
  // then switches from setting to changing.
  const [isProtected, setProtected] = useState(!!node.isPasswordProtected)
  const isUnlocking = mode === 'unlock'
  const needsCurrentPassword = isUnlocking || isProtected

  const [password, setPassword] = useState('')
  const [newPassword, setNewPassword] = useState('')
  const [repeatedPassword, setRepeatedPassword] = useState('')
  const [isShown, setShown] = useState(false)
  const [isWarningConfirmed, setWarningConfirmed] = useState(false)
  const { isBusy, error, setError, send } = useSending()
  // Points to the first visible field: the current password if one is needed, otherwise the new
  // one.
  const firstField = useRef<HTMLInputElement>(null)
  const formId = useId()

  // Setting a password needs the confirmed warning and both new entries; a protected folder also
  // needs the current password. Whether the entries match is checked on submit, so the user gets a
  // message instead of a disabled button.
  const isReady = isUnlocking
    ? password !== ''
    : isWarningConfirmed && newPassword && repeatedPassword && (!isProtected || password)

  const run = (work: () => Promise<void>, failureKey: TextIn<'tree.password'>) =>
    send(async () => {
      // Adding the current password field makes the form incomplete until it is filled in. The new
      // password stays typed.
      await work().catch((error) => {
        // Another user has set a password meanwhile: the dialog asks for it.
        if (codeOf(error) === 'FOLDER_PASSWORD_SET') setProtected(true)
        // Throwing again hands the readable text to `send` and skips `onClose`, so the dialog
        // stays open with the input.
        throw new Error(failureMessage(error, `tree.password.${failureKey}`))
      })
      onClose()
    })

  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    // Blocks a second request while one is running, and a submit with missing entries.
    if (isBusy || !isReady) return
    if (isUnlocking) {
      void run(async () => {
        const { unlockToken } = await knowledgeTreeApi.unlockFolder(node.id, password)
        // The token goes to the caller before the dialog closes, since closing may unmount it.
        onUnlocked(node.id, unlockToken)
      }, 'unlockFailed')
      return
    }
    // Compared before the length, so two different entries that are also too short report the
    // mismatch first.
    if (newPassword !== repeatedPassword) {
      setError(t('tree.password.mismatch'))
      return
    }
    // Accepts 4 to 64 characters, but not blanks alone: "abc" fails with 3, and four spaces fail
    // because nothing is left after trimming.
    if (newPassword.length < minPasswordLength || newPassword.length > maxPasswordLength || !newPassword.trim()) {
      setError(t('tree.password.badLength'))
      return
    }
    void run(async () => {
      // The current password is sent only for a protected folder. For others the key is absent,
      // not empty.
      const body = { newPassword, ...(isProtected && { currentPassword: password }) }
      await knowledgeTreeApi.setFolderPassword(node.id, body)
      onChanged(node.id, true)
    }, 'saveFailed')
  }

  // Needs only the current password. The new entries and the checkbox of the form play no part
  // here.
  const remove = async () => {
    if (isBusy || !password) return
    // Asks before the request starts, so the dialog isn't busy while the question is open.
    if (
      !(await showConfirmDialog({
        title: t('tree.password.remove'),
        description: t('tree.password.removeConfirm'),
        danger: true,
      }))
    ) {
      return
    }
    await run(async () => {
      await knowledgeTreeApi.removeFolderPassword(node.id, password)
      // Reports false, so the caller can update the folder without loading it again.
      onChanged(node.id, false)
    }, 'removeFailed')
  }

  // One switch for all fields: showing one password shows the others too, which makes comparing
  // the two new entries easier.
  const visibilityProps = { isShown, onShownChange: setShown }
  return (
    <Dialog
      open
      size={!isUnlocking && isProtected ? 'md' : 'sm'}
      dismissible={!isBusy}
      onOpenChange={onClose}
      initialFocus={firstField}
      title={
        isUnlocking
          ? t('tree.password.unlockTitle', { title: node.title })
          : t(isProtected ? 'tree.password.changeTitle' : 'tree.password.setTitle')
      }
      description={t(`tree.password.${isUnlocking ? 'unlockText' : isProtected ? 'changeText' : 'setText'}`)}
      footer={
        <>
          {!isUnlocking && isProtected && (
            <Button variant="ghost" disabled={isBusy || !password} onClick={remove} className="mr-auto text-danger">
              {t('tree.password.remove')}
            </Button>
          )}
          <Button variant="ghost" disabled={isBusy} onClick={onClose}>
            {t('tree.password.cancel')}
          </Button>
          <Button type="submit" form={formId} busy={isBusy} disabled={!isReady}>
            {t(isUnlocking ? 'tree.password.unlock' : 'tree.password.save')}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={submit} className="flex flex-col gap-3">
        {needsCurrentPassword && (
          <PasswordField
            {...visibilityProps}
            ref={firstField}
            label={t(isUnlocking ? 'tree.password.password' : 'tree.password.current')}
            value={password}
            onChange={setPassword}
            autoComplete="current-password"
          />
        )}
        {!isUnlocking && (
          <>
            <WarningLine>{t('tree.password.warning')}</WarningLine>
            <p className="text-sm text-tertiary">{t('tree.password.named')}</p>
            <PasswordField
              {...visibilityProps}
              ref={isProtected ? undefined : firstField}
              label={t(isProtected ? 'tree.password.new' : 'tree.password.password')}
              placeholder={t('tree.password.placeholder')}
              value={newPassword}
              onChange={setNewPassword}
              autoComplete="new-password"
            />
            <PasswordField
              {...visibilityProps}
              label={t('tree.password.confirmNew')}
              value={repeatedPassword}
              onChange={setRepeatedPassword}
              autoComplete="new-password"
            />
            <Checkbox
              checked={isWarningConfirmed}
              label={t('tree.password.understood')}
              onCheckedChange={setWarningConfirmed}
            />
          </>
        )}
        <ErrorLine text={error} />
      </form>
    </Dialog>
  )
}

/**
 * Replaces the event handler with one that receives the text, so a state setter can be passed
 * directly.
 */
interface PasswordFieldProps extends Omit<ComponentProps<typeof PasswordInput>, 'onChange'> {
  label: string
  onChange(value: string): void
}

function PasswordField({ label, onChange, ...rest }: PasswordFieldProps) {
  // A generated id ties label and input together, and stays unique with three fields in one form.
  const id = useId()
  return (
    <div>
      <label htmlFor={id} className="mb-1 block font-medium text-secondary text-sm">
        {label}
      </label>
      <PasswordInput
        {...rest}
        id={id}
        onChange={(event) => onChange(event.target.value)}
        maxLength={maxPasswordLength}
      />
    </div>
  )
}

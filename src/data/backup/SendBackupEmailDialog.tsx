/*
 * Sends a backup by email, either the existing file or a new backup of the chosen type. Recipient,
 * note and format are local state; the first and the last also decide on each render whether
 * sending is possible. `send` gets a token through `runWithSudo`, and `useServerWork` supplies the
 * busy state and the message. The dialog stays open afterwards to show the outcome, while `onSent`
 * tells the parent that there may be a new backup.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { BackupEntry, BackupType } from '@/api/routes/admin'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { Field, TextField } from '@/ui/Field'
import { Radio } from '@/ui/Radio'
import { Textarea } from '@/ui/Textarea'
import { formatDataSize } from '../formatDataSize'
import { Notice } from '../parts'
import { useServerWork } from '../useServerWork'
import type { RunWithSudo } from '../useSudo'
import { EMAIL_ADDRESS_PATTERN } from './mailAddress'
import '../texts'

interface SendBackupEmailDialogProps {
  backup: BackupEntry
  /**
   * Only the first value of the recipient field. `useState` ignores later changes of this prop, so
   * they don't replace what the user has typed.
   */
  defaultTo: string
  runWithSudo: RunWithSudo
  onClose(): void
  /** A new backup may have been created for the email. */
  onSent(): void
}

/**
 * 25 × 1,048,576 = 26,214,400. A backup of exactly this size can still be sent, because only a
 * larger one is refused.
 */
const maxAttachmentSize = 25 * 2 ** 20
/**
 * Longer notes are cut while typing or pasting: of 600 characters the first 500 remain.
 */
const maxNoteLength = 500

export function SendBackupEmailDialog({ backup, defaultTo, runWithSudo, onClose, onSent }: SendBackupEmailDialogProps) {
  const { t } = useTranslation()
  const name = useId()
  const [to, setTo] = useState(defaultTo)
  const [note, setNote] = useState('')
  // 'current' stands for the existing file. The two backup types ask the server for a new backup.
  const [format, setFormat] = useState<'current' | BackupType>('current')
  const { running, message, run } = useServerWork<'send'>()

  const recipient = to.trim()
  const isValid = EMAIL_ADDRESS_PATTERN.test(recipient)
  // Limits the existing file only, as the size of a new backup isn't known here. If a full backup
  // is too large, 'db-only' can still be chosen.
  const isTooLarge = format === 'current' && backup.size > maxAttachmentSize
  const size = formatDataSize(backup.size)
  // Each entry holds the value to send, the label and the middle part of the key for the hint:
  // 'DbOnly' leads to 'sendEmailFormatDbOnlyHint'. `as const` keeps the exact strings as types,
  // which `setFormat` needs.
  const formats = [
    ['current', t('dataManager.backup.sendEmailFormatCurrent', { type: backup.type, size }), 'Current'],
    ['full', t('dataManager.backup.sendEmailFormatFull'), 'Full'],
    ['db-only', t('dataManager.backup.sendEmailFormatDbOnly'), 'DbOnly'],
  ] as const

  // Doesn't check the recipient or the size itself. It relies on the button being disabled while
  // either is unsuitable.
  const send = () =>
    run(
      'send',
      async () => {
        // A note of nothing but spaces becomes undefined, so it is sent as no note at all.
        const result = await runWithSudo((token) =>
          api.backup.sendEmail(backup.filename, recipient, token, note.trim() || undefined, format),
        )
        if (result === 'cancelled') return null
        if (result.generatedNew) onSent()
        // Names the file that the server reports, which can be a new one, and otherwise the backup
        // the dialog was opened for.
        const values = { to: recipient, resp: result.lastResponse ?? '', filename: result.filename ?? backup.filename }
        const text = result.generatedNew ? 'sendEmailGeneratedSuccess' : 'sendEmailSuccess'
        return { kind: 'success', text: t(`dataManager.backup.${text}`, values) }
      },
      (error) => {
        // The new backup may exist even though sending it has failed.
        if (format !== 'current') onSent()
        return t('dataManager.backup.sendEmailFailed', { error })
      },
    )
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={t('dataManager.backup.sendEmailTitle')}
      description={`${backup.filename} · ${backup.type} · ${size}`}
      footer={
        <>
          <Button variant="ghost" onClick={onClose}>
            {t('common.close')}
          </Button>
          <Button busy={running !== null} disabled={!isValid || isTooLarge} onClick={send}>
            {t('dataManager.backup.sendEmailBtn')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <fieldset className="flex flex-col gap-2">
          <legend className="mb-1 text-secondary">{t('dataManager.backup.sendEmailFormat')}</legend>
          {formats.map(([value, label, hint]) => (
            <Radio
              key={value}
              name={name}
              checked={format === value}
              onChoose={() => setFormat(value)}
              label={label}
              hint={t(`dataManager.backup.sendEmailFormat${hint}Hint`)}
              className="rounded-card border border-line px-3 py-2 has-checked:border-accent has-checked:bg-active"
            />
          ))}
        </fieldset>
        {isTooLarge && <Notice message={{ kind: 'error', text: t('dataManager.backup.sendEmailTooLarge') }} />}
        <div>
          <TextField
            label={t('dataManager.backup.sendEmailTo')}
            type="email"
            placeholder={t('dataManager.backup.autoEmailPlaceholder')}
            value={to}
            onChange={setTo}
          />
          {to !== '' && !isValid && (
            <p className="mt-1 text-danger text-sm">{t('dataManager.backup.sendEmailInvalid')}</p>
          )}
        </div>
        <Field label={`${t('dataManager.backup.sendEmailNote')} (${t('dataManager.backup.sendEmailNoteOptional')})`}>
          {(id) => (
            <Textarea
              id={id}
              rows={2}
              placeholder={t('dataManager.backup.sendEmailNotePlaceholder')}
              value={note}
              onChange={(event) => setNote(event.target.value.slice(0, maxNoteLength))}
            />
          )}
        </Field>
        <Notice message={message} />
      </div>
    </Dialog>
  )
}

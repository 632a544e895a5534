import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { NewCalendarExportTarget } from '@/api/routes/habits'
import { isComposing } from '@/lib/isComposing'
import { Checkbox } from '@/ui/Checkbox'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { Input } from '@/ui/Input'
import '../texts'

export type TargetFields = Omit<NewCalendarExportTarget, 'feedId' | 'forcePathStyle'> & { usePathStyle: boolean }

interface CalendarExportTargetFormProps {
  form: TargetFields
  setForm(form: TargetFields): void
  isEdit: boolean
  busy: boolean
  onSubmit(): void
  onClose(): void
}

export function CalendarExportTargetForm({
  form,
  setForm,
  isEdit,
  busy,
  onSubmit,
  onClose,
}: CalendarExportTargetFormProps) {
  const { t } = useTranslation()
  const id = useId()
  const fields = [
    ['name', t('calendarCopies.name'), t('calendarCopies.namePlaceholder')],
    ['endpoint', 'Endpoint *', 'https://s3.example.com'],
    ['region', 'Region', 'auto'],
    ['bucket', 'Bucket *', 'sorna'],
    ['accessKeyId', 'Access Key ID *', 'AKIAIOSFODNN7EXAMPLE'],
    [
      'secretAccessKey',
      `Secret Access Key *${isEdit ? ` ${t('calendarCopies.keepSecret')}` : ''}`,
      isEdit ? t('calendarCopies.unchanged') : 'wJalrXUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKEY',
    ],
    ['pathPrefix', 'Path Prefix', 'sorna-calendar'],
    ['publicBaseUrl', 'Public Base URL *', 'https://cdn.example.com/sorna'],
  ] as const
  return (
    <Dialog
      open
      size="sm"
      onOpenChange={onClose}
      title={t(isEdit ? 'calendarCopies.editTitle' : 'calendarCopies.addTitle')}
      footer={
        <DialogActions onCancel={onClose} busy={busy} onClick={onSubmit}>
          {t(isEdit ? 'common.save' : 'calendarCopies.create')}
        </DialogActions>
      }
    >
      <div className="space-y-3">
        {fields.map(([name, label, placeholder]) => (
          <div key={name}>
            <label htmlFor={`${id}${name}`} className="block pb-1 text-secondary">
              {label}
            </label>
            <Input
              id={`${id}${name}`}
              type={name === 'secretAccessKey' ? 'password' : 'text'}
              autoComplete={name === 'secretAccessKey' ? 'new-password' : 'off'}
              value={form[name]}
              placeholder={placeholder}
              onChange={(event) => setForm({ ...form, [name]: event.target.value })}
              onKeyDown={(event) => {
                if (event.key === 'Enter' && !isComposing(event.nativeEvent) && !busy) onSubmit()
              }}
            />
          </div>
        ))}
        <Checkbox
          checked={form.usePathStyle}
          label={t('calendarCopies.pathStyle')}
          onCheckedChange={(usePathStyle) => setForm({ ...form, usePathStyle })}
        />
        <Checkbox
          checked={form.enabled}
          label={t('calendarCopies.enabled')}
          onCheckedChange={(enabled) => setForm({ ...form, enabled })}
        />
        <p className="text-sm text-tertiary">{t('calendarCopies.sealed')}</p>
      </div>
    </Dialog>
  )
}

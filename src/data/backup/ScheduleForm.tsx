/*
 * Edits the server's schedule for automatic backups. `getSchedule` turns the incoming `status`
 * into form values, and `useMergeableForm` holds them as `form` next to `mergeBase`, with which
 * the edits are compared and which is sent along when saving. If saving meets a conflict, the
 * status is fetched again and its schedule is shown. After a successful save, the form first takes
 * the sent values as saved and then informs the parent.
 */
import { CalendarClock } from 'lucide-react'
import { type ReactNode, useEffect, useId } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { AutoBackupSettings, BackupStatus } from '@/api/routes/admin'
import { showTheirsOnConflict } from '@/shell/mergeableForm'
import { useMergeableForm } from '@/shell/useMergeableForm'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { DateInput } from '@/ui/DateInput'
import { Input } from '@/ui/Input'
import { NumberInput } from '@/ui/NumberInput'
import { Radio } from '@/ui/Radio'
import { Switch } from '@/ui/Switch'
import { Block, Notice } from '../parts'
import { useServerWork } from '../useServerWork'
import type { RunWithSudo } from '../useSudo'
import { EMAIL_ADDRESS_PATTERN } from './mailAddress'
import '../texts'

interface ScheduleFormProps {
  /**
   * Null while the stored schedule isn't known. The form then shows the defaults, and the save
   * button stays disabled.
   */
  status: BackupStatus | null
  runWithSudo: RunWithSudo
  /**
   * Runs after a successful save only, not after a cancelled or failed one.
   */
  onSaved(): void
}

/**
 * Fills the form until a status arrives. `getSchedule` also takes the time and the number of kept
 * backups from here when the status lacks them, and clearing the time field brings back this time.
 */
const defaultSchedule: AutoBackupSettings = {
  enabled: false,
  intervalHours: 24,
  mode: 'interval',
  dailyAt: '03:00',
  keepCount: 15,
  emailOnSuccess: false,
  emailTo: '',
}

/**
 * Upper limit of the number field, 30 days. The slider beside it ends at 168 hours, or 7 days: for
 * 300 hours it rests at its end while the number field shows 300, and moving it sets a value of at
 * most 168.
 */
const maxHours = 720
const maxKeepCount = 100

/**
 * The switch and the save button lie outside the fieldset that is disabled with the schedule.
 * Otherwise a schedule that is turned off could neither be turned on again nor be saved as off.
 */
export function ScheduleForm({ status, runWithSudo, onSaved }: ScheduleFormProps) {
  const { t } = useTranslation()
  // Both radio buttons share this name, which makes them one group for the browser. The generated
  // id keeps them apart from other groups on the page.
  const modeName = useId()
  const { form, mergeBase, updateUnedited, showTheirs, change, markSaved } = useMergeableForm(defaultSchedule)
  const { running, message, setMessage, run } = useServerWork<'save'>()
  // Passes every new status on to the form. Null is skipped, so the defaults remain until there is
  // something stored to show.
  useEffect(() => {
    if (status) updateUnedited(getSchedule(status))
  }, [status, updateUnedited])

  // The comparison and the request use the trimmed address, while the form keeps what was typed.
  // Adding a space at the end of the address is therefore no change. The spread leaves `emailTo`
  // at its place among the keys, which matters because `JSON.stringify` writes them in order.
  const trimmed = { ...form, emailTo: form.emailTo.trim() }
  // Without the stored schedule, saving would replace it by the defaults.
  const isUnchanged = status === null || JSON.stringify(trimmed) === JSON.stringify(mergeBase)

  // Checks the address only if it would be used, that is, if both the schedule and the emails are
  // on. With the schedule off, an unfinished address doesn't stop the user from saving.
  const save = async () => {
    if (form.enabled && form.emailOnSuccess && !EMAIL_ADDRESS_PATTERN.test(trimmed.emailTo)) {
      setMessage({ kind: 'error', text: t('dataManager.backup.autoEmailInvalid') })
      return
    }
    await run(
      'save',
      async () => {
        // The request starts at once, and its promise is handed to `showTheirsOnConflict`. The
        // second argument is a function, so the status is only fetched again if it gets called.
        // `enabled` and `intervalHours` go to the server as arguments of their own and once more
        // within `trimmed`.
        const result = await showTheirsOnConflict(
          runWithSudo((token) => api.backup.setAuto(trimmed.enabled, trimmed.intervalHours, token, trimmed, mergeBase)),
          async () => showTheirs(getSchedule(await api.backup.status())),
        )
        // After cancelling, nothing is marked as saved and the edits stay in the form.
        if (result === 'cancelled') return null
        // Takes the trimmed values, as these were sent. This comes before `onSaved`, so the form
        // already counts them as saved when the parent reacts, for example by loading a new
        // status.
        markSaved(trimmed)
        onSaved()
        return { kind: 'success', text: result.message ?? t('dataManager.backup.saveAuto') }
      },
      (error) => t('dataManager.backup.saveAutoFailed', { error }),
    )
  }

  const isSaving = running !== null
  return (
    <Block
      icon={<CalendarClock />}
      title={t('dataManager.backup.autoConfigTitle')}
      text={t('dataManager.backup.autoContents')}
      action={
        <span className="flex items-center gap-2 text-secondary">
          {t(form.enabled ? 'dataManager.backup.autoEnabledLabel' : 'dataManager.backup.autoDisabledLabel')}
          <Switch
            aria-label={t('dataManager.backup.autoConfigTitle')}
            checked={form.enabled}
            onCheckedChange={(enabled) => change({ enabled })}
          />
        </span>
      }
    >
      <fieldset disabled={!form.enabled} className="flex flex-col gap-4 disabled:opacity-50">
        <div className="flex flex-wrap items-center gap-4">
          <span className="text-secondary">{t('dataManager.backup.scheduleModeLabel')}</span>
          {(['interval', 'daily'] as const).map((mode) => (
            <Radio
              key={mode}
              name={modeName}
              checked={form.mode === mode}
              onChoose={() => change({ mode })}
              label={t(
                mode === 'daily' ? 'dataManager.backup.scheduleModeDaily' : 'dataManager.backup.scheduleModeInterval',
              )}
            />
          ))}
        </div>
        {form.mode === 'interval' ? (
          <Setting label={t('dataManager.backup.intervalLabel')} hint={t('dataManager.backup.intervalHint')}>
            {(id) => (
              <>
                <input
                  type="range"
                  min={1}
                  max={168}
                  aria-label={t('dataManager.backup.intervalLabel')}
                  value={Math.min(168, form.intervalHours)}
                  onChange={(event) => change({ intervalHours: Number(event.target.value) })}
                  className="min-w-0 flex-1 accent-accent"
                />
                <NumberInput
                  id={id}
                  min={1}
                  max={maxHours}
                  value={form.intervalHours}
                  onChange={(intervalHours) => change({ intervalHours })}
                  className="w-20"
                />
                <span className="text-tertiary">{t('dataManager.backup.intervalUnit')}</span>
              </>
            )}
          </Setting>
        ) : (
          <Setting label={t('dataManager.backup.dailyAtLabel')} hint={t('dataManager.backup.dailyAtHint')}>
            {(id) => (
              <>
                <DateInput
                  id={id}
                  type="time"
                  ignoresIncomplete
                  value={form.dailyAt}
                  onChange={(dailyAt) => change({ dailyAt: dailyAt || defaultSchedule.dailyAt })}
                  className="w-32"
                />
                <span className="text-tertiary">{t('dataManager.backup.dailyAtTzNote')}</span>
              </>
            )}
          </Setting>
        )}
        <Setting label={t('dataManager.backup.keepCountLabel')} hint={t('dataManager.backup.keepCountHint')}>
          {(id) => (
            <NumberInput
              id={id}
              min={1}
              max={maxKeepCount}
              value={form.keepCount}
              onChange={(keepCount) => change({ keepCount })}
              className="w-20"
            />
          )}
        </Setting>
        <div>
          <Checkbox
            checked={form.emailOnSuccess}
            label={t('dataManager.backup.autoEmailLabel')}
            onCheckedChange={(emailOnSuccess) => change({ emailOnSuccess })}
          />
          {form.emailOnSuccess && (
            <Input
              type="email"
              aria-label={t('dataManager.backup.sendEmailTo')}
              placeholder={t('dataManager.backup.autoEmailPlaceholder')}
              value={form.emailTo}
              onChange={(event) => change({ emailTo: event.target.value })}
              className="mt-2 max-w-80"
            />
          )}
          <p className="mt-1 text-sm text-tertiary">{t('dataManager.backup.autoEmailHint')}</p>
        </div>
      </fieldset>
      <Notice message={message} />
      <Button variant="outline" busy={isSaving} disabled={isUnchanged} onClick={save} className="self-end">
        {t(isSaving ? 'dataManager.backup.savingAuto' : 'dataManager.backup.saveAuto')}
      </Button>
    </Block>
  )
}

/** The stored schedule. Older servers omit some fields. */
function getSchedule(status: BackupStatus): AutoBackupSettings {
  // Keeps the field order of `defaultSchedule`, since `isUnchanged` compares JSON strings and
  // equal values in another order would look edited. Any mode other than 'daily' becomes
  // 'interval'. An empty time is replaced by '03:00' because of `||`, whereas `??` replaces only a
  // missing count: 0 stays 0, and undefined becomes 15.
  return {
    enabled: status.autoBackupRunning,
    intervalHours: status.autoBackupIntervalHours,
    mode: status.autoBackupMode === 'daily' ? 'daily' : 'interval',
    dailyAt: status.autoBackupDailyAt || defaultSchedule.dailyAt,
    keepCount: status.autoBackupKeepCount ?? defaultSchedule.keepCount,
    emailOnSuccess: !!status.autoBackupEmailOnSuccess,
    emailTo: status.autoBackupEmailTo ?? '',
  }
}

/**
 * One row with a label, its controls and a hint below. The id is created here and handed to
 * `children` as a function argument, so the caller can put it on the control that the label
 * belongs to. In the interval row that is the number field; the slider carries its own
 * `aria-label`.
 */
function Setting({ label, hint, children }: { label: string; hint: string; children(id: string): ReactNode }) {
  const id = useId()
  return (
    <div>
      <div className="flex flex-wrap items-center gap-3">
        <label htmlFor={id} className="w-20 text-secondary">
          {label}
        </label>
        {children(id)}
      </div>
      <p className="mt-1 text-sm text-tertiary">{hint}</p>
    </div>
  )
}

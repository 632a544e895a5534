/*
 * Edits the settings of one synced folder as a draft and hands them over on save. The draft has
 * three parts: changes for the folder configuration, prefs for the conflict, deletion and
 * extraction choices, and the raw text of the exclusion patterns. The inputs merge partial updates
 * into their part, and save joins the three into the two arguments of onSave. Target, interval and
 * the automatic switch depend on each other, so a change to one of them has to respect the rules
 * for the other two.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { FolderSyncChanges, FolderSyncConfig } from '@/platform/desktopBridge'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { Field } from '@/ui/Field'
import { Select } from '@/ui/Select'
import { Textarea } from '@/ui/Textarea'
import { parseExcludePatternText } from './excludePatterns'
import type { NotebookOption } from './notebookOptions'
import { conflictPolicies, deletionPolicies, type FolderSyncPrefs, loadFolderSyncPrefs } from './prefs'
import { folderSyncFileTypes, folderSyncScheduleOptions, scheduleLabel } from './texts'
import './texts'

interface FolderSyncEditorProps {
  config: FolderSyncConfig
  notebooks: readonly NotebookOption[]
  busy: boolean
  /**
   * Settles when the attempt is over, whether it succeeded or not. The caller closes the editor,
   * so nothing here resets the draft.
   */
  onSave(changes: FolderSyncChanges, prefs: FolderSyncPrefs): Promise<void>
}

/** Starts with the stored settings. Keeps the input until it is saved or closed, even if the settings reload. */
export function FolderSyncEditor({ config, notebooks, busy, onSave }: FolderSyncEditorProps) {
  const { t } = useTranslation()
  // Picks just the editable fields. The folder id is left out because the settings page adds it
  // when it saves.
  const [changes, setChanges] = useState<FolderSyncChanges>(() => {
    const { targetNotebookId, includeSubfolders, fileTypes, enabled, intervalMinutes } = config
    return { targetNotebookId, includeSubfolders, fileTypes, enabled, intervalMinutes }
  })
  const [prefs, setPrefs] = useState(() => loadFolderSyncPrefs(config.folderId, config))
  // Holds one pattern per line as typed, so blank or half-written lines survive while editing.
  // prefs.excludePatterns keeps its old value meanwhile and is replaced only in save.
  const [excludeText, setExcludeText] = useState(() => prefs.excludePatterns.join('\n'))
  const typesId = useId()
  // Merges into the latest state instead of the rendered one, so two updates in quick succession
  // do not undo each other.
  const update = (next: Partial<FolderSyncChanges>) => setChanges((before) => ({ ...before, ...next }))
  const changePrefs = (next: Partial<FolderSyncPrefs>) => setPrefs((before) => ({ ...before, ...next }))
  // Interval and switch move together: clearing the schedule gives null and off, while ticking the
  // switch without an interval sets 60. Unticking it keeps an existing interval.
  const { targetNotebookId, includeSubfolders, fileTypes, enabled, intervalMinutes } = changes

  // Automatic sync is not saved as on without a target. Choosing 60 minutes with no notebook sets
  // enabled to true in the draft, yet the checkbox shows off and false is saved. If a notebook is
  // picked before saving, the same draft counts as on.
  const save = () =>
    onSave(
      { ...changes, enabled: enabled && targetNotebookId !== null },
      { ...prefs, excludePatterns: parseExcludePatternText(excludeText) },
    )

  // The select works with strings, so "no interval" is written as ''. On the way back Number('')
  // gives 0, which "|| null" turns into null again.
  const schedules = folderSyncScheduleOptions.map((minutes) => String(minutes ?? ''))
  // Treats 0 like null. The Set in the options below adds this value if it is not offered, so a
  // stored 45 outside the list would still be shown and kept, and a listed value does not appear
  // twice.
  const schedule = String(intervalMinutes || '')
  return (
    <div className="mt-3 ml-6.5 space-y-4 rounded-card border border-line px-4 py-3.5">
      <div>
        <p className="font-medium">{t('folderSyncPage.oneWay')}</p>
        <p className="mt-0.5 text-sm text-tertiary">{t('folderSyncPage.oneWayHint')}</p>
      </div>
      <div className="grid gap-x-4 gap-y-3 sm:grid-cols-2">
        <Field label={t('folderSyncPage.targetField')}>
          {(id) => (
            <Select
              id={id}
              value={targetNotebookId ?? ''}
              options={[
                { value: '', label: t('folderSyncPage.chooseTarget') },
                ...notebooks.map((notebook) => ({ value: notebook.id, label: notebook.label })),
              ]}
              onValueChange={(value) => update({ targetNotebookId: value || null })}
            />
          )}
        </Field>
        <Field label={t('folderSyncPage.schedule')}>
          {(id) => (
            <Select
              id={id}
              value={schedule}
              options={[...new Set([...schedules, schedule])].map((value) => ({
                value,
                label: scheduleLabel(Number(value) || null),
              }))}
              onValueChange={(value) =>
                // Choosing an interval also switches automatic sync on.
                update({ intervalMinutes: Number(value) || null, enabled: value !== '' })
              }
            />
          )}
        </Field>
        <Field label={t('folderSyncPage.conflictField')}>
          {(id) => (
            <Select
              id={id}
              value={prefs.conflictPolicy}
              options={conflictPolicies.map((value) => ({ value, label: t(`folderSyncPage.conflict.${value}`) }))}
              onValueChange={(conflictPolicy) => changePrefs({ conflictPolicy })}
            />
          )}
        </Field>
        <Field label={t('folderSyncPage.deletionField')}>
          {(id) => (
            <Select
              id={id}
              value={prefs.deletionPolicy}
              options={deletionPolicies.map((value) => ({ value, label: t(`folderSyncPage.deletion.${value}`) }))}
              onValueChange={(deletionPolicy) => changePrefs({ deletionPolicy })}
            />
          )}
        </Field>
      </div>
      <div className="flex flex-col items-start gap-2">
        <Checkbox
          checked={includeSubfolders}
          label={t('folderSyncPage.subfolders')}
          onCheckedChange={(checked) => update({ includeSubfolders: checked })}
        />
        <Checkbox
          checked={prefs.extractAttachmentText}
          label={t('folderSyncPage.extract')}
          onCheckedChange={(checked) => changePrefs({ extractAttachmentText: checked })}
        />
        <Checkbox
          checked={enabled && targetNotebookId !== null}
          disabled={targetNotebookId === null}
          label={t('folderSyncPage.automatic')}
          // Automatic sync needs an interval.
          onCheckedChange={(checked) => update({ enabled: checked, intervalMinutes: intervalMinutes || 60 })}
        />
      </div>
      <div>
        <p id={typesId} className="mb-1 text-secondary">
          {t('folderSyncPage.fileTypes')}
        </p>
        <fieldset aria-labelledby={typesId} className="flex flex-wrap gap-1.5">
          {folderSyncFileTypes.map((type) => {
            // A click removes an active type or appends an inactive one, so the list follows the
            // order of clicks. Stored types without a button stay in it untouched. Saving is
            // disabled while the list is empty.
            const isActive = fileTypes.includes(type)
            return (
              <button
                key={type}
                type="button"
                aria-pressed={isActive}
                onClick={() =>
                  update({
                    fileTypes: isActive ? fileTypes.filter((one) => one !== type) : [...fileTypes, type],
                  })
                }
                className="h-7 rounded-button border border-line px-2.5 text-tertiary hover:text-primary aria-pressed:border-accent aria-pressed:bg-accent-muted aria-pressed:text-accent-strong"
              >
                {type}
              </button>
            )
          })}
        </fieldset>
      </div>
      <Field label={t('folderSyncPage.exclusions')}>
        {(id) => (
          <>
            <Textarea
              id={id}
              rows={4}
              spellCheck={false}
              value={excludeText}
              placeholder={t('folderSyncPage.exclusionsPlaceholder')}
              onChange={(event) => setExcludeText(event.target.value)}
            />
            <p className="text-sm text-tertiary">{t('folderSyncPage.exclusionsHint')}</p>
          </>
        )}
      </Field>
      <Button busy={busy} disabled={fileTypes.length === 0} onClick={() => void save()}>
        {t('folderSyncPage.save')}
      </Button>
    </div>
  )
}

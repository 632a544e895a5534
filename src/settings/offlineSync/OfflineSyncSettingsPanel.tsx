/*
 * Draws the settings panel for the offline copy of workspaces. The stored settings come from
 * useOfflineSyncSettings and the running state from useOfflineSyncProgress. The main switch and
 * the clear button call the sync controls directly and pass the returned settings to
 * `setSettings`, whereas the choices of spaces and files go through `change`, which stores them
 * and starts a delayed sync. While the copy is switched off, one disabled fieldset blocks those
 * choices. The clear button is blocked while a sync is busy.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import {
  attachmentModes,
  clearOfflineWorkspaceCopy,
  type OfflineWorkspaceSettings,
  startOfflineWorkspaceSync,
  switchOffOfflineWorkspaceSync,
  updateOfflineSyncSettings,
} from '@/offline/workspaceSync/controls'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { IconText } from '@/ui/IconText'
import { Input } from '@/ui/Input'
import { Radio } from '@/ui/Radio'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { Switch } from '@/ui/Switch'
import { useWorkspaces } from '@/workspace/workspaces'
import { SettingsRow, SettingsSection } from '../SettingsRow'
import { StorageLocation } from './StorageLocation'
import { isOfflineSyncBusy, SyncStatus } from './SyncStatus'
import { useOfflineSyncProgress, useOfflineSyncSettings } from './useOfflineSync'
import './texts'

/**
 * Every entry of attachmentModes needs a text key here, or its option has no label.
 */
const modeTexts = { all: 'modeAll', images: 'modeImages', none: 'modeNone' } as const
/**
 * Each number needs a text named `every` plus that number, such as `every15`.
 */
const intervals = [1, 5, 15, 30, 60] as const
const gigabyte = 2 ** 30

export function OfflineSyncSettingsPanel() {
  const { t } = useTranslation()
  const progress = useOfflineSyncProgress()
  const { settings, setSettings, change } = useOfflineSyncSettings()
  const switchId = useId()

  // Switching on also ends a pause left from before, and starts the sync at once instead of after
  // the delay that `change` uses. A browser that lacks persistent storage or refuses it does not
  // stop the sync.
  const toggle = (enabled: boolean) => {
    if (!enabled) {
      setSettings(switchOffOfflineWorkspaceSync())
      return
    }
    // Asks the browser not to clear the storage when the disk is full.
    navigator.storage?.persist?.().catch(() => {})
    setSettings(updateOfflineSyncSettings({ enabled, paused: false }))
    void startOfflineWorkspaceSync({ force: true })
  }

  const clear = async () => {
    const isConfirmed = await showConfirmDialog({
      title: t('offlineSync.clearAsk'),
      description: t('offlineSync.clearText'),
      confirmText: t('offlineSync.clearConfirm'),
      danger: true,
    })
    if (!isConfirmed) return
    // Switched off before deleting, so the setting stays off even if clearing then fails, which is
    // logged and shown as a toast.
    setSettings(updateOfflineSyncSettings({ enabled: false, paused: false }))
    await clearOfflineWorkspaceCopy().catch((error) => {
      console.error('[offline-sync-settings] clearing failed', error)
      toast.error(t('offlineSync.failed'))
    })
  }
  return (
    <>
      <SettingsSection title={t('offlineSync.title')} description={t('offlineSync.intro')}>
        <SettingsRow label={t('offlineSync.keep')} hint={t('offlineSync.keepHint')} controlId={switchId}>
          {isOfflineSyncBusy(progress) && <Spinner className="size-4 text-tertiary" />}
          <Switch id={switchId} checked={settings.enabled} onCheckedChange={toggle} />
        </SettingsRow>
        <StorageLocation />
      </SettingsSection>
      <fieldset disabled={!settings.enabled} className="mb-8 transition-opacity disabled:opacity-50">
        <Spaces settings={settings} onChange={change} />
        <Files settings={settings} onChange={change} />
      </fieldset>
      <SyncStatus progress={progress} settings={settings} onSettings={setSettings} />
      <SettingsSection title={t('offlineSync.clear')} description={t('offlineSync.clearHint')}>
        <div className="pt-3">
          <Button variant="outline" disabled={isOfflineSyncBusy(progress)} onClick={clear} className="text-danger">
            {t('offlineSync.clearButton')}
          </Button>
        </div>
      </SettingsSection>
    </>
  )
}

/**
 * A change holds only the fields that differ; the panel stores them and passes the new settings
 * down again.
 */
interface ChoicesProps {
  settings: OfflineWorkspaceSettings
  onChange(changes: Partial<OfflineWorkspaceSettings>): void
}

function Spaces({ settings: { workspaceMode, workspaceIds }, onChange }: ChoicesProps) {
  const { t } = useTranslation()
  const workspaces = useWorkspaces()
  // Joins the two radios into one group. Inside the workspace list below, `name` is the
  // workspace's name instead.
  const name = useId()
  // Builds a new list and leaves the old one alone: with [a, b], selecting c gives [a, b, c] and
  // clearing a gives [b].
  const toggle = (id: string, isSelected: boolean) =>
    onChange({ workspaceIds: isSelected ? [...workspaceIds, id] : workspaceIds.filter((other) => other !== id) })
  return (
    <SettingsSection
      title={t('offlineSync.scope')}
      description={t('offlineSync.scopeHint') + t('offlineSync.lockedHint')}
    >
      {(['all', 'selected'] as const).map((mode) => (
        <Radio
          key={mode}
          name={name}
          checked={workspaceMode === mode}
          onChoose={() => onChange({ workspaceMode: mode })}
          label={t(`offlineSync.${mode}`)}
          hint={t(`offlineSync.${mode}Hint`)}
          className="py-3 font-medium text-primary"
        />
      ))}
      {workspaceMode === 'selected' && (
        <div className="flex flex-col gap-2.5 py-3 pl-6">
          {workspaces.length === 0 && <p className="text-sm text-tertiary">{t('offlineSync.noWorkspaces')}</p>}
          {workspaces.map(({ id, icon, name }) => (
            <Checkbox
              key={id}
              checked={workspaceIds.includes(id)}
              label={
                <>
                  <IconText text={icon || '🏢'} /> {name}
                </>
              }
              onCheckedChange={(isSelected) => toggle(id, isSelected)}
            />
          ))}
        </div>
      )}
    </SettingsSection>
  )
}

/**
 * One id prefix serves all four controls, with a different ending for each, so every label points
 * to its own field. Select is given strings, so an interval of 15 goes in as `15` and comes back
 * through Number.
 */
function Files({ settings, onChange }: ChoicesProps) {
  const { t } = useTranslation()
  const ids = useId()
  return (
    <SettingsSection title={t('offlineSync.files')} description={t('offlineSync.filesHint')}>
      <SettingsRow label={t('offlineSync.mode')} controlId={`${ids}mode`}>
        <Select
          id={`${ids}mode`}
          value={settings.attachmentMode}
          options={attachmentModes.map((mode) => ({ value: mode, label: t(`offlineSync.${modeTexts[mode]}`) }))}
          onValueChange={(attachmentMode) => onChange({ attachmentMode })}
          className="w-60 max-sm:w-full"
        />
      </SettingsRow>
      <SettingsRow label={t('offlineSync.wifiOnly')} controlId={`${ids}wifi`}>
        <Switch id={`${ids}wifi`} checked={settings.wifiOnly} onCheckedChange={(wifiOnly) => onChange({ wifiOnly })} />
      </SettingsRow>
      <SettingsRow label={t('offlineSync.limit')} hint={t('offlineSync.limitHint')} controlId={`${ids}limit`}>
        <LimitField
          id={`${ids}limit`}
          bytes={settings.maxAttachmentBytes}
          onChange={(maxAttachmentBytes) => onChange({ maxAttachmentBytes })}
        />
      </SettingsRow>
      <SettingsRow label={t('offlineSync.interval')} hint={t('offlineSync.intervalHint')} controlId={`${ids}interval`}>
        <Select
          id={`${ids}interval`}
          value={String(settings.intervalMinutes)}
          options={intervals.map((minutes) => ({ value: String(minutes), label: t(`offlineSync.every${minutes}`) }))}
          onValueChange={(minutes) => onChange({ intervalMinutes: Number(minutes) })}
          className="w-40 max-sm:w-full"
        />
      </SettingsRow>
    </SettingsSection>
  )
}

/**
 * Edits a limit in gigabytes that is stored in bytes. Each keystroke is reported at once; the
 * delay behind `change` joins quick ones into one sync.
 */
function LimitField({ id, bytes, onChange }: { id: string; bytes: number; onChange(bytes: number): void }) {
  /** The input while the field is being edited. */
  const [input, setInput] = useState<string | null>(null)
  // One decimal, and at least 0.1 unless the limit is exactly 0, so a tiny limit does not look
  // like none. 1,610,612,736 bytes show as 1.5, and 53,687,091 bytes, about 0.05 GB, as 0.1.
  const storedLimit = bytes === 0 ? '0' : Math.max(0.1, bytes / gigabyte).toFixed(1)
  return (
    <span className="flex shrink-0 items-center gap-2 text-secondary">
      <Input
        id={id}
        type="number"
        min={0}
        step={0.5}
        value={input ?? storedLimit}
        onChange={(event) => {
          // The raw text is kept until blur. Otherwise 1.26 would turn into 1.3 while it is being
          // typed.
          setInput(event.target.value)
          // Empty, unreadable and negative input count as 0, which is reported at once; 0.5
          // becomes 536,870,912 bytes.
          onChange(Math.round(Math.max(0, Number(event.target.value) || 0) * gigabyte))
        }}
        onBlur={() => setInput(null)}
        className="w-20 text-right"
      />
      GB
    </span>
  )
}

/*
 * Lists the folders that are synced into notes and carries out adding, running, saving and
 * removing them. Without the desktop bridge only a hint is shown. useFolders supplies the
 * configurations and notebooks, and the actions go through runAction, which marks them as busy and
 * turns errors into toasts. After a successful change the action calls load, so the cards show
 * what the bridge has stored and not a local guess. Scan results are kept apart from the
 * configurations, by folder id.
 */
import { FolderPlus, FolderSync, ShieldCheck } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TextIn } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import {
  type DesktopFolderSync,
  type FolderSyncChanges,
  type FolderSyncConfig,
  type FolderSyncScanResult,
  getDesktopFolderSync,
} from '@/platform/desktopBridge'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { WaitingLine } from '@/ui/Spinner'
import { LoadFailed } from '../security/LoadFailed'
import { FolderSyncConfigCard } from './FolderSyncConfigCard'
import { loadNotebookOptions, type NotebookOption } from './notebookOptions'
import { assignFolderToCurrentUser, type FolderSyncPrefs, loadFolderSyncPrefs, saveFolderSyncPrefs } from './prefs'
import { runFolderSync } from './runFolderSync'
import './texts'

const defaultFileTypes = ['.md', '.txt', '.html', '.pdf', '.docx']

/** Folders of this computer whose files become notes. */
export function FolderSyncSettings() {
  const { t } = useTranslation()
  const folderSync = getDesktopFolderSync()
  // The list is a component of its own because its hooks need an existing bridge and could not
  // follow this early return.
  if (!folderSync) {
    return (
      <EmptyState
        icon={<FolderSync />}
        title={t('folderSyncPage.desktopOnly')}
        description={t('folderSyncPage.desktopOnlyHint')}
      />
    )
  }
  return <FolderList folderSync={folderSync} />
}

function FolderList({ folderSync }: { folderSync: DesktopFolderSync }) {
  const { t } = useTranslation()
  const { configs, notebooks, isLoading, load } = useFolders(folderSync)
  // Lives only as long as the page is open. After that the cards fall back to the statistics
  // stored in the configuration.
  const [scans, setScans] = useState<Readonly<Record<string, FolderSyncScanResult>>>({})
  /** Ids of folders with a running action, or "create". */
  const [busyActions, setBusyActions] = useState<ReadonlySet<string>>(new Set())

  // Resolves to true or false and does not pass on an error of the task, which lets the card keep
  // its editor open on false. A task that returns early, as after a cancelled folder choice,
  // counts as success.
  const runAction = async (actionId: string, errorText: TextIn<'folderSyncPage'>, task: () => Promise<void>) => {
    // Builds a new Set because React ignores a state update with the same object. Starting from
    // the previous value keeps the marks of other folders that are busy at the same time.
    setBusyActions((before) => new Set(before).add(actionId))
    try {
      await task()
      return true
    } catch (error) {
      toast.error(messageOf(error, t(`folderSyncPage.${errorText}`)))
      return false
    } finally {
      setBusyActions((before) => new Set([...before].filter((one) => one !== actionId)))
    }
  }

  const add = () =>
    runAction('create', 'createFailed', async () => {
      // Checked before the folder dialog opens, so the user does not choose a folder in vain. The
      // first notebook becomes the initial target and can be changed in the editor.
      const [first] = notebooks
      if (!first) throw new Error(t('folderSyncPage.noNotebook'))
      const { cancelled, path } = await folderSync.selectFolder()
      // Cancelling is no error, so it ends without a toast.
      if (cancelled || !path) return
      if (configs?.some(({ folderPath }) => folderPath === path)) throw new Error(t('folderSyncPage.known'))
      // Starts switched off and without an interval, so the new folder is not set to sync
      // automatically before the user has checked its settings.
      const { ok, error, config } = await folderSync.saveConfig({
        folderPath: path,
        targetNotebookId: first.id,
        includeSubfolders: true,
        fileTypes: defaultFileTypes,
        enabled: false,
        intervalMinutes: null,
      })
      if (!ok || !config) throw new Error(error || t('folderSyncPage.createFailed'))
      // Possible only now, as the folder id comes from the answer of saveConfig. The same id is
      // then needed to store the preferences.
      assignFolderToCurrentUser(config.folderId)
      await saveFolderSyncPrefs(folderSync, config.folderId, loadFolderSyncPrefs(config.folderId, config))
      await load()
      toast.success(t('folderSyncPage.added'))
    })

  const run = ({ folderId }: FolderSyncConfig) =>
    runAction(folderId, 'syncFailed', async () => {
      const { ok, error, scanResult, ...rest } = await runFolderSync(folderId)
      // Stored before the check of ok, so the counters of a completed scan show up even if the
      // sync after it failed.
      if (scanResult?.ok) setScans((before) => ({ ...before, [folderId]: scanResult }))
      if (!ok) throw new Error(error || t('folderSyncPage.syncFailed'))
      const message = t('folderSyncPage.done', { ...rest })
      // A finished run can still hold problems: with 0 conflicts and 2 failed files the summary
      // appears as a warning.
      if (rest.conflicts || rest.failed) toast.warning(message)
      else toast.success(message)
      await load()
    })

  // The configuration goes first, so if it is refused the preferences stay as they were. Saving
  // also assigns the folder to the current user, which matters for one with an unknown account, as
  // the card lets it be edited.
  const save = ({ folderId }: FolderSyncConfig, changes: FolderSyncChanges, prefs: FolderSyncPrefs) =>
    runAction(folderId, 'saveFailed', async () => {
      const { ok, error } = await folderSync.saveConfig({ folderId, ...changes })
      if (!ok) throw new Error(error || t('folderSyncPage.saveFailed'))
      assignFolderToCurrentUser(folderId)
      await saveFolderSyncPrefs(folderSync, folderId, prefs)
      await load()
      toast.success(t('folderSyncPage.saved'))
    })

  const remove = async ({ folderId }: FolderSyncConfig) => {
    // Asked outside runAction, so the folder is not marked as busy while the dialog is open.
    const isConfirmed = await showConfirmDialog({
      title: t('folderSyncPage.removeTitle'),
      description: t('folderSyncPage.removeText'),
      confirmText: t('common.confirm'),
      danger: true,
    })
    if (!isConfirmed) return
    await runAction(folderId, 'removeFailed', async () => {
      await folderSync.removeConfig(folderId)
      await load()
      toast.success(t('folderSyncPage.removed'))
    })
  }

  // Reaches the rest of the app through events, so both names and the noteId field must match what
  // the listeners expect.
  const openNote = (noteId: string) => {
    announce('sorna:close-settings')
    announce('sorna:open-note', { noteId })
  }
  return (
    <>
      <header className="flex items-start gap-4 max-sm:flex-col">
        <div className="flex-1">
          <h3 className="font-semibold text-md">{t('folderSyncPage.heading')}</h3>
          <p className="mt-0.5 text-sm text-tertiary">{t('folderSyncPage.intro')}</p>
        </div>
        <Button icon={<FolderPlus />} busy={busyActions.has('create')} disabled={isLoading} onClick={() => void add()}>
          {t('folderSyncPage.add')}
        </Button>
      </header>
      <p className="mt-4 flex gap-2.5 rounded-card bg-surface px-3.5 py-2.5 text-sm text-tertiary">
        <ShieldCheck className="mt-px size-3.5 shrink-0" />
        {t('folderSyncPage.safety')}
      </p>
      {isLoading && !configs ? (
        <WaitingLine className="py-10">{t('folderSyncPage.loading')}</WaitingLine>
      ) : !configs ? (
        <LoadFailed onRetry={() => void load()} />
      ) : configs.length === 0 ? (
        <EmptyState
          icon={<FolderSync />}
          title={t('folderSyncPage.empty')}
          description={t('folderSyncPage.emptyHint')}
          className="mt-4 rounded-card border border-line border-dashed"
        />
      ) : (
        <ul className="mt-2 divide-y divide-line">
          {configs.map((config) => (
            <FolderSyncConfigCard
              key={config.folderId}
              config={config}
              notebooks={notebooks}
              busy={busyActions.has(config.folderId)}
              lastScan={scans[config.folderId]}
              onRun={() => void run(config)}
              onRemove={() => void remove(config)}
              onSave={(changes, prefs) => save(config, changes, prefs)}
              onOpenNote={openNote}
            />
          ))}
        </ul>
      )}
    </>
  )
}

function useFolders(folderSync: DesktopFolderSync) {
  const [configs, setConfigs] = useState<readonly FolderSyncConfig[] | null>(null)
  const [notebooks, setNotebooks] = useState<readonly NotebookOption[]>([])
  const [isLoading, setLoading] = useState(true)
  // React calls trackLatestRequest once as the initialiser and keeps its result. The stable
  // function keeps load stable too, and with it the effect below from running again.
  const [startRequest] = useState(trackLatestRequest)

  const load = useCallback(async () => {
    // If two loads overlap, only the one started last may set the list. An older answer arriving
    // late would otherwise bring back a folder that was just removed.
    const isLatest = startRequest()
    try {
      const list = await folderSync.getConfigs()
      if (isLatest()) setConfigs(list)
    } catch (error) {
      // Not rethrown, so a failed reload does not make a successful save look failed. A list
      // already shown stays, and without one the page offers a retry.
      console.warn('[FolderSyncSettings] unable to load configs', error)
    }
  }, [folderSync, startRequest])

  useEffect(() => {
    let isCurrent = true
    const options = loadNotebookOptions().then((list) => isCurrent && setNotebooks(list))
    // Waits for both lists, since adding a folder needs a notebook and its button is locked until
    // then. The cards can appear earlier, as soon as the configurations are there.
    void Promise.all([load(), options]).then(() => isCurrent && setLoading(false))
    return () => {
      isCurrent = false
    }
  }, [load])

  return { configs, notebooks, isLoading, load }
}

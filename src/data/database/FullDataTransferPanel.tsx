/*
 * Exports the server's data by creating a full backup and downloading it, and imports a zip file
 * in stages. The import uploads the file, tries the restore as a dry run, shows the resulting
 * plan, and only after a second consent creates a safety backup and restores. Both directions go
 * through run, which sets the shared busy state and turns thrown errors into a notice. That notice
 * appears in the block named by noticeSection.
 */
import { Archive, ArchiveRestore } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { messageOf } from '@/lib/errors'
import { formatArchiveSize } from '@/lib/formatBytes'
import { formatNumber } from '@/lib/formatDate'
import { pickFile } from '@/platform/pickFile'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { saveBeforeLeaving } from '@/shell/saveBeforeLeaving'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Block, type Message, Notice } from '../parts'
import { useSudo } from '../useSudo'
import '../texts'

/** In bytes: browsers upload larger files unreliably. The backup tab has no limit. */
const maxFileSize = 500 * 2 ** 20

/** Exports the whole server as a new full backup, and restores one from a file. Restoring first creates a backup. */
export function FullDataTransferPanel() {
  const { t } = useTranslation()
  const [job, setJob] = useState<'export' | 'import' | null>(null)
  const [file, setFile] = useState<File | null>(null)
  const [notice, setNotice] = useState<Message | null>(null)
  const [noticeSection, setNoticeSection] = useState<'export' | 'import'>('export')
  const runWithSudo = useSudo({
    title: t('fullData.sudoTitle'),
    description: t('fullData.sudoText'),
    placeholder: t('fullData.sudoPlaceholder'),
    confirmText: t('fullData.sudoConfirm'),
    danger: true,
  })
  const notify = (kind: Message['kind'], text: string) => setNotice({ kind, text })

  // work reports through notify and may return early or throw. An error becomes the notice of its
  // own section, and since the catch doesn't rethrow it, the job is cleared afterwards in each
  // case and the buttons come back.
  const run = async (kind: 'export' | 'import', work: () => Promise<void>) => {
    setJob(kind)
    setNoticeSection(kind)
    try {
      await work()
    } catch (error) {
      notify(
        'error',
        t(kind === 'export' ? 'fullData.exportFailed' : 'fullData.importFailed') +
          messageOf(error, t('dataFailure.unknown')),
      )
    }
    setJob(null)
  }

  const exportAll = () =>
    run('export', async () => {
      notify('info', t('fullData.making'))
      // Creating and downloading use the same token, so both belong in a single callback.
      const saved = await runWithSudo(async (token) => {
        const { filename, missingFiles } = await api.backup.create('full', token, '数据管理：完整数据手动导出')
        return { ...(await api.backup.download(filename, token)), missingFiles }
      })
      // Takes away the notice that the export is being made, as no result will replace it.
      if (saved === 'cancelled') return setNotice(null)
      const success = `${t('fullData.exported')}${saved.filename} (${formatArchiveSize(saved.size)})`
      // The archive has been downloaded but lacks some files, so its name is still given, though
      // as an error notice and without the success toast.
      if (saved.missingFiles) return notify('error', `${success} · ${t('dataManager.backup.missingFiles', saved)}`)
      notify('success', success)
      toast.success(success, 5000)
    })

  const chooseFile = async () => {
    const picked = await pickFile('.zip,application/zip')
    if (!picked) return
    setNotice(null)
    setNoticeSection('import')
    // The size is tested first, so a file outside the range isn't read at all. Exactly 500 *
    // 1,048,576 = 524,288,000 bytes still passes, and 0 doesn't.
    const isTooLarge = picked.size <= 0 || picked.size > maxFileSize
    if (isTooLarge || !(await isZipArchiveFile(picked))) {
      setFile(null)
      notify('error', t(isTooLarge ? 'fullData.tooLarge' : 'fullData.noZip'))
      return
    }
    setFile(picked)
  }

  const importAll = async () => {
    if (!file) return
    const size = formatArchiveSize(file.size)
    const isAgreed = await showConfirmDialog({
      title: t('fullData.askTitle'),
      description: `${t('fullData.file')}${file.name}\n${t('fullData.size')}${size}\n\n${t('fullData.askText')}`,
      confirmText: t('fullData.askConfirm'),
      danger: true,
    })
    if (!isAgreed) return
    await run('import', async () => {
      notify('info', t('fullData.uploading'))
      const uploadedBackup = await runWithSudo((token) => api.backup.upload(file, token, '数据管理：外部完整数据导入'))
      if (uploadedBackup === 'cancelled') return setNotice(null)
      if (uploadedBackup.type !== 'full') throw new Error(t('fullData.notFull'))
      // true asks for a dry run, whose counts fill the second dialog. It is sent without a token,
      // unlike the real restore below.
      const { success, error, dryRun } = await api.backup.restore(uploadedBackup.filename, true)
      if (!success || !dryRun) throw new Error(error || t('fullData.checkFailed'))
      // Adds up one column over all tables: a willClear of 10 and one of 5 are shown as 15 rows.
      const sum = (key: 'willClear' | 'willInsert') =>
        formatNumber(dryRun.tables.reduce((rows, table) => rows + table[key], 0))
      const { attachments, fonts } = dryRun.files
      const lines = [
        t('fullData.backup', { filename: uploadedBackup.filename }),
        t('fullData.rows', { clear: sum('willClear'), insert: sum('willInsert') }),
        t('fullData.files', { files: attachments, fonts }),
        `Schema: v${dryRun.schemaVersion}`,
        ...(dryRun.warnings ?? []),
      ]
      const isAgreed = await showConfirmDialog({
        title: t('fullData.planTitle'),
        description: `${lines.join('\n')}\n\n${t('fullData.planText')}`,
        confirmText: t('fullData.planConfirm'),
        cancelText: t('fullData.planCancel'),
        danger: true,
      })
      // saveBeforeLeaving runs only after consent, and a false answer stops the restore just as a
      // refusal does. Nothing here removes the uploaded backup, so the notice gives its name.
      if (!isAgreed || !(await saveBeforeLeaving())) {
        notify('info', t('fullData.kept', { filename: uploadedBackup.filename }))
        return
      }
      notify('info', t('fullData.saving'))
      const savedBackup = await runWithSudo(async (token) => {
        // Must come before the restore: if creating this backup throws, the restore is never sent.
        // It is also what the callback returns, so that the closing message can name the backup
        // that holds the earlier state.
        const safetyBackup = await api.backup.create('full', token, `恢复 ${uploadedBackup.filename} 前的自动安全备份`)
        const restored = await api.backup.restore(uploadedBackup.filename, false, token)
        // A restore can report failure in its answer instead of throwing, so this makes both end
        // in the catch of run.
        if (!restored.success) throw new Error(restored.error || t('fullData.restoreFailed'))
        return safetyBackup
      })
      if (savedBackup === 'cancelled') return setNotice(null)
      // Only a finished import lets go of the file; after an error or a cancelled sudo step it
      // stays chosen for another try.
      setFile(null)
      const line = t('fullData.restored', { name: savedBackup.filename })
      notify('success', line)
      toast.success(line, 8000)
    })
  }
  return (
    <div data-sorna-full-data-transfer-host className="border-line border-t pt-4">
      <Block
        icon={<Archive />}
        title={t('fullData.exportTitle')}
        text={t('fullData.exportText')}
        action={<Badge>{t('fullData.recommended')}</Badge>}
      >
        <Button
          variant="outline"
          busy={job === 'export'}
          disabled={job !== null}
          onClick={exportAll}
          className="self-start"
        >
          {t(job === 'export' ? 'fullData.exporting' : 'fullData.export')}
        </Button>
        {noticeSection === 'export' && <Notice message={notice} />}
      </Block>
      <Block icon={<ArchiveRestore />} title={t('fullData.importTitle')} text={t('fullData.importText')}>
        {file ? (
          <>
            <p className="flex items-baseline gap-3">
              <span title={file.name} className="min-w-0 truncate">
                {file.name}
              </span>
              <span className="shrink-0 text-tertiary tabular-nums">{formatArchiveSize(file.size)}</span>
              <Button size="sm" variant="ghost" onClick={() => setFile(null)}>
                {t('fullData.again')}
              </Button>
            </p>
            <Button
              variant="destructive"
              busy={job === 'import'}
              disabled={job !== null}
              onClick={importAll}
              className="self-start"
            >
              {t(job === 'import' ? 'fullData.importing' : 'fullData.import')}
            </Button>
          </>
        ) : (
          <Button variant="outline" disabled={job !== null} onClick={chooseFile} className="self-start">
            {t('fullData.choose')}
          </Button>
        )}
        {noticeSection === 'import' && <Notice message={notice} />}
        <p className="text-sm text-tertiary">{t('fullData.rest')}</p>
      </Block>
    </div>
  )
}

/** Checks the extension and the first bytes. */
async function isZipArchiveFile(file: File): Promise<boolean> {
  // The i flag lets names such as DATA.ZIP pass.
  if (!/\.zip$/i.test(file.name)) return false
  try {
    // Reading a slice avoids loading a large file into memory. The two bytes compared are the
    // letters PK; in a file too short to have them they are undefined, which gives false.
    const [p, k] = new Uint8Array(await file.slice(0, 4).arrayBuffer())
    return p === 0x50 && k === 0x4b
  } catch {
    return false
  }
}

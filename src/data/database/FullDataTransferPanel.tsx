import { Archive, ArchiveRestore } from 'lucide-react'
import { useRef, useState } from 'react'
import { api } from '@/api'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { formatBytes } from '@/lib/formatBytes'
import { formatNumber } from '@/lib/formatDate'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { failureText } from '@/shell/feedback/useSending'
import { saveBeforeLeaving } from '@/shell/saveBeforeLeaving'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Block, type Message, Notice } from '../parts'
import { useSudoWrites } from '../useSudoWrites'
import { texts } from './fullDataTexts'

/** The largest that a browser sends reliably; the backup tab takes any size. */
export const FULL_BACKUP_MAX_BYTES = 500 * 2 ** 20

export const formatFullBackupSize = (bytes: number) => formatBytes(bytes, { largestUnit: 'GB' })

/** Also in capital letters, and truly one inside. */
export async function isZipArchiveFile(file: File): Promise<boolean> {
  if (!/\.zip$/i.test(file.name)) return false
  try {
    const [p, k] = new Uint8Array(await file.slice(0, 4).arrayBuffer())
    return p === 0x50 && k === 0x4b
  } catch {
    return false
  }
}

/** A whole server in one file: out with a fresh full backup, in with a plan, a backup of today, and then the restore. */
export function FullDataTransferPanel() {
  const { text } = useInlineTexts(texts)
  const [job, setJob] = useState<'export' | 'import' | null>(null)
  const [file, setFile] = useState<File | null>(null)
  const [notice, setNotice] = useState<Message | null>(null)
  /** The section that the notice belongs to. */
  const [noticeOf, setNoticeOf] = useState<'export' | 'import'>('export')
  const picker = useRef<HTMLInputElement>(null)
  const write = useSudoWrites({
    title: text('sudoTitle'),
    description: text('sudoText'),
    placeholder: text('sudoPlaceholder'),
    confirmText: text('sudoConfirm'),
    cancelText: text('cancel'),
    danger: true,
  })
  const say = (kind: Message['kind'], line: string) => setNotice({ kind, text: line })

  const run = async (kind: 'export' | 'import', work: () => Promise<void>) => {
    setJob(kind)
    setNoticeOf(kind)
    try {
      await work()
    } catch (error) {
      say('error', text(kind === 'export' ? 'exportFailed' : 'importFailed') + failureText(error, 'error'))
    }
    setJob(null)
  }

  const exportAll = () =>
    run('export', async () => {
      say('info', text('making'))
      const saved = await write(async (token) => {
        const { filename } = await api.backup.create('full', token, '数据管理：完整数据手动导出')
        return api.backup.download(filename, token)
      })
      if (saved === 'cancelled') {
        setNotice(null)
        return
      }
      const done = `${text('exported')}${saved.filename} (${formatFullBackupSize(saved.size)})`
      say('ok', done)
      toast.success(done, 5000)
    })

  const choose = async (picked: File | undefined) => {
    setNotice(null)
    setNoticeOf('import')
    if (!picked) return
    const isTooLarge = picked.size <= 0 || picked.size > FULL_BACKUP_MAX_BYTES
    if (isTooLarge || !(await isZipArchiveFile(picked))) {
      setFile(null)
      say('error', isTooLarge ? text('tooLarge') : text('noZip'))
      return
    }
    setFile(picked)
  }

  const importAll = async () => {
    if (!file) return
    const size = formatFullBackupSize(file.size)
    const isAgreed = await showConfirmDialog({
      title: text('askTitle'),
      description: `${text('file')}${file.name}\n${text('size')}${size}\n\n${text('askText')}`,
      confirmText: text('askConfirm'),
      cancelText: text('cancel'),
      danger: true,
    })
    if (!isAgreed) return
    await run('import', async () => {
      say('info', text('uploading'))
      const arrived = await write((token) => api.backup.upload(file, token, '数据管理：外部完整数据导入'))
      if (arrived === 'cancelled') {
        setNotice(null)
        return
      }
      if (arrived.type !== 'full') throw new Error(text('notFull'))
      const { success, error, dryRun } = await api.backup.restore(arrived.filename, true)
      if (!success || !dryRun) throw new Error(error || text('checkFailed'))
      const sum = (key: 'willClear' | 'willInsert') =>
        formatNumber(dryRun.tables.reduce((rows, table) => rows + table[key], 0))
      const { attachments, fonts } = dryRun.files
      const lines = [
        text('backup') + arrived.filename,
        text('rows').replace('{clear}', sum('willClear')).replace('{insert}', sum('willInsert')),
        text('files').replace('{files}', String(attachments)).replace('{fonts}', String(fonts)),
        `Schema: v${dryRun.schemaVersion}`,
        ...(dryRun.warnings ?? []),
      ]
      const isWanted = await showConfirmDialog({
        title: text('planTitle'),
        description: `${lines.join('\n')}\n\n${text('planText')}`,
        confirmText: text('planConfirm'),
        cancelText: text('planCancel'),
        danger: true,
      })
      if (!isWanted || !(await saveBeforeLeaving())) {
        say('info', text('kept') + arrived.filename)
        return
      }
      say('info', text('saving'))
      const done = await write(async (token) => {
        const safety = await api.backup.create('full', token, `恢复 ${arrived.filename} 前的自动安全备份`)
        const restored = await api.backup.restore(arrived.filename, false, token)
        if (!restored.success) throw new Error(restored.error || text('restoreFailed'))
        return safety
      })
      if (done === 'cancelled') {
        setNotice(null)
        return
      }
      setFile(null)
      const line = text('restored').replace('{name}', done.filename)
      say('ok', line)
      toast.success(line, 8000)
    })
  }

  return (
    <div data-sorna-full-data-transfer-host="true" className="border-line border-t pt-4">
      <Block
        icon={<Archive />}
        title={text('exportTitle')}
        text={text('exportText')}
        action={<Badge>{text('recommended')}</Badge>}
      >
        <Button
          variant="outline"
          busy={job === 'export'}
          disabled={job !== null}
          onClick={exportAll}
          className="self-start"
        >
          {text(job === 'export' ? 'exporting' : 'export')}
        </Button>
        {noticeOf === 'export' && <Notice message={notice} />}
      </Block>
      <Block icon={<ArchiveRestore />} title={text('importTitle')} text={text('importText')}>
        <input
          ref={picker}
          type="file"
          hidden
          accept=".zip,application/zip"
          onChange={(event) => {
            const picked = event.target.files?.[0]
            event.target.value = ''
            void choose(picked)
          }}
        />
        {file ? (
          <>
            <p className="flex items-baseline gap-3">
              <span className="min-w-0 truncate" title={file.name}>
                {file.name}
              </span>
              <span className="shrink-0 text-tertiary tabular-nums">{formatFullBackupSize(file.size)}</span>
              <Button size="sm" variant="ghost" onClick={() => setFile(null)}>
                {text('again')}
              </Button>
            </p>
            <Button
              variant="destructive"
              busy={job === 'import'}
              disabled={job !== null}
              onClick={importAll}
              className="self-start"
            >
              {text(job === 'import' ? 'importing' : 'import')}
            </Button>
          </>
        ) : (
          <Button
            variant="outline"
            disabled={job !== null}
            onClick={() => picker.current?.click()}
            className="self-start"
          >
            {text('choose')}
          </Button>
        )}
        {noticeOf === 'import' && <Notice message={notice} />}
        <p className="text-sm text-tertiary">{text('rest')}</p>
      </Block>
    </div>
  )
}

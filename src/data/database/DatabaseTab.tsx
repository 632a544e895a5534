/*
 * Shows the size of the server's database and of the user's own data, and runs maintenance on the
 * stored files. load fetches the sizes into info, and the jobs that change stored data call it
 * again once they succeed. Each job goes through run, whose work returns a message for the
 * maintenance block, or null to say nothing. The health check fills report, which brings up
 * HealthReport; its two repairs start from that report and replace it with the one in the server's
 * answer. Both repairs need a token from runWithSudo.
 */
import { Database, HardDrive, RefreshCw, Wrench } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { AttachmentHealthReport, DataFileInfo } from '@/api/routes/admin'
import { codeOf, messageOf } from '@/lib/errors'
import { useLoad } from '@/lib/useLoad'
import { pickFile } from '@/platform/pickFile'
import { showConfirmDialog } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { formatDataSize } from '../formatDataSize'
import { Block, Notice } from '../parts'
import { useServerWork } from '../useServerWork'
import { useSudo } from '../useSudo'
import { AttachmentStorageSection } from './AttachmentStorageSection'
import { FullDataTransferPanel } from './FullDataTransferPanel'
import { HealthReport } from './HealthReport'
import '../texts'

/**
 * 'repair' stands for both repairs of the health report, which are started there and not from the
 * row of maintenance buttons.
 */
type Work = 'health' | 'scan' | 'clean' | 'vacuum' | 'repair'

/** The server's database and files: sizes, full export and import, and maintenance. */
export function DatabaseTab() {
  const { t } = useTranslation()
  // Keeps its last value while a reload runs or after one fails, so the figures stay visible
  // beside the error.
  const [info, setInfo] = useState<DataFileInfo | null>(null)
  const [isLoading, setLoading] = useState(false)
  /** Incremented by the refresh button, to reload all sections of the tab. */
  const [refreshCount, setRefreshCount] = useState(0)
  const [error, setError] = useState('')
  const { running, message, run } = useServerWork<Work>()
  const [report, setReport] = useState<AttachmentHealthReport | null>(null)
  // Calls its callback with a token and resolves to the callback's result, or to 'cancelled'.
  // Callers must test for that string before they read fields of the result.
  const runWithSudo = useSudo({
    title: t('dataManager.dataFile.repairSudoTitle'),
    description: t('dataManager.dataFile.repairSudoDesc'),
    placeholder: t('dataManager.sudoPasswordPlaceholder'),
    danger: true,
  })

  // Failures end up in error and not with the caller, so the jobs below can start it with void and
  // needn't catch.
  const load = useLoad(
    async (isLatest) => {
      setLoading(true)
      setError('')
      try {
        const found = await api.dataFile.getInfo()
        // A load that is no longer the latest must not write its answer, or slow old sizes could
        // cover newer ones. The same test guards the error and the loading flag.
        if (isLatest()) setInfo(found)
      } catch (error) {
        if (isLatest()) setError(messageOf(error, t('dataManager.dataFile.refresh')))
      }
      if (isLatest()) setLoading(false)
    },
    [t],
  )

  // A completed check can still give an 'error' message, because health.ok decides the kind. The
  // last argument of run words the other case, in which the request itself fails. The report is
  // stored before that choice, so its details appear whether or not problems were found.
  const checkHealth = () =>
    run(
      'health',
      async () => {
        const health = await api.attachmentsAdmin.scanHealth(24) // files of the last 24 hours aren't orphaned yet
        setReport(health)
        return health.ok
          ? {
              kind: 'success',
              text: t('dataManager.dataFile.healthOk', {
                attachments: health.totalAttachments,
                files: health.totalPhysicalFiles,
                total: formatDataSize(health.totalAttachmentBytes),
              }),
            }
          : {
              kind: 'error',
              text: t('dataManager.dataFile.healthIssues', {
                missing: health.missingPhysicalFiles.length,
                dangling: health.danglingReferences.length,
              }),
            }
      },
      (error) => t('dataManager.dataFile.healthFailed', { error }),
    )

  const scan = () =>
    run(
      'scan',
      async () => {
        const { dbOrphans, contentOrphans, reclaimableBytes, totalAttachmentBytes } =
          await api.attachmentsAdmin.scanOrphans(24)
        const total = formatDataSize(totalAttachmentBytes)
        const counts = { dbCount: dbOrphans.length, contentCount: contentOrphans.length }
        // Both kinds must be absent for the empty text. With 0 database and 2 content orphans the
        // sum is 2, so the result text is used with both counts.
        const isEmpty = counts.dbCount + counts.contentCount === 0
        const text = isEmpty
          ? t('dataManager.dataFile.scanOrphansEmpty', { total })
          : t('dataManager.dataFile.scanOrphansResult', {
              ...counts,
              total,
              reclaimable: formatDataSize(reclaimableBytes),
            })
        return { kind: 'success', text }
      },
      (error) => t('dataManager.dataFile.scanOrphansFailed', { error }),
    )

  const clean = () =>
    run(
      'clean',
      async () => {
        const result = await api.dataFile.cleanupOrphans()
        // Not awaited: the message needs only result, and a failed reload doesn't turn the
        // finished cleanup into a failure.
        void load()
        return {
          kind: 'success',
          text: t('dataManager.dataFile.cleanupOrphansSuccess', {
            dbRows: result.dbOrphansRemoved,
            dbFiles: result.dbOrphanFilesRemoved,
            contentRows: result.contentOrphansRemoved,
            contentFiles: result.contentOrphanFilesRemoved,
            diskFiles: result.diskOrphansRemoved,
            diskSize: formatDataSize(result.diskOrphanBytes),
            totalSize: formatDataSize(result.totalFreedBytes),
          }),
        }
      },
      (error) => t('dataManager.dataFile.cleanupOrphansFailed', { error }),
    )

  const vacuum = () =>
    run(
      'vacuum',
      async () => {
        const { before, after, freed } = await api.dataFile.vacuum()
        void load()
        return {
          kind: 'success',
          text: t('dataManager.dataFile.vacuumSuccess', {
            before: formatDataSize(before.total),
            after: formatDataSize(after.total),
            freed: formatDataSize(freed),
          }),
        }
      },
      (error) => t('dataManager.dataFile.vacuumFailed', { error }),
    )

  // Asks up to three things besides the sudo step: which file to use, whether to store it for this
  // entry and, if the server answers ANOTHER_FILE, whether to use it all the same. run starts only
  // after the first two, so nothing counts as repairing while they are open.
  const replaceMissing = async (entry: AttachmentHealthReport['missingPhysicalFiles'][number]) => {
    // Comes before the dialog, which shows the picked file's name and size next to the filename of
    // the entry.
    const file = await pickFile()
    if (!file) return
    const isAgreed = await showConfirmDialog({
      title: t('dataManager.dataFile.repairUploadConfirmTitle'),
      description: t('dataManager.dataFile.repairUploadConfirmDesc', {
        id: entry.id,
        filename: entry.filename,
        file: file.name,
        size: formatDataSize(file.size),
      }),
      confirmText: t('dataManager.dataFile.repairUploadConfirm'),
      danger: true,
    })
    if (!isAgreed) return
    await run(
      'repair',
      async () => {
        // force is the one difference between the two attempts. Each goes through runWithSudo, so
        // the forced one gets its token there too.
        const upload = (force: boolean) =>
          runWithSudo((token) => api.attachmentsAdmin.uploadMissingReplacement(entry.id, file, token, { force }))
        const result = await upload(false).catch(async (error) => {
          // Other failures go on to run and its failure text; this code alone leads to a question.
          if (codeOf(error) !== 'ANOTHER_FILE') throw error
          const isAgreed = await showConfirmDialog({
            title: t('dataManager.dataFile.repairAnotherTitle'),
            description: t('dataManager.dataFile.repairAnotherDesc', { file: file.name, filename: entry.filename }),
            confirmText: t('dataManager.dataFile.repairAnotherConfirm'),
            danger: true,
          })
          // Declining gives the same value as a cancelled runWithSudo, so one check below handles
          // both and the report stays as it was.
          return isAgreed ? upload(true) : 'cancelled'
        })
        if (result === 'cancelled') return null
        setReport(result.health)
        void load()
        const values = { rows: result.repairedRows, size: formatDataSize(result.size) }
        return { kind: 'success', text: t('dataManager.dataFile.repairUploadSuccess', values) }
      },
      (error) => t('dataManager.dataFile.repairUploadFailed', { error }),
    )
  }

  // Acts on every dangling reference of the report, including those that HealthReport leaves out
  // of its shortened list.
  const removeDangling = async () => {
    const references = report?.danglingReferences ?? []
    // Several notes can refer to one attachment, and one note to several, so both lists are made
    // distinct. References to a1 in n1, a1 in n2 and a2 in n1 give the attachments a1, a2 and the
    // notes n1, n2, while the dialog speaks of 3 references in 2 notes.
    const attachmentIds = [...new Set(references.map(({ attachmentId }) => attachmentId))]
    const noteIds = [...new Set(references.map(({ noteId }) => noteId))]
    const isAgreed = await showConfirmDialog({
      title: t('dataManager.dataFile.repairDanglingConfirmTitle'),
      description: t('dataManager.dataFile.repairDanglingConfirmDesc', {
        notes: noteIds.length,
        refs: references.length,
      }),
      confirmText: t('dataManager.dataFile.repairDanglingConfirm'),
      danger: true,
    })
    if (!isAgreed) return
    await run(
      'repair',
      async () => {
        const result = await runWithSudo((token) =>
          api.attachmentsAdmin.removeDanglingReferences({ attachmentIds, noteIds }, token),
        )
        if (result === 'cancelled') return null
        setReport(result.health)
        void load()
        const values = { refs: result.referencesRemoved, notes: result.notesUpdated }
        return { kind: 'success', text: t('dataManager.dataFile.repairDanglingSuccess', values) }
      },
      (error) => t('dataManager.dataFile.repairDanglingFailed', { error }),
    )
  }

  // Each row holds the kind of work, its label, its label while running and its starter. The const
  // assertion keeps the strings as literal types, so the translation keys built from them stay
  // exact.
  const maintenance = [
    ['health', 'healthCheckButton', 'checkingHealth', checkHealth],
    ['scan', 'scanOrphansButton', 'scanningOrphans', scan],
    ['clean', 'cleanupOrphansButton', 'cleaningOrphans', clean],
    ['vacuum', 'vacuumButton', 'vacuuming', vacuum],
  ] as const
  return (
    <>
      <Block
        icon={<HardDrive />}
        title={t('dataManager.dataFile.usageSectionTitle')}
        action={
          <Button
            size="sm"
            variant="ghost"
            icon={<RefreshCw />}
            busy={isLoading}
            onClick={() => {
              // load renews only the sizes in this block. The raised count is the key of
              // AttachmentStorageSection, and a changed key makes React discard that section and
              // mount it anew.
              void load()
              setRefreshCount(refreshCount + 1)
            }}
          >
            {t(isLoading ? 'dataManager.dataFile.refreshing' : 'dataManager.dataFile.refresh')}
          </Button>
        }
      >
        {error && <Notice message={{ kind: 'error', text: error }} />}
        {info && <Usage info={info} />}
      </Block>
      <AttachmentStorageSection key={refreshCount} />
      <FullDataTransferPanel />
      <Block
        icon={<Wrench />}
        title={t('dataManager.dataFile.maintenanceSectionTitle')}
        text={t('dataManager.dataFile.maintenanceDescription')}
      >
        <Notice message={message} />
        <div className="flex flex-wrap gap-2">
          {maintenance.map(([work, label, busyLabel, start]) => (
            <Button
              key={work}
              variant="outline"
              busy={running === work}
              disabled={running !== null && !(work === 'clean' && running === 'repair')}
              onClick={start}
            >
              {t(`dataManager.dataFile.${running === work ? busyLabel : label}`)}
            </Button>
          ))}
        </div>
        {report && (
          <HealthReport
            report={report}
            isRepairing={running === 'repair'}
            onReplace={replaceMissing}
            onRemoveDangling={removeDangling}
          />
        )}
      </Block>
    </>
  )
}

/**
 * Draws two columns of the same form, the user's own data and the whole system. The large figure
 * in each is a total from the server, not the sum of the rows below it.
 */
function Usage({ info: { user, dbFile, system } }: { info: DataFileInfo }) {
  const { t } = useTranslation()
  const label = (key: 'myData' | 'systemTotal') => t(`dataManager.dataFile.${key}`)
  // The names also serve as React keys, so they must differ within one list.
  const userFacts = [
    [t('dataManager.dataFile.myNotes'), `${user.notes.count} · ${formatDataSize(user.notes.bytes)}`],
    [t('dataManager.dataFile.myAttachments'), `${user.attachments.count} · ${formatDataSize(user.attachments.bytes)}`],
    [t('dataManager.dataFile.myNotebooks'), user.notebookCount],
  ] as const
  // Rows for wal and shm appear only above 0 bytes. The data directory needs just a number, so a
  // size of 0 is still shown there. Spreading an empty array adds no row.
  const systemFacts = [
    [t('dataManager.dataFile.dbFileMain'), formatDataSize(dbFile.main)],
    ...(dbFile.wal > 0 ? [[t('dataManager.dataFile.dbFileWal'), formatDataSize(dbFile.wal)] as const] : []),
    ...(dbFile.shm > 0 ? [[t('dataManager.dataFile.dbFileShm'), formatDataSize(dbFile.shm)] as const] : []),
    ...(typeof system.dataDirBytes === 'number'
      ? [[t('dataManager.dataFile.dataDirSize'), formatDataSize(system.dataDirBytes)] as const]
      : []),
    [t('dataManager.dataFile.noteCount'), system.noteCount],
    [t('dataManager.dataFile.userCount'), system.userCount],
  ] as const
  return (
    <div className="grid gap-x-8 gap-y-4 sm:grid-cols-2">
      {(
        [
          ['myData', user.totalBytes, userFacts],
          ['systemTotal', dbFile.total, systemFacts],
        ] as const
      ).map(([key, total, facts]) => (
        <section key={key}>
          <h5 className="flex items-center gap-1.5 text-tertiary text-xs [&>svg]:size-3.5">
            <Database />
            {label(key)}
          </h5>
          <p className="mt-1 font-semibold text-lg tabular-nums">{formatDataSize(total)}</p>
          <dl className="mt-1.5 grid grid-cols-[1fr_auto] gap-y-1 text-sm">
            {facts.map(([name, value]) => (
              <div key={name} className="contents">
                <dt className="text-tertiary">{name}</dt>
                <dd className="text-secondary tabular-nums">{value}</dd>
              </div>
            ))}
          </dl>
        </section>
      ))}
    </div>
  )
}

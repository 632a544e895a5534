/*
 * Provides two AI buttons for selected notes, and the dialog that confirms moves. Both buttons
 * share one job state, so a running job disables both. A scan fills the plan, a plan with entries
 * shows the dialog, and confirming starts the move as a job of its own. The code of the actions is
 * loaded when a job needs it.
 */
import clsx from 'clsx'
import { Loader, Sparkles, Tags } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { NoteListItem } from '@/api/records'
import { toast } from '@/shell/feedback'
import { IconButton } from '@/ui/IconButton'
import { lazyComponent } from '@/ui/lazyComponent'
import { useNoteContext } from '../commands/context'
import type { AiClassifyPlanEntry } from './AiClassifyConfirmDialog'

/**
 * A `total` of 0 means that the number of notes isn't known yet, so no progress is shown.
 */
interface Job {
  kind: 'tags' | 'scan' | 'move'
  done: number
  total: number
}

const ConfirmDialog = lazyComponent(async () => (await import('./AiClassifyConfirmDialog')).AiClassifyConfirmDialog, {
  Waiting: () => null,
})

export function useBulkAi(getSelected: () => readonly NoteListItem[]): { buttons: ReactNode; dialog: ReactNode } {
  const { t } = useTranslation()
  const context = useNoteContext()
  const [job, setJob] = useState<Job | null>(null)
  const [plan, setPlan] = useState<readonly AiClassifyPlanEntry[]>([])

  const runJob = async (
    kind: Job['kind'],
    run: (
      bulk: Awaited<ReturnType<typeof loadBulk>>,
      onProgress: (done: number, total: number) => void,
    ) => Promise<void>,
  ) => {
    if (job) return
    // Set before the module loads, so the buttons are already disabled during the download.
    setJob({ kind, done: 0, total: 0 })
    try {
      // Loading the module is inside the `try`, so a failed download is reported like a failed
      // action.
      await run(await loadBulk(), (done, total) => setJob({ kind, done, total }))
    } catch (error) {
      console.error('[NoteList] AI action failed:', error)
      toast.error(t('notes.actionFailed'))
    }
    // Reached after success and failure alike; otherwise the buttons would stay disabled.
    setJob(null)
  }

  // The leading space separates the numbers from the label, as in "Label 3/8".
  const progress = job && job.total > 0 ? ` ${job.done}/${job.total}` : ''
  const button = (kinds: readonly Job['kind'][], icon: ReactNode, label: string, tip: string, onClick: () => void) => {
    // The second button stands for both the scan and the move, so it shows the progress of either.
    const isRunning = job !== null && kinds.includes(job.kind)
    return (
      <IconButton
        label={isRunning ? label + progress : label}
        title={tip}
        disabled={job !== null}
        onClick={onClick}
        className={clsx(isRunning && 'w-auto! gap-1 px-1.5 opacity-100!')}
      >
        {isRunning ? <Loader className="animate-spin" /> : icon}
        {isRunning && <span className="text-xs tabular-nums">{progress}</span>}
      </IconButton>
    )
  }

  return {
    buttons: (
      <>
        {button(
          ['tags'],
          <Tags />,
          t('noteList.bulkAiTags'),
          t('noteList.bulkAiTagsTip'),
          () => void runJob('tags', ({ generateTags }, onProgress) => generateTags(context, getSelected(), onProgress)),
        )}
        {button(
          ['scan', 'move'],
          <Sparkles />,
          t(job?.kind === 'scan' ? 'noteList.bulkAiClassifyScanning' : 'noteList.bulkAiClassify'),
          t('noteList.bulkAiClassifyTip'),
          () =>
            void runJob('scan', async ({ planClassification }, onProgress) =>
              setPlan(await planClassification(context, getSelected(), onProgress)),
            ),
        )}
      </>
    ),
    dialog: plan.length > 0 && (
      <ConfirmDialog
        plan={plan}
        onChange={setPlan}
        onCancel={() => setPlan([])}
        onConfirm={() => {
          // This closes the dialog. The next line still sees the `plan` of this render, so the
          // move gets its entries.
          setPlan([])
          void runJob('move', ({ applyClassification }, onProgress) => applyClassification(context, plan, onProgress))
        }}
      />
    ),
  }
}

const loadBulk = () => import('./bulk')

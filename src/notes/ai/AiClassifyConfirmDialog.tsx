/*
 * Lets the user choose which suggested moves to carry out. The parent owns the plan: each tick
 * builds a new plan with changed `checked` flags and hands it to `onChange`. Confirming passes no
 * data, so the result is whatever the parent's current plan has checked.
 */
import { ArrowRight, Sparkles } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Checkbox } from '@/ui/Checkbox'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import '../texts'

/**
 * One suggested move. The confidence is only displayed, as a rounded percentage such as 88% for
 * 0.876, and has no influence on order or selection here.
 */
export interface AiClassifyPlanEntry {
  /**
   * Also the list key and the means to find the entry on a tick, so a note may occur only once in
   * a plan. Two entries with the same id would be toggled together.
   */
  noteId: string
  noteTitle: string
  fromNotebookName: string
  /**
   * Passed through unchanged, as the dialog shows only path or name.
   */
  toNotebookId: string
  toNotebookName: string
  /** Path of the notebook, including its parent folders. */
  toPath?: string
  /** 0 to 1. */
  confidence: number
  checked: boolean
}

interface AiClassifyConfirmDialogProps {
  plan: readonly AiClassifyPlanEntry[]
  /**
   * Receives the whole plan, not just the changed entry. The given plan is never modified.
   */
  onChange(plan: readonly AiClassifyPlanEntry[]): void
  onCancel(): void
  onConfirm(): void
}

/** Shows the suggested moves; only checked notes are moved. */
export function AiClassifyConfirmDialog({ plan, onChange, onCancel, onConfirm }: AiClassifyConfirmDialogProps) {
  const { t } = useTranslation()
  const count = plan.filter(({ checked }) => checked).length
  // Also true for an empty plan, but confirming is disabled then because the count is 0. With 3
  // entries, 3 checked show a tick, 1 or 2 the mixed state and 0 an empty box. A click sets all
  // flags to `!isAll`, so the mixed state turns into all checked.
  const isAll = count === plan.length
  return (
    <Dialog
      open
      onOpenChange={onCancel}
      icon={<Sparkles />}
      title={t('noteList.bulkAiClassifyConfirmTitle')}
      description={t('noteList.bulkAiClassifyConfirmSubtitle', { count: plan.length })}
      footer={
        <DialogActions onCancel={onCancel} disabled={count === 0} onClick={onConfirm}>
          {t('noteList.bulkAiClassifyConfirmMove', { count })}
        </DialogActions>
      }
    >
      <div className="flex items-center justify-between border-line border-b pb-2">
        <Checkbox
          checked={isAll || (count > 0 && 'indeterminate')}
          label={t(isAll ? 'noteList.bulkAiClassifyUnselectAll' : 'noteList.bulkAiClassifySelectAll')}
          onCheckedChange={() => onChange(plan.map((entry) => ({ ...entry, checked: !isAll })))}
        />
        <span className="text-sm text-tertiary tabular-nums">
          {count}/{plan.length}
        </span>
      </div>
      <ul className="divide-y divide-line">
        {plan.map((entry) => {
          // `||` makes an empty path fall back to the plain name too.
          const target = entry.toPath || entry.toNotebookName
          return (
            <li key={entry.noteId}>
              <Checkbox
                checked={entry.checked}
                label={
                  <>
                    <span className="min-w-0 flex-1">
                      <span className="block truncate font-medium text-primary">{entry.noteTitle}</span>
                      <span className="flex items-center gap-1.5 text-sm text-tertiary">
                        <span className="truncate">{entry.fromNotebookName}</span>
                        <ArrowRight className="size-3 shrink-0" />
                        <span title={target} className="truncate text-secondary">
                          {target}
                        </span>
                      </span>
                    </span>
                    <span className="text-sm text-tertiary tabular-nums">{Math.round(entry.confidence * 100)}%</span>
                  </>
                }
                onCheckedChange={(checked) =>
                  onChange(plan.map((one) => (one.noteId === entry.noteId ? { ...one, checked } : one)))
                }
                className="flex w-full gap-3! py-2.5"
              />
            </li>
          )
        })}
      </ul>
    </Dialog>
  )
}

/*
 * Lets the user choose a period and a wish, then streams an AI summary of that period's moments
 * into an editable text field. The request and the report are two persisted drafts per workspace,
 * and the view is drawn from them, so a running generation shows its progress by saving the
 * report. The previous report is held back until the new one is complete, and returns if the
 * generation fails or is stopped. A finished report can be copied or handed to the composer
 * through an event.
 */
import { Check, Copy, Sparkles } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { aiFailureText } from '@/ai/failure'
import { removeReasoningBlocks } from '@/ai/text/answers'
import { useAiGeneration } from '@/ai/useAiGeneration'
import { api } from '@/api'
import { getCurrentWorkspace } from '@/api/session'
import { announce } from '@/lib/events'
import { usePersistedDraft } from '@/offline'
import { useCopy } from '@/platform/useCopy'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { DateInput } from '@/ui/DateInput'
import { Dialog } from '@/ui/Dialog'
import { Field } from '@/ui/Field'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { Spinner } from '@/ui/Spinner'
import { Textarea } from '@/ui/Textarea'
import { buildDiaryReportPrompt, diaryReportRange, formatMoments, type ReportKind, readMoments } from './report'
import './texts'

/**
 * `satisfies` checks the kinds against `ReportKind` but keeps the label keys as literal types for
 * `t`.
 */
const kinds = [
  ['week', 'diary.aiReportWeek'],
  ['month', 'diary.aiReportMonth'],
  ['custom', 'diary.aiReportCustom'],
] as const satisfies readonly (readonly [ReportKind, string])[]

const defaultRequest = { kind: 'week' as ReportKind, custom: { from: '', to: '' }, wish: '' }
/** `count` is the number of summarized moments. `isOwn` means that the user has edited the report. */
const emptyReport = { text: '', count: 0, isOwn: false }

/** Summarizes the moments of a period with AI. The last report and its edits are kept when the panel is closed. */
export function DiaryAiReportPanel({ open, onClose }: { open: boolean; onClose(): void }) {
  const { t } = useTranslation()
  // Read once on mount, so the drafts and the moments read belong to the same workspace even if
  // the current one changes meanwhile.
  const [workspaceId] = useState(getCurrentWorkspace)
  const [storedRequest, saveRequest] = usePersistedDraft<typeof defaultRequest>('moment-report-wishes', workspaceId)
  const [report, saveReport] = usePersistedDraft<typeof emptyReport>('moment-reports', workspaceId)
  // Nothing is stored until the first change, so the defaults stand in.
  const { kind, custom, wish } = storedRequest ?? defaultRequest
  const lastReport = report ?? emptyReport
  const { text: result, count, isOwn } = lastReport
  // Saves the whole request each time, since a partial one would lose the other fields.
  const changeRequest = (changes: Partial<typeof defaultRequest>) => saveRequest({ kind, custom, wish, ...changes })
  const { isCopied, copy } = useCopy()
  const { isRunning, mayClose, generate: run, stop } = useAiGeneration()
  // Without a valid range, `generate` does nothing and its button is disabled.
  const range = diaryReportRange(kind, custom)

  // Reads the moments, streams the answer and finally decides which report remains. `lastReport`
  // and `result` are those of the render in which the button was clicked, so they still hold the
  // old report after the saves below.
  const generate = async () => {
    if (!range) return
    const question = {
      title: t('diary.report.againTitle'),
      description: t('diary.report.againText'),
      confirmText: t('diary.aiReportRegenerate'),
      danger: true,
    }
    // Only a report with the user's own edits needs consent; an untouched one is replaced without
    // asking.
    if (result && isOwn && !(await showConfirmDialog(question))) return
    await run(async ({ signal, onPiece }) => {
      // Keeps the old text visible, but a count of 0 switches the status line to the progress
      // message until the moments are read.
      saveReport({ ...lastReport, count: 0 })
      // Hides the outer `count`, which belongs to the previous report.
      let count = 0
      let text = ''
      let isComplete = false
      // The pending animation frame, or 0 if none is scheduled.
      let frame = 0
      /** Shows the new report as soon as it has text; until then the last one stays. */
      const showReport = () => {
        // Cleared first, so the next piece can schedule a frame again.
        frame = 0
        // Works on the whole text, as a reasoning block can span several pieces. While the answer
        // consists only of reasoning, `shown` is empty and the last report stays on screen.
        const shown = removeReasoningBlocks(text)
        if (shown && !signal.aborted) saveReport({ text: shown, count, isOwn: false })
      }
      try {
        const moments = await readMoments(range, workspaceId)
        if (moments.length === 0) throw new Error(t('diary.aiReportEmpty'))
        if (signal.aborted) return
        count = moments.length
        // Announces the number of sources before the first text arrives, still with the old
        // report.
        saveReport({ ...lastReport, count })
        const prompt = buildDiaryReportPrompt(kind, range, count, wish)
        const onText = (piece: string) => {
          onPiece()
          text += piece
          // At most one frame is scheduled at a time: if ten pieces arrive before it runs, the
          // report is saved once with all ten.
          frame ||= requestAnimationFrame(showReport)
        }
        await api.aiChat('custom', '', formatMoments(moments), onText, prompt, signal)
        // Reached only if the answer ended without an error, which decides below whether it may
        // replace the old report.
        isComplete = true
      } catch (error) {
        // Stopping is the user's own choice and not reported as a failure.
        if (!signal.aborted) toast.error(aiFailureText(error))
      }
      // Drops the scheduled frame, because it could overwrite the final state chosen below. For a
      // complete answer, `showReport` then runs directly and includes the pieces that came after
      // the last frame. If an old report exists and the answer breaks off halfway, the old text
      // returns with its count and its `isOwn` mark. Without an old report, the partial text is
      // kept after an error.
      cancelAnimationFrame(frame)
      // An incomplete answer doesn't replace a complete report.
      if (isComplete || !result) showReport()
      else saveReport(lastReport)
    })
  }

  const copyResult = async () => {
    if (!(await copy(result))) toast.error(t('common.copyFailed'))
  }

  // Ends a running generation first, so it doesn't continue behind a closed dialog.
  const close = () => {
    if (isRunning) stop()
    onClose()
  }

  // `result` is the text of the current render, so the delayed event carries the report as it was
  // when the button was pressed.
  const insertReport = () => {
    close()
    // The composer can only get the focus after the dialog is closed.
    setTimeout(() => announce('sorna:diary-use-report', { content: result }), 50)
  }
  return (
    <Dialog
      open={open}
      onOpenChange={(next) => !next && close()}
      dismissible={mayClose}
      icon={<Sparkles />}
      title={t('diary.aiReportTitle')}
      description={t('diary.aiReportHint')}
      data-diary-ai-report
      footer={
        <>
          {result && (
            <>
              <Button variant="ghost" icon={isCopied ? <Check /> : <Copy />} onClick={copyResult}>
                {t(isCopied ? 'common.copied' : 'common.copy')}
              </Button>
              <Button variant="outline" disabled={isRunning} onClick={insertReport}>
                {t('diary.aiReportUse')}
              </Button>
            </>
          )}
          <Button busy={isRunning} disabled={!range} onClick={generate}>
            {t(result ? 'diary.aiReportRegenerate' : 'diary.aiReportGenerate')}
          </Button>
        </>
      }
      className="md:max-w-2xl"
    >
      <div className="flex flex-col gap-3">
        <div className="flex flex-wrap items-center gap-1">
          <SegmentedChoice
            look="plain"
            value={kind}
            options={kinds.map(([value, labelKey]) => ({ value, label: t(labelKey) }))}
            onChange={(next) => changeRequest({ kind: next })}
          />
          {range && (
            <span className="ml-2 text-sm text-tertiary tabular-nums">
              {range.from} — {range.to}
            </span>
          )}
        </div>
        {kind === 'custom' && (
          <div className="grid grid-cols-2 gap-3">
            <Field label={t('diary.report.from')}>
              {(id) => (
                <DateInput
                  id={id}
                  type="date"
                  value={custom.from}
                  max={custom.to}
                  onChange={(from) => changeRequest({ custom: { ...custom, from } })}
                />
              )}
            </Field>
            <Field label={t('diary.report.to')}>
              {(id) => (
                <DateInput
                  id={id}
                  type="date"
                  value={custom.to}
                  min={custom.from}
                  onChange={(to) => changeRequest({ custom: { ...custom, to } })}
                />
              )}
            </Field>
          </div>
        )}
        <Textarea
          rows={2}
          aria-label={t('diary.aiReportPrompt')}
          placeholder={t('diary.aiReportPrompt')}
          value={wish}
          onChange={(event) => changeRequest({ wish: event.target.value })}
          className="min-h-0!"
        />
        {(isRunning || result) && (
          <>
            <p role="status" className="flex items-center gap-2 text-sm text-tertiary">
              {isRunning && <Spinner className="size-3.5" />}
              {count > 0 ? t('diary.aiReportSources', { count }) : isRunning && t('diary.aiReportGenerating')}
            </p>
            <Textarea
              rows={14}
              aria-label={t('diary.report.text')}
              value={result}
              readOnly={isRunning}
              onChange={(event) => saveReport({ text: event.target.value, count, isOwn: true })}
              className="font-mono text-sm!"
            />
          </>
        )}
      </div>
    </Dialog>
  )
}

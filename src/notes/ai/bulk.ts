/*
 * Runs AI actions on a batch of notes: it adds tags, plans moves to other notebooks and carries
 * out those moves. The first two filter the selection and check its size, then all three hand
 * their work per note to forEachNote, which limits concurrency, counts results and reports
 * progress. A plan goes back to the caller as plain entries, and applyClassification later writes
 * the ones still checked. Results are shown as toasts, so callers get no failure counts.
 */
import { aiFailureText } from '@/ai/failure'
import { parseTagList } from '@/ai/text/answers'
import { api } from '@/api'
import type { NoteListItem } from '@/api/records'
import { plainTextWithLinkTitles } from '@/content/linkTitles'
import { t } from '@/i18n'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { sliceText } from '@/lib/sliceText'
import { toast } from '@/shell/feedback'
import type { NoteContext } from '../commands/context'
import { updateNoteOnPage } from '../commands/updateNoteOnPage'
import { reloadTags } from '../useNoteRows'
import type { AiClassifyPlanEntry } from './AiClassifyConfirmDialog'
import { tagNote } from './tagNote'
import '../texts'

/* AI actions on several selected notes. A failure for one note doesn't stop the others. */

const maxNotes = 20
const maxConcurrent = 3
/**
 * Suggestions below this value count as skipped; exactly 0.6 is accepted.
 */
const minConfidence = 0.6
const maxTaggedLength = 2000

export async function generateTags(
  context: NoteContext,
  selected: readonly NoteListItem[],
  onProgress: (done: number, total: number) => void,
): Promise<void> {
  // Notes that drop out here don't count towards the limit: of 25 selected notes with 6 locked, 19
  // remain and pass.
  const notes = selected.filter(({ isLocked, contentText }) => !isLocked && contentText)
  if (!checkNoteCount(notes)) return
  onProgress(0, notes.length)
  const { done, failed } = await forEachNote(
    notes,
    (count) => onProgress(count, notes.length),
    async (note) => {
      // Rows of the list hold only the beginning of the text.
      const text = await plainTextWithLinkTitles(await api.getNote(note.id))
      const names = parseTagList(await api.aiChat('tags', sliceText(text, 0, maxTaggedLength)))
      // Throwing counts the note as failed. Returning `false` would count it as skipped, which the
      // toasts below don't mention.
      if (names.length === 0) throw new Error(t('notesByAi.aiNamedNoTags'))
      // tagNote returns the old tags together with the new ones, so the row gets the complete
      // list.
      updateNoteOnPage(context, { id: note.id, tags: await tagNote(note, names) })
      return true
    },
  )
  // tagNote may have created tags, so the tag list is loaded again, once for the whole batch.
  await reloadTags(context.app)
  context.app.refreshNotes()
  if (failed === 0) toast.success(t('noteList.bulkAiTagsDone', { count: done }))
  else toast.warning(t('noteList.bulkAiTagsPartial', { ok: done, count: done, fail: failed }))
}

function checkNoteCount(notes: readonly NoteListItem[]): boolean {
  if (notes.length === 0) toast.warning(t('noteList.bulkAiNoEligible'))
  else if (notes.length > maxNotes) toast.warning(t('noteList.bulkAiTooMany', { limit: maxNotes }))
  else return true
  return false
}

type OnProgress = (done: number) => void

/** Runs `work` for each note and counts the results. `work` returns `false` for a note that it skipped. */
async function forEachNote<T>(
  items: readonly T[],
  onProgress: OnProgress,
  work: (item: T) => Promise<boolean | undefined>,
): Promise<{ done: number; skipped: number; failed: number }> {
  // The concurrent runs share these counters. No increment gets lost, because nothing is awaited
  // between reading and writing a counter.
  const counts = { done: 0, skipped: 0, failed: 0 }
  let firstFailure: unknown
  await forEachConcurrent(
    items,
    async (item) => {
      try {
        // Only an explicit `false` means skipped; `undefined` counts as done.
        if ((await work(item)) === false) counts.skipped += 1
        else counts.done += 1
      } catch (error) {
        console.error('[NoteList] AI action failed:', error)
        // Keeps the failure that happened first in time, which needn't belong to the first note in
        // the list.
        firstFailure ??= error
        counts.failed += 1
      }
      // Skipped and failed notes count as progress, so the display reaches its total: 2 done, 1
      // skipped and 1 failed report 4 of 4.
      onProgress(counts.done + counts.skipped + counts.failed)
    },
    maxConcurrent,
  )
  // Callers show the numbers. When every note failed, the reason helps, too.
  if (counts.failed === items.length) toast.error(aiFailureText(firstFailure))
  return counts
}

/** Asks the model for a better notebook for each note, without moving anything. */
export async function planClassification(
  { getState }: NoteContext,
  selected: readonly NoteListItem[],
  onProgress: (done: number, total: number) => void,
): Promise<AiClassifyPlanEntry[]> {
  // Unlike in generateTags, notes without text stay in.
  const notes = selected.filter(({ isLocked }) => !isLocked)
  if (!checkNoteCount(notes)) return []
  // `null` and `undefined` both become '' and so form one group. Two notes of one workspace and
  // one without a workspace give 2 groups, which ends the action.
  if (new Set(notes.map(({ workspaceId }) => workspaceId ?? '')).size > 1) {
    toast.warning(t('noteList.bulkAiCrossWs'))
    return []
  }
  const plan: AiClassifyPlanEntry[] = []
  const { notebooks } = getState()
  onProgress(0, notes.length)
  const { skipped, failed } = await forEachNote(
    notes,
    (count) => onProgress(count, notes.length),
    async ({ id, title, notebookId }) => {
      const { suggestions } = await api.aiClassify({ noteId: id })
      // Takes the first suggestion that isn't the current notebook, even if the current one is
      // rated higher. With the current notebook at 0.9 and then another at 0.7, the entry is for
      // the other one.
      const better = suggestions.find((suggestion) => suggestion.notebookId !== notebookId)
      if (!better || better.confidence < minConfidence) return false
      // Entries are added as answers arrive, so their order can differ from the selection.
      plan.push({
        noteId: id,
        noteTitle: title || t('noteList.untitled'),
        fromNotebookName: notebooks.find(({ id }) => id === notebookId)?.name ?? '—',
        toNotebookId: better.notebookId,
        toNotebookName: better.notebookName,
        toPath: better.path,
        confidence: better.confidence,
        checked: true,
      })
      return true
    },
  )
  if (plan.length === 0) toast.info(t('noteList.bulkAiClassifyNoPlan', { skipped, failed }))
  else if (skipped + failed > 0) {
    toast.info(t('noteList.bulkAiClassifyPartial', { matched: plan.length, count: plan.length, skipped, failed }))
  }
  return plan
}

export async function applyClassification(
  context: NoteContext,
  plan: readonly AiClassifyPlanEntry[],
  onProgress: (done: number, total: number) => void,
): Promise<void> {
  const entries = plan.filter(({ checked }) => checked)
  onProgress(0, entries.length)
  const { done: moved, failed } = await forEachNote(
    entries,
    (count) => onProgress(count, entries.length),
    async ({ noteId, toNotebookId }) => {
      await api.updateNote(noteId, { notebookId: toNotebookId })
      updateNoteOnPage(context, { id: noteId, notebookId: toNotebookId })
      return true
    },
  )
  // Not awaited, so the toast doesn't wait for the notebooks.
  void context.app.refreshNotebooks()
  context.app.refreshNotes()
  const text = t('noteList.bulkAiClassifyDone2', { moved, failed })
  // One moved note is enough for the success style; the text gives both numbers, for example 3
  // moved and 2 failed.
  if (moved > 0) toast.success(text)
  else toast.warning(text)
}

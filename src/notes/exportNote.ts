/*
 * Exports notes and notebooks, prints notes, and tells the user the outcome in toasts. A note
 * export first chooses its messages, then loads the latest note and passes it to the writer for
 * the format. Writers report lost content through the progress callback, and a cancellation
 * through their result; a shared runner turns both into one final toast. Printing bypasses that
 * runner and reports only failures.
 */
import type { Note } from '@/api/records'
import { exportNotebook, type NotebookExport } from '@/export/folder'
import { drawFormula } from '@/export/formula'
import { exportNoteAsImage } from '@/export/image'
import { exportSingleNote } from '@/export/note'
import { exportSingleNoteAsPDF } from '@/export/pdf'
import { printNote as print } from '@/export/print'
import { describeLostPictures } from '@/export/progress'
import { type TextKey, t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import type { OnProgress } from '@/lib/transferProgress'
import { toast } from '@/shell/feedback'
import { loadLatestNote } from './commands/loadLatestNote'
import './texts'
import '@/export/texts'

/** Exports a note to a file and saves or shares it. Returns `false` after a failure. */
type Writer = (note: Note, onProgress: OnProgress) => Promise<boolean | 'cancelled'>

const warningDuration = 12_000

/**
 * `satisfies` checks the entries but keeps their exact keys, from which `ExportFormat` is derived.
 * A new format therefore needs just an entry here.
 */
const writers = {
  md: (note, onProgress) => exportSingleNote(note, { onProgress }),
  pdf: writePdf,
  // The image dialog shows its errors itself.
  png: async (note) => (await exportNoteAsImage(note, { format: 'png' })) || 'cancelled',
  // Any falsy result counts as cancelled, so the runner stays silent and adds no second message to
  // the dialog's own.
  jpg: async (note) => (await exportNoteAsImage(note, { format: 'jpg' })) || 'cancelled',
  docx: writeWord,
} satisfies Record<string, Writer>

export type ExportFormat = keyof typeof writers

export async function exportNote(
  { id, title }: Pick<Note, 'id' | 'title'>,
  format: ExportFormat,
  isInTree: boolean,
): Promise<void> {
  const isPicture = format === 'png' || format === 'jpg'
  const messages = isPicture ? getImageMessages() : isInTree ? getTreeMessages(title) : getListMessages(title)
  // The note is loaded inside the callback, so that a failed load is reported like a failed export
  // and the running toast is already visible meanwhile.
  await runWithMessages(messages, async (onProgress) => writers[format](await loadLatestNote(id), onProgress))
}

interface ExportMessages {
  /**
   * Without this text, no toast is shown during the export.
   */
  running?: string
  done: TextKey
  failed(error: string): string
}

function getTreeMessages(title: string): ExportMessages {
  return {
    running: t('tree.export.running', { title: title || t('tree.export.untitled') }),
    done: 'tree.export.done',
    // The error is empty when a writer failed without a message. `||` then selects the general
    // text, which `??` would not do.
    failed: (error) => error || t('tree.export.failed'),
  }
}

function getListMessages(name: string): ExportMessages {
  return {
    running: t('export.exportingNote', { name }),
    done: 'export.exportComplete',
    failed: (error) => t('export.exportFailed', { error }),
  }
}

/** Messages for image exports, whose dialog shows the progress itself. */
function getImageMessages(): ExportMessages {
  return {
    done: 'note.exportImageSuccess',
    failed: (error) => error || t('note.exportImageFailed'),
  }
}

/** Reports missing content instead of "complete". A cancelled export shows no message. */
async function runWithMessages(
  messages: ExportMessages,
  work: (onProgress: OnProgress) => Promise<boolean | 'cancelled'>,
): Promise<void> {
  const runningToast = messages.running && toast.info(messages.running, 0)
  const missing: string[] = []
  try {
    const isDone = await work(({ phase, message }) => {
      // A final message other than the plain completion text also counts as missing content. The
      // comparison uses the translated text, so an exporter has to report full success with
      // exactly this text, or its message appears as a warning.
      if (phase === 'error' || (phase === 'done' && message !== t('export.exportComplete'))) missing.push(message)
    })
    if (isDone === 'cancelled') return
    // After a failure only the last collected message is shown. After a success with gaps, all of
    // them are joined, one per line.
    if (!isDone) toast.error(missing.at(-1) ?? messages.failed(''))
    else if (missing.length > 0) toast.warning(missing.join('\n'), warningDuration)
    else toast.success(t(messages.done))
  } catch (error) {
    toast.error(messages.failed(messageOf(error, '')))
  } finally {
    if (runningToast) toast.dismiss(runningToast)
  }
}

async function writePdf(note: Note, onProgress: OnProgress): Promise<true | 'cancelled'> {
  const { ok, mode, error, failedResources = [], warnings = [] } = await exportSingleNoteAsPDF(note)
  // Thrown so that the runner's `catch` shows it. A cancelled export has `ok` unset too, but must
  // not end up there.
  if (!ok && mode !== 'canceled') throw new Error(error)
  const lost = failedResources.length
  const messages = lost > 0 ? [describeLostPictures(failedResources), ...warnings] : warnings
  // Warnings are sent with the phase `error` as well, because the runner collects that phase. One
  // warning without lost pictures is reported with 0 of 0.
  for (const message of messages) onProgress({ phase: 'error', current: lost, total: lost, message })
  return ok || 'cancelled'
}

async function writeWord(
  { title, content, contentText, contentFormat }: Note,
  onProgress: OnProgress,
): Promise<true | 'cancelled'> {
  // The Word code is loaded only when it is needed. If that fails, the loader's technical error is
  // replaced by a translated one.
  const { exportNoteAsDocx, downloadDocxBlob } = await import('@/files/wordNoteService').catch(() => {
    throw new Error(t('app.screenNotLoaded.text'))
  })
  const name = title || t('common.untitledNote')
  const lost: { src: string }[] = []
  const document = await exportNoteAsDocx(content || contentText || '', name, undefined, {
    contentFormat,
    drawFormula,
    // Lost pictures are collected here and reported in one message after the document is built,
    // not one by one.
    onPictureLost: (src) => lost.push({ src }),
  })
  if (lost.length > 0) {
    onProgress({ phase: 'error', current: lost.length, total: lost.length, message: describeLostPictures(lost) })
  }
  return (await downloadDocxBlob(document, name)) || 'cancelled'
}

/** Notes whose printing is being prepared. A second click or key press opens no second dialog. */
const printingIds = new Set<string>()

export async function printNote({ id }: Pick<Note, 'id'>): Promise<void> {
  if (printingIds.has(id)) return
  // Added before the first `await`, so that a second call already finds the id. Removing it in
  // `finally` allows another attempt after a failure. Different notes don't block each other.
  printingIds.add(id)
  try {
    const { ok, error } = await print(await loadLatestNote(id))
    // Thrown so that a reported failure and a failed load end in the same toast. The details go
    // only to the console.
    if (!ok) throw new Error(error)
  } catch (error) {
    console.error('[notes] not printed:', error)
    toast.error(t('note.printFailed'))
  } finally {
    printingIds.delete(id)
  }
}

export async function exportFolder(notebook: NotebookExport): Promise<void> {
  await runWithMessages(getTreeMessages(notebook.notebookName), (onProgress) => exportNotebook(notebook, onProgress))
}

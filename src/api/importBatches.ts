import type { ContentFormat } from './records'

/** A note that an import hands over. */
export interface ImportNote {
  /** What it is to be stored under. A note that an earlier try has stored so isn't stored again. */
  id?: string
  title: string
  content: string
  contentText: string
  contentFormat?: ContentFormat
  createdAt?: string
  updatedAt?: string
  notebookName?: string
  /** Folder names from the top. */
  notebookPath?: string[]
  /** Its place, where earlier notes of the same import have one. */
  sortOrder?: number
}

interface ImportedNote {
  id: string
  version: number
  /** Older servers leave it out. */
  sortOrder?: number
}

export interface ImportBatchResult {
  success: boolean
  count: number
  notebookId: string
  notebookIds?: string[]
  notes: ImportedNote[]
  workspaceId?: string | null
}

export type ImportBatchAnswer = Partial<ImportBatchResult>

const maxNotes = 20
const maxLength = 8 * 2 ** 20
const batchFrame = 512
const noteFrame = 256
const pathEntryFrame = 8

export function splitImportBatches(notes: readonly ImportNote[]): ImportNote[][] {
  const batches: ImportNote[][] = []
  let batch: ImportNote[] = []
  let batchSize = batchFrame
  for (const note of notes) {
    const size = estimateImportNoteSize(note)
    if (batch.length > 0 && (batch.length >= maxNotes || batchSize + size > maxLength)) {
      batches.push(batch)
      batch = []
      batchSize = batchFrame
    }
    batch.push(note)
    batchSize += size
  }
  return batch.length > 0 ? [...batches, batch] : batches
}

/** In characters. Serialising a large note only to measure it would cost as much as sending it. */
function estimateImportNoteSize(note: ImportNote): number {
  const texts = [note.title, note.content, note.contentText, note.createdAt, note.updatedAt, note.notebookName]
  const path = (note.notebookPath ?? []).reduce((size, name) => size + name.length + pathEntryFrame, 0)
  return texts.reduce((size, text) => size + (text?.length ?? 0), noteFrame + path)
}

/** Sends a batch, or its halves one after the other when it is too large. */
export async function sendInBatches(
  batch: ImportNote[],
  send: (batch: ImportNote[]) => Promise<ImportBatchAnswer>,
): Promise<ImportBatchAnswer[]> {
  try {
    return [await send(batch)]
  } catch (error) {
    if (batch.length < 2 || !saysTooLarge(error)) throw error
  }
  const half = Math.ceil(batch.length / 2)
  const first = await sendInBatches(batch.slice(0, half), send)
  return [...first, ...(await sendInBatches(batch.slice(half), send))]
}

function saysTooLarge(error: unknown): boolean {
  const { status, message } = (error ?? {}) as { status?: unknown; message?: unknown }
  // The first is what building a text beyond the runtime's limit says.
  return status === 413 || /invalid string length|\b413\b|payload too large|entity too large/i.test(String(message))
}

export function mergeImportResults(answers: readonly ImportBatchAnswer[]): ImportBatchResult {
  const notebookIds = [...new Set(answers.flatMap(({ notebookIds }) => notebookIds ?? []))]
  const withWorkspace = answers.find(({ workspaceId }) => workspaceId !== undefined)
  return {
    success: answers.every(({ success }) => !!success),
    count: answers.reduce((count, answer) => count + (answer.count ?? 0), 0),
    notebookId: answers.find(({ notebookId }) => notebookId)?.notebookId ?? notebookIds[0] ?? '',
    ...(notebookIds.length > 0 && { notebookIds }),
    notes: answers.flatMap(({ notes }) => notes ?? []),
    ...(withWorkspace && { workspaceId: withWorkspace.workspaceId }),
  }
}

import type { ContentFormat } from './records'

export interface ImportNote {
  /** The id for the new note. If it exists already, an earlier attempt has stored the note, and it is skipped. */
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
  /** The position among the notes of the same import. */
  sortOrder?: number
}

interface ImportedNote {
  id: string
  version: number
  /** Absent from older servers. */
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
const batchOverhead = 512
const noteOverhead = 256
const pathEntryOverhead = 8

export function splitImportBatches(notes: readonly ImportNote[]): ImportNote[][] {
  const batches: ImportNote[][] = []
  let batch: ImportNote[] = []
  let batchSize = batchOverhead
  for (const note of notes) {
    const size = estimateImportNoteSize(note)
    if (batch.length > 0 && (batch.length >= maxNotes || batchSize + size > maxLength)) {
      batches.push(batch)
      batch = []
      batchSize = batchOverhead
    }
    batch.push(note)
    batchSize += size
  }
  return batch.length > 0 ? [...batches, batch] : batches
}

/** Estimates the size in characters, since serializing large notes only to measure them would be slow. */
function estimateImportNoteSize(note: ImportNote): number {
  const texts = [note.title, note.content, note.contentText, note.createdAt, note.updatedAt, note.notebookName]
  const path = (note.notebookPath ?? []).reduce((size, name) => size + name.length + pathEntryOverhead, 0)
  return texts.reduce((size, text) => size + (text?.length ?? 0), noteOverhead + path)
}

/** Sends a batch. If the server finds it too large, sends its halves one after the other. */
export async function sendInBatches(
  batch: ImportNote[],
  send: (batch: ImportNote[]) => Promise<ImportBatchAnswer>,
): Promise<ImportBatchAnswer[]> {
  try {
    return [await send(batch)]
  } catch (error) {
    if (batch.length < 2 || !isTooLarge(error)) throw error
  }
  const half = Math.ceil(batch.length / 2)
  const first = await sendInBatches(batch.slice(0, half), send)
  return [...first, ...(await sendInBatches(batch.slice(half), send))]
}

function isTooLarge(error: unknown): boolean {
  const { status, message } = (error ?? {}) as { status?: unknown; message?: unknown }
  // "invalid string length" is thrown by JavaScript when a string exceeds its limit.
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

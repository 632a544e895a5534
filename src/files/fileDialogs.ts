import type { LibraryFile } from '@/api/routes/files'

interface FileDetailsOptions {
  /** Takes an edited version of a Word document, and says itself what went wrong. */
  replaceWordFile?(file: File): Promise<void>
}

/** Questions about files that any screen may ask; the layout draws them. */
export type FileRequest =
  | { kind: 'choose'; answer(file: LibraryFile | null): void }
  | ({ kind: 'details'; attachmentId: string } & FileDetailsOptions)
  | { kind: 'word-import' }

type Host = (request: FileRequest) => void

let host: Host | null = null

/** Gives the way to stop. */
export function answerFileRequests(next: Host): () => void {
  host = next
  return () => {
    if (host === next) host = null
  }
}

/** A file that is in the library already; null when the question is left unanswered. */
export function chooseLibraryFile(): Promise<LibraryFile | null> {
  return new Promise((answer) => (host ? host({ kind: 'choose', answer }) : answer(null)))
}

/** false where nobody can show them, as on the pages of guests. */
export function showFileDetails(attachmentId: string, options?: FileDetailsOptions): boolean {
  host?.({ kind: 'details', attachmentId, ...options })
  return host !== null
}

/** A Word document is being imported: its dialog follows that by itself. */
export function showWordImport(): void {
  host?.({ kind: 'word-import' })
}

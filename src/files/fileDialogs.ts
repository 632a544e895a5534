import type { LibraryFile } from '@/api/routes/files'

interface FileDetailsOptions {
  /** Replaces a Word document with an edited version. Reports its own errors. */
  replaceWordFile?(file: File): Promise<void>
}

/** File dialogs that any screen can open. The layout renders them. */
export type FileRequest =
  | { kind: 'choose'; onChoose(file: LibraryFile | null): void }
  | ({ kind: 'details'; attachmentId: string } & FileDetailsOptions)
  | { kind: 'word-import' }

type Host = (request: FileRequest) => void

let host: Host | null = null

export function registerFileDialogHost(next: Host): () => void {
  host = next
  return () => {
    if (host === next) host = null
  }
}

/** Lets the user select a file from the library. Resolves to null if cancelled. */
export function chooseLibraryFile(): Promise<LibraryFile | null> {
  return new Promise((onChoose) => (host ? host({ kind: 'choose', onChoose }) : onChoose(null)))
}

/** Returns false if no host can show the details, as on pages for guests. */
export function showFileDetails(attachmentId: string, options?: FileDetailsOptions): boolean {
  host?.({ kind: 'details', attachmentId, ...options })
  return host !== null
}

export function showWordImport(): void {
  host?.({ kind: 'word-import' })
}

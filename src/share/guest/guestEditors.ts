import type { ContentFormat } from '@/api/records'
import { RichTextEditor } from '@/pane/editors'
import { lazyComponent } from '@/ui/lazyComponent'

/** Loaded on first use, since most guests only read. */
const MarkdownEditor = lazyComponent(
  async () => (await import('@/markdown/large/MarkdownEditorBySize')).MarkdownEditorBySize,
)

/** Timeout of each attempt, in milliseconds. Each continues the last one, since files that have arrived are cached. */
const loadTimeouts = [15_000, 30_000, 60_000]
const loadedEditors = new Set<unknown>()

export const editorOf = (format: ContentFormat | undefined) => (format === 'markdown' ? MarkdownEditor : RichTextEditor)

export const isEditorLoaded = (format: ContentFormat | undefined) => loadedEditors.has(editorOf(format))

/**
 * Loads the editor's code. Throws after the last attempt. `waitForServer` resolves to true if the server didn't respond
 * for a while: then `window.stop()` cancels pending imports, which would otherwise never settle.
 */
export async function fetchEditor(
  format: ContentFormat | undefined,
  waitForServer: () => Promise<boolean>,
): Promise<void> {
  const editor = editorOf(format)
  let lastError: unknown
  for (const timeout of loadTimeouts) {
    if (await waitForServer()) window.stop()
    try {
      await withTimeout(timeout, editor.load())
      loadedEditors.add(editor)
      return
    } catch (error) {
      lastError = error
      window.stop()
    }
  }
  throw lastError
}

function withTimeout(timeout: number, work: Promise<void>): Promise<void> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('no answer')), timeout)
    work.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}

import type { ContentFormat } from '@/api/records'
import { RichTextEditor } from '@/pane/editors'
import { lazyComponent } from '@/ui/lazyComponent'

/** Readers don't wait for editors. */
const MarkdownEditor = lazyComponent(
  async () => (await import('@/markdown/large/MarkdownEditorOfSize')).MarkdownEditorOfSize,
)

/** A slow line gets more time with each try, and keeps what has arrived. */
const patiences = [15_000, 30_000, 60_000]
const fetched = new Set<unknown>()

export const editorOf = (format: ContentFormat | undefined) => (format === 'markdown' ? MarkdownEditor : RichTextEditor)

export const isEditorThere = (format: ContentFormat | undefined) => fetched.has(editorOf(format))

/**
 * Fails when the editor doesn't come. `waitForServer` answers whether that had been silent: code that was asked for then would
 * be waited for as long as the page lives, unless the page gives up all that is on its way.
 */
export async function fetchEditor(
  format: ContentFormat | undefined,
  waitForServer: () => Promise<boolean>,
): Promise<void> {
  const editor = editorOf(format)
  let failure: unknown
  for (const patience of patiences) {
    if (await waitForServer()) window.stop()
    try {
      await within(patience, editor.load())
      fetched.add(editor)
      return
    } catch (error) {
      failure = error
      window.stop()
    }
  }
  throw failure
}

function within(patience: number, work: Promise<void>): Promise<void> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('no answer')), patience)
    work.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}

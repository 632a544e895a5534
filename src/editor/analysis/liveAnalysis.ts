import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { RichTextDocument } from '@/content/formats'
import { documentRecord } from '../documentText'
import { getCachedPlainText } from '../plainText'
import type { AnalysisClient } from './analysisClient'
import type { DocumentAnalysis } from './documentAnalysis'
import { createTiptapAnalysisClient } from './tiptapAnalysisClient'

const analysisDelay = 150

export function getEditorPlainText(editor: Editor): string {
  try {
    return getCachedPlainText(editor.state.doc.content)
  } catch {
    return editor.getText() // Its text serialisers know nodes that the plain walk doesn't.
  }
}

/** Keeps outline, counts and text of an editor's document at hand, a moment after each pause in typing. */
export class LiveAnalysis {
  private readonly client: AnalysisClient<RichTextDocument>
  private timer: ReturnType<typeof setTimeout> | undefined
  private request: { id: number; doc: Node } | null = null
  private cached: { doc: Node; result: DocumentAnalysis } | null = null

  constructor(
    private readonly editor: Editor,
    onResult: (analysis: DocumentAnalysis) => void,
  ) {
    this.client = createTiptapAnalysisClient({
      onResult: ({ requestId, result }) => {
        const doc = this.request?.id === requestId ? this.request.doc : null
        if (!doc || editor.isDestroyed || doc !== editor.state.doc) return
        this.cached = { doc, result }
        onResult(result)
      },
      onError: (error) => console.warn('[tiptap-analysis] worker fallback', error),
    })
    // The text comes first: copying that of a long note takes a while.
    requestAnimationFrame(() => {
      this.timer ??= setTimeout(() => this.refresh())
    })
  }

  documentChanged(): void {
    clearTimeout(this.timer)
    this.timer = setTimeout(() => this.refresh(), analysisDelay)
  }

  refresh(): void {
    clearTimeout(this.timer)
    if (this.editor.isDestroyed) return
    const { doc } = this.editor.state
    this.request = { id: this.client.analyze(documentRecord(doc)), doc }
  }

  plainText(): string {
    return this.cached?.doc === this.editor.state.doc ? this.cached.result.plainText : getEditorPlainText(this.editor)
  }

  destroy(): void {
    clearTimeout(this.timer)
    this.client.destroy()
  }
}

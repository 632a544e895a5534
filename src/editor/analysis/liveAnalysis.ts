import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { toDisplayedJson } from '../documentText'
import { toStoredForm } from '../linkTitles/storedForm'
import { getCachedPlainText } from '../plainText'
import type { DocumentAnalysis } from './documentAnalysis'
import { createTiptapAnalysisClient } from './tiptapAnalysisClient'

const analysisDelay = 150

/** The plain text that is stored with the document. */
export function getEditorPlainText(editor: Editor): string {
  try {
    return getCachedPlainText(toStoredForm(editor.state.doc).content)
  } catch {
    return editor.getText() // The editor's text serialisers support nodes that the cached plain text doesn't.
  }
}

export type LiveAnalysis = ReturnType<typeof createLiveAnalysis>

/** Updates outline, counts and text of an editor's document after each pause in typing. */
export function createLiveAnalysis(editor: Editor, onResult: (analysis: DocumentAnalysis) => void) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let request: { id: number; doc: Node } | null = null
  let cached: { doc: Node; result: DocumentAnalysis } | null = null
  const client = createTiptapAnalysisClient({
    onResult({ requestId, result }) {
      const doc = request?.id === requestId ? request.doc : null
      if (!doc || editor.isDestroyed || doc !== editor.state.doc) return
      cached = { doc, result }
      onResult(result)
    },
    onError: (error) => console.warn('[tiptap-analysis] worker fallback', error),
  })

  function refresh(): void {
    clearTimeout(timer)
    if (editor.isDestroyed) return
    const { doc } = editor.state
    request = { id: client.analyze(toDisplayedJson(doc)), doc }
  }

  // The text is drawn first: copying a long document to the worker takes a while.
  requestAnimationFrame(() => {
    timer ??= setTimeout(refresh)
  })

  return {
    documentChanged(): void {
      clearTimeout(timer)
      timer = setTimeout(refresh, analysisDelay)
    },
    refresh,
    plainText(): string {
      const { doc } = editor.state
      return cached?.doc === doc && toStoredForm(doc) === doc ? cached.result.plainText : getEditorPlainText(editor)
    },
    destroy(): void {
      clearTimeout(timer)
      client.destroy()
    },
  }
}

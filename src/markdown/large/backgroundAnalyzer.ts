import type { Text } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { createMarkdownAnalysisClient } from '../analysis/analysisClient'
import { fallbackPlainText, type MarkdownAnalysis } from '../analysis/analyzeMarkdown'
import type { TextAnalyzer, TextListener } from '../source/textAnalyzer'

const analysisDelay = 450
/** Milliseconds to wait, so that the text is rendered first. */
const drawingTime = 300

/** Analyzes large texts in a worker after pauses in typing. Results for older texts are ignored. */
export function openBackgroundAnalyzer(
  view: EditorView,
  listener: TextListener,
  onReading: (isReading: boolean) => void,
): TextAnalyzer {
  let timer: ReturnType<typeof setTimeout> | undefined
  let asked: { id: number; doc: Text } | null = null
  let known: { doc: Text; analysis: MarkdownAnalysis } | null = null

  function openClient() {
    return createMarkdownAnalysisClient({
      onResult({ requestId, result }) {
        if (asked?.id !== requestId || asked.doc !== view.state.doc) return
        known = { doc: asked.doc, analysis: result }
        listener.onCounts(result.stats)
        listener.onHeadingsChange(result.headings)
        onReading(false)
      },
      onError: (error) =>
        console.warn('[LargeMarkdownSafeEditor] background analysis failed; fallback scheduled', error),
    })
  }

  let client: ReturnType<typeof openClient> | undefined

  function readAfter(delay: number): void {
    clearTimeout(timer)
    onReading(true)
    timer = setTimeout(() => {
      client ??= openClient()
      const { doc } = view.state
      asked = { id: client.analyze(doc.toString()), doc }
    }, delay)
  }

  return {
    plainText: (text) => (known?.doc === view.state.doc ? known.analysis.plainText : fallbackPlainText(text)),
    read() {
      if (known?.doc !== view.state.doc && asked?.doc !== view.state.doc) readAfter(drawingTime)
    },
    textChanged: () => readAfter(analysisDelay),
    close() {
      clearTimeout(timer)
      client?.destroy()
    },
  }
}

/*
 * Schedules analyses of the view's text and passes accepted results to the listener. All requests
 * share one timer, so a new change postpones the analysis. Each request keeps its document, and a
 * result counts only if that is still the one in the view. Comparing by identity is enough, as
 * CodeMirror's `Text` is immutable and an edit produces a new object.
 */
import type { Text } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { createMarkdownAnalysisClient } from '../analysis/analysisClient'
import { fallbackPlainText, type MarkdownAnalysis } from '../analysis/analyzeMarkdown'
import type { TextAnalyzer, TextListener } from '../source/textAnalyzer'

const analysisDelay = 450
/** Milliseconds to wait, so that the text is rendered first. */
const firstAnalysisDelay = 300

/** Analyzes large texts in a worker after pauses in typing. Results for older texts are ignored. */
export function openBackgroundAnalyzer(
  view: EditorView,
  listener: TextListener,
  onAnalyzing: (isAnalyzing: boolean) => void,
): TextAnalyzer {
  let timer: ReturnType<typeof setTimeout> | undefined
  let request: { id: number; doc: Text } | null = null
  let lastResult: { doc: Text; analysis: MarkdownAnalysis } | null = null

  function openClient() {
    return createMarkdownAnalysisClient({
      onResult({ requestId, result }) {
        if (request?.id !== requestId || request.doc !== view.state.doc) return
        lastResult = { doc: request.doc, analysis: result }
        listener.onCounts(result.stats)
        listener.onHeadingsChange(result.headings)
        onAnalyzing(false)
      },
      onError: (error) =>
        console.warn('[LargeMarkdownSafeEditor] background analysis failed; fallback scheduled', error),
    })
  }

  let client: ReturnType<typeof openClient> | undefined

  function analyzeLater(delay: number): void {
    clearTimeout(timer)
    onAnalyzing(true)
    timer = setTimeout(() => {
      // Opened with the first analysis, so a note that is closed earlier never creates a client.
      client ??= openClient()
      const { doc } = view.state
      request = { id: client.analyze(doc.toString()), doc }
    }, delay)
  }

  return {
    // After an edit the last result no longer fits, so until the next one the plain text is
    // derived from `text` directly.
    plainText: (text) => (lastResult?.doc === view.state.doc ? lastResult.analysis.plainText : fallbackPlainText(text)),
    analyze() {
      // Skips a document that is already analyzed or has been sent.
      if (lastResult?.doc !== view.state.doc && request?.doc !== view.state.doc) analyzeLater(firstAnalysisDelay)
    },
    textChanged: () => analyzeLater(analysisDelay),
    close() {
      clearTimeout(timer)
      client?.destroy()
    },
  }
}

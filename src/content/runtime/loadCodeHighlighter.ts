import type { CodeHighlighter } from './codeHighlighter'

let loading: Promise<CodeHighlighter> | null = null

/**
 * Returns the page's only highlighter, and loads the grammars on the first call. A failed load is repeated on the next
 * one.
 */
export function loadCodeHighlighter(): Promise<CodeHighlighter> {
  loading ??= import('./codeHighlighter')
    .then(({ createCodeHighlighter, gateHighlighterByRuntime }) => gateHighlighterByRuntime(createCodeHighlighter()))
    .catch((error: unknown) => {
      loading = null
      throw error
    })
  return loading
}

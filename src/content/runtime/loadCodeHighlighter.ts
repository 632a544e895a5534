import type { CodeHighlighter } from './codeHighlighter'

let loading: Promise<CodeHighlighter> | null = null

/** The page's only highlighter. A failed load is repeated on the next call. */
export function loadCodeHighlighter(): Promise<CodeHighlighter> {
  loading ??= import('./codeHighlighter')
    .then(({ createCodeHighlighter, gateHighlighterByRuntime }) => gateHighlighterByRuntime(createCodeHighlighter()))
    .catch((error: unknown) => {
      loading = null
      throw error
    })
  return loading
}

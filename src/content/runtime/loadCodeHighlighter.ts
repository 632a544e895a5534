import type { CodeHighlighter } from './codeHighlighter'

let loading: Promise<CodeHighlighter> | null = null

/** The page's one highlighter. Its grammars come with the first piece of code; a failed load is tried again. */
export function loadCodeHighlighter(): Promise<CodeHighlighter> {
  loading ??= import('./codeHighlighter')
    .then(({ createCodeHighlighter, gateHighlighterByRuntime }) => gateHighlighterByRuntime(createCodeHighlighter()))
    .catch((error: unknown) => {
      loading = null
      throw error
    })
  return loading
}

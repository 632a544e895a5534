import { common, createLowlight } from 'lowlight'
import { maxscript } from './maxscript'
import { isEditorCapabilityEnabled } from './runtimeState'

/* Includes all grammars, and is therefore not exported by `index.ts`. Import it only where code is displayed. */

export type CodeHighlighter = ReturnType<typeof createLowlight>

const undetectedLanguage = 'maxscript'
const gatedHighlighters = new WeakSet<object>()

/** Supports the common languages and MAXScript. Language detection never returns MAXScript. */
export function createCodeHighlighter(): CodeHighlighter {
  const highlighter = createLowlight({ ...common, maxscript })
  const { highlightAuto } = highlighter
  highlighter.highlightAuto = (code, options) =>
    highlightAuto(code, { ...options, subset: options?.subset ?? detectableLanguages(highlighter) })
  return highlighter
}

function detectableLanguages(highlighter: Pick<CodeHighlighter, 'listLanguages'>): string[] {
  return highlighter.listLanguages().filter((name) => name !== undetectedLanguage)
}

/** Disables highlighting while the note's runtime mode excludes it. Changes and returns the highlighter. */
export function gateHighlighterByRuntime<
  T extends Pick<CodeHighlighter, 'highlight' | 'highlightAuto'> & Partial<CodeHighlighter>,
>(highlighter: T): T {
  if (gatedHighlighters.has(highlighter)) return highlighter
  gatedHighlighters.add(highlighter)
  const { highlight, highlightAuto, listLanguages } = highlighter
  const isEnabled = () => isEditorCapabilityEnabled('syntax-highlight')
  highlighter.highlight = (...request) => (isEnabled() ? highlight(...request) : emptyTree())
  highlighter.highlightAuto = (code, options) => {
    if (!isEnabled()) return emptyTree()
    const subset = options?.subset ?? (listLanguages && detectableLanguages({ listLanguages }))
    return highlightAuto(code, subset ? { ...options, subset } : options)
  }
  return highlighter
}

type HighlightTree = ReturnType<CodeHighlighter['highlight']>

const emptyTree = (): HighlightTree => ({ type: 'root', children: [] })

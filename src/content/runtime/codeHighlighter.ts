import { common, createLowlight } from 'lowlight'
import { maxscript } from './maxscript'
import { isEditorCapabilityEnabled } from './runtimeState'

/* Apart from the rest of this folder, since it brings the grammars along: import it where code is drawn. */

export type CodeHighlighter = ReturnType<typeof createLowlight>

const guessedNever = 'maxscript'
const gated = new WeakSet<object>()

/** Common grammars and MAXScript. Guessing leaves MAXScript out. */
export function createCodeHighlighter(): CodeHighlighter {
  const highlighter = createLowlight({ ...common, maxscript })
  const { highlightAuto } = highlighter
  highlighter.highlightAuto = (code, options) =>
    highlightAuto(code, { ...options, subset: options?.subset ?? guessable(highlighter) })
  return highlighter
}

function guessable(highlighter: Pick<CodeHighlighter, 'listLanguages'>): string[] {
  return highlighter.listLanguages().filter((name) => name !== guessedNever)
}

/** Makes a highlighter give nothing while the note's mode does without highlighting. Changes and returns it. */
export function gateHighlighterByRuntime<
  T extends Pick<CodeHighlighter, 'highlight' | 'highlightAuto'> & Partial<CodeHighlighter>,
>(highlighter: T): T {
  if (gated.has(highlighter)) return highlighter
  gated.add(highlighter)
  const { highlight, highlightAuto, listLanguages } = highlighter
  const isOn = () => isEditorCapabilityEnabled('syntax-highlight')
  highlighter.highlight = (...request) => (isOn() ? highlight(...request) : nothing())
  highlighter.highlightAuto = (code, options) => {
    if (!isOn()) return nothing()
    const subset = options?.subset ?? (listLanguages && guessable({ listLanguages }))
    return highlightAuto(code, subset ? { ...options, subset } : options)
  }
  return highlighter
}

type HighlightTree = ReturnType<CodeHighlighter['highlight']>

const nothing = (): HighlightTree => ({ type: 'root', children: [] })

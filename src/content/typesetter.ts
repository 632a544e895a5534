import { messageOf } from '@/lib/errors'
import { escapeHtmlText } from './escapeHtml'
import { isDynamicImportError, retryDynamicImport } from './retryDynamicImport'

export interface RenderedLatex {
  /** Empty when there is nothing to show. */
  html: string
  error: string
}

type Typesetter = typeof import('katex')['default']

/** Longer ones take the page from its reader, so it shows them as they are written. Paper has them all. */
const maxOnPage = 5000
/** How many milliseconds formulas may take before the page has its turn. */
const maxSpent = 30
let typesetter: Promise<Typesetter> | null = null
let spent = 0
let pause: Promise<void> | null = null

/**
 * For somebody who reads on the screen. Without a line, the library may not be there yet: then `showSource` is called, and the
 * formula comes once the line is back.
 */
export async function renderLatexOnPage(
  source: string,
  settings: { displayMode: boolean },
  showSource: () => void,
): Promise<RenderedLatex> {
  if (source.length <= maxOnPage) return retryDynamicImport(() => typeset(source, settings), showSource)
  return { html: `<span>${escapeHtmlText(source)}</span>`, error: '' }
}

export const renderLatex = (source: string, settings: { displayMode: boolean }): Promise<RenderedLatex> =>
  typeset(source, settings).catch((error) => ({ html: '', error: messageOf(error, 'KaTeX') }))

/** Fails only where the library can't be had. */
async function typeset(source: string, { displayMode }: { displayMode: boolean }): Promise<RenderedLatex> {
  const latex = source.trim()
  if (!latex) return { html: '', error: '' }
  try {
    const katex = await loadMathTypesetter()
    while (pause) await pause
    const start = performance.now()
    const html = katex.renderToString(latex, {
      displayMode,
      throwOnError: false,
      errorColor: '#dc2626',
      strict: 'ignore',
      output: 'html',
      trust: false,
    })
    countTime(performance.now() - start)
    return { html, error: '' }
  } catch (error) {
    if (isDynamicImportError(error)) throw error
    const message = messageOf(error, String(error ?? ''))
    return { html: '', error: message || 'KaTeX' }
  }
}

/** A text may hold thousands of formulas, all asked for at once. */
function countTime(milliseconds: number): void {
  spent += milliseconds
  if (spent < maxSpent || pause) return
  pause = new Promise((resolve) => {
    setTimeout(() => {
      spent = 0
      pause = null
      resolve()
    })
  })
}

/** The library and its style sheet come with the first formula. A failed load is tried again by the next one. */
function loadMathTypesetter(): Promise<Typesetter> {
  typesetter ??= load().catch((error: unknown) => {
    typesetter = null
    throw error
  })
  return typesetter
}

async function load(): Promise<Typesetter> {
  const styles = import('katex/dist/katex.min.css').catch((error: unknown) => {
    console.warn('[content] the style sheet for formulas could not be loaded:', error)
  })
  const [katex, { installFormulaCopyHandler }] = await Promise.all([import('katex'), import('./copyFormula'), styles])
  installFormulaCopyHandler()
  return katex.default
}

import { messageOf } from '@/lib/errors'
import { escapeHtmlText } from './escapeHtml'
import { isDynamicImportError, retryDynamicImport } from './retryDynamicImport'

export interface RenderedLatex {
  /** Empty if there is nothing to display. */
  html: string
  error: string
}

type Typesetter = typeof import('katex')['default']

/** In characters. Longer formulas would block the page, so their source is displayed. Exports render them all. */
const maxPageLength = 5000
/** Rendering time in ms after which the page can respond to the user. */
const maxRenderingTime = 30
let typesetter: Promise<Typesetter> | null = null
let renderingTime = 0
let pause: Promise<void> | null = null

/** If the library can't be loaded, calls `showSource`; the promise stays pending until it can. */
export async function renderLatexOnPage(
  source: string,
  settings: { displayMode: boolean },
  showSource: () => void,
): Promise<RenderedLatex> {
  if (source.length <= maxPageLength) return retryDynamicImport(() => typeset(source, settings), showSource)
  return { html: `<span>${escapeHtmlText(source)}</span>`, error: '' }
}

export const renderLatex = (source: string, settings: { displayMode: boolean }): Promise<RenderedLatex> =>
  typeset(source, settings).catch((error) => ({ html: '', error: messageOf(error, 'KaTeX') }))

/** Only rejects if the library can't be loaded. */
async function typeset(source: string, { displayMode }: { displayMode: boolean }): Promise<RenderedLatex> {
  const latex = source.trim()
  if (!latex) return { html: '', error: '' }
  try {
    const katex = await loadMathTypesetter()
    while (pause) await pause
    const start = performance.now()
    // The library hides its output from screen readers: they read the source.
    const description = `role="img" aria-label="${escapeHtmlText(latex)}"`
    const html = katex.renderToString(latex, {
      displayMode,
      throwOnError: false,
      errorColor: '#dc2626',
      strict: 'ignore',
      output: 'html',
      trust: false,
    })
    pauseIfBusy(performance.now() - start)
    return { html: html.replace('<span class="katex"', (tag) => `${tag} ${description}`), error: '' }
  } catch (error) {
    if (isDynamicImportError(error)) throw error
    const message = messageOf(error, String(error ?? ''))
    return { html: '', error: message || 'KaTeX' }
  }
}

/** Pauses after each `maxRenderingTime` ms: a text may contain thousands of formulas. */
function pauseIfBusy(milliseconds: number): void {
  renderingTime += milliseconds
  if (renderingTime < maxRenderingTime || pause) return
  pause = new Promise((resolve) => {
    setTimeout(() => {
      renderingTime = 0
      pause = null
      resolve()
    })
  })
}

/** Loads the library and its styles on first use. A failed load is repeated on the next call. */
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

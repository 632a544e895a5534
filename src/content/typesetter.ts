import { messageOf } from '@/lib/errors'

export interface RenderedLatex {
  /** Empty when there is nothing to show. */
  html: string
  error: string
}

type Typesetter = typeof import('katex')['default']

let typesetter: Promise<Typesetter> | null = null

export async function renderLatex(source: string, { displayMode }: { displayMode: boolean }): Promise<RenderedLatex> {
  const latex = source.trim()
  if (!latex) return { html: '', error: '' }
  try {
    const katex = await loadMathTypesetter()
    const html = katex.renderToString(latex, {
      displayMode,
      throwOnError: false,
      errorColor: '#dc2626',
      strict: 'ignore',
      output: 'html',
      trust: false,
    })
    return { html, error: '' }
  } catch (error) {
    const message = messageOf(error, String(error ?? ''))
    return { html: '', error: message || 'KaTeX' }
  }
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
  const [katex] = await Promise.all([import('katex'), styles])
  return katex.default
}

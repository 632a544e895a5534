import { sanitizeSvg } from './sanitize'

export interface MermaidRenderResult {
  svg: string
  error: string
}

export type DiagramTheme = 'light' | 'dark'

let loading: Promise<Renderer> | null = null
let isInitialized = false
let rendered = 0

export function isMermaidLanguage(language: string | null | undefined): boolean {
  return ['mermaid', 'mmd'].includes((language ?? '').trim().toLowerCase())
}

type Renderer = typeof import('mermaid')['default']

/** The next diagram is drawn in the page's theme of that moment. */
export function resetMermaidInit(): void {
  isInitialized = false
}

/** Without `theme` in that of the page. */
export async function renderMermaidSvg(source: string, theme?: DiagramTheme): Promise<MermaidRenderResult> {
  const text = source.trim()
  if (!text) return { svg: '', error: '' }
  try {
    const renderer = await loadMermaid()
    rendered += 1
    const { svg } = await renderer.render(`mermaid-svg-${rendered}`, theme ? inTheme(text, theme) : text)
    return { svg, error: '' }
  } catch (error) {
    return { svg: '', error: drawingFault(error) || 'Mermaid' }
  }
}

/** Comes with the first diagram. A failed load is tried again by the next one. */
async function loadMermaid(): Promise<Renderer> {
  loading ??= import('mermaid').then(
    (module) => module.default,
    (error: unknown) => {
      loading = null
      throw error
    },
  )
  const renderer = await loading
  if (!isInitialized) {
    renderer.initialize({
      startOnLoad: false,
      suppressErrorRendering: true,
      securityLevel: 'strict',
      theme: isDarkMode() ? 'dark' : 'default',
      fontFamily: 'ui-sans-serif, system-ui, -apple-system, BlinkMacSystemFont, "Segoe UI", Roboto, sans-serif',
    })
    isInitialized = true
  }
  return renderer
}

const isDarkMode = () => typeof document !== 'undefined' && document.documentElement.classList.contains('dark')

/** The settings on top of a diagram come first, and the theme that its writer chose stays. */
function inTheme(source: string, theme: DiagramTheme): string {
  if (/%%\{[^%]*\btheme\b|^---\s[\s\S]*?\btheme\s*:/.test(source)) return source
  const [settings] = /^(?:---[ \t]*\r?\n[\s\S]*?\n---[ \t]*\r?\n)?/.exec(source) ?? ['']
  const chosen = JSON.stringify({ theme: theme === 'dark' ? 'dark' : 'default' })
  return `${settings}%%{init: ${chosen}}%%\n${source.slice(settings.length)}`
}

function drawingFault(error: unknown): string {
  if (error instanceof Error) return error.message
  const { str } = (error ?? {}) as { str?: unknown }
  return typeof str === 'string' ? str : String(error ?? '')
}

/** A drawn diagram as a picture that stands alone, with the size that it has on the page. null: it can't be drawn. */
export async function drawDiagram(
  source: string,
  theme: DiagramTheme = 'light',
): Promise<{ address: string; width: number; height: number } | null> {
  const { svg } = await renderMermaidSvg(source, theme)
  const box = document.implementation.createHTMLDocument().createElement('div')
  box.innerHTML = sanitizeSvg(svg)
  const drawing = box.querySelector('svg')
  const [, , width = 0, height = 0] = (drawing?.getAttribute('viewBox') ?? '').split(/[\s,]+/).map(Number)
  if (!drawing || !(width > 0 && height > 0)) return null
  drawing.setAttribute('width', String(width))
  drawing.setAttribute('height', String(height))
  const text = new XMLSerializer().serializeToString(drawing)
  return { address: `data:image/svg+xml;charset=utf-8,${encodeURIComponent(text)}`, width, height }
}

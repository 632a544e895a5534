import { t } from '@/i18n'

export interface MermaidRenderResult {
  svg: string
  error: string
}

type Renderer = typeof import('mermaid')['default']

let loading: Promise<Renderer> | undefined
let isInitialised = false
let rendered = 0

function isDarkMode(): boolean {
  return typeof document !== 'undefined' && document.documentElement.classList.contains('dark')
}

/** The next diagram is drawn in the page's theme of that moment. */
export function resetMermaidInit(): void {
  isInitialised = false
}

/** Comes with the first diagram. A failed load is tried again by the next one. */
async function loadMermaid(): Promise<Renderer> {
  loading ??= import('mermaid').then(
    (module) => module.default,
    (error: unknown) => {
      loading = undefined
      throw error
    },
  )
  const renderer = await loading
  if (!isInitialised) {
    renderer.initialize({
      startOnLoad: false,
      suppressErrorRendering: true,
      securityLevel: 'strict',
      theme: isDarkMode() ? 'dark' : 'default',
      fontFamily: 'ui-sans-serif, system-ui, -apple-system, BlinkMacSystemFont, "Segoe UI", Roboto, sans-serif',
    })
    isInitialised = true
  }
  return renderer
}

export async function renderMermaidSvg(source: string): Promise<MermaidRenderResult> {
  const text = source.trim()
  if (!text) return { svg: '', error: '' }
  try {
    const renderer = await loadMermaid()
    rendered += 1
    const { svg } = await renderer.render(`mermaid-svg-${rendered}`, text)
    return { svg, error: '' }
  } catch (error) {
    return { svg: '', error: messageOf(error) || t('fixed.diagram.renderFailed') }
  }
}

function messageOf(error: unknown): string {
  if (error instanceof Error) return error.message
  const { str } = (error ?? {}) as { str?: unknown }
  return typeof str === 'string' ? str : String(error ?? '')
}

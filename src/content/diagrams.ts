import { clamp } from '@/lib/clamp'
import { createObservableValue } from '@/lib/observableValue'
import { isDynamicImportError, retryDynamicImport } from './retryDynamicImport'
import { sanitizeSvg } from './sanitize'

export interface MermaidRenderResult {
  svg: string
  error: string
}

export type DiagramTheme = 'light' | 'dark'

let loading: Promise<Renderer> | null = null
let isInitialized = false
let renderCount = 0

export function isMermaidLanguage(language: string | null | undefined): boolean {
  return ['mermaid', 'mmd'].includes((language ?? '').trim().toLowerCase())
}

type Renderer = typeof import('mermaid')['default']

/** Call after the page's theme has changed: applies to the next diagram. */
export function resetMermaidInit(): void {
  isInitialized = false
}

/** Sources of diagrams whose code couldn't be loaded yet. Each diagram type has a module of its own. */
export const pendingDiagrams = createObservableValue<ReadonlySet<string>>(new Set())

/** Renders a diagram in the page's theme. If its code can't be loaded, the promise stays pending until it can. */
export async function renderMermaidSvg(source: string): Promise<MermaidRenderResult> {
  const result = await retryDynamicImport(
    () => render(source),
    () => pendingDiagrams.set(new Set([...pendingDiagrams.get(), source])),
  )
  if (pendingDiagrams.get().has(source)) {
    pendingDiagrams.set(new Set([...pendingDiagrams.get()].filter((other) => other !== source)))
  }
  return result
}

/** Uses the page's theme by default. Only rejects if the code can't be loaded. */
async function render(source: string, theme?: DiagramTheme): Promise<MermaidRenderResult> {
  const text = source.trim()
  if (!text) return { svg: '', error: '' }
  try {
    const renderer = await loadMermaid()
    renderCount += 1
    const { svg } = await renderer.render(`mermaid-svg-${renderCount}`, theme ? withTheme(text, theme) : text)
    return { svg, error: '' }
  } catch (error) {
    if (isDynamicImportError(error)) throw error
    return { svg: '', error: messageOfError(error) || 'Mermaid' }
  }
}

/** Loads the library on first use. A failed load is repeated on the next call. */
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

/** Adds a theme, unless the diagram defines one. Front matter has to stay at the top. */
function withTheme(source: string, theme: DiagramTheme): string {
  if (/%%\{[^%]*\btheme\b|^---\s[\s\S]*?\btheme\s*:/.test(source)) return source
  const [frontMatter] = /^(?:---[ \t]*\r?\n[\s\S]*?\n---[ \t]*\r?\n)?/.exec(source) ?? ['']
  const config = JSON.stringify({ theme: theme === 'dark' ? 'dark' : 'default' })
  return `${frontMatter}%%{init: ${config}}%%\n${source.slice(frontMatter.length)}`
}

function messageOfError(error: unknown): string {
  if (error instanceof Error) return error.message
  const { str } = (error ?? {}) as { str?: unknown }
  return typeof str === 'string' ? str : String(error ?? '')
}

/** Renders a diagram as a standalone SVG image in its original size. Returns null if that fails. */
export async function drawDiagram(
  source: string,
  theme: DiagramTheme = 'light',
): Promise<{ svg: string; dataUrl: string; width: number; height: number } | null> {
  const result = await render(source, theme).catch(() => null)
  if (!result) return null
  const box = document.implementation.createHTMLDocument().createElement('div')
  box.innerHTML = sanitizeSvg(result.svg)
  const drawing = box.querySelector('svg')
  const [, , width = 0, height = 0] = (drawing?.getAttribute('viewBox') ?? '').split(/[\s,]+/).map(Number)
  if (!drawing || !(width > 0 && height > 0)) return null
  drawing.setAttribute('width', String(width))
  drawing.setAttribute('height', String(height))
  inlineComputedStyles(drawing)
  const svg = new XMLSerializer().serializeToString(drawing)
  return { svg, dataUrl: `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`, width, height }
}

/** Replaces CSS variables, which other programs don't support, with computed values. */
function inlineComputedStyles(drawing: SVGSVGElement): void {
  const container = document.createElement('div')
  container.inert = true
  container.style.cssText = 'all:initial;position:fixed;left:-100000px;visibility:hidden'
  const clone = document.importNode(drawing, true)
  container.attachShadow({ mode: 'open' }).append(clone)
  document.body.append(container)
  try {
    const originals = [drawing, ...drawing.querySelectorAll<SVGElement>('*')]
    for (const [index, element] of [clone, ...clone.querySelectorAll('*')].entries()) {
      const style = getComputedStyle(element)
      const original = originals[index]
      for (const { name, value } of element.attributes) {
        if (name !== 'style' && value.includes('var('))
          original?.setAttribute(name, plainColors(style.getPropertyValue(name)))
      }
    }
  } finally {
    container.remove()
  }
  for (const name of [...drawing.style]) if (name.startsWith('--')) drawing.style.removeProperty(name)
}

/** Converts `color(srgb 1 0.5 0)`, which browsers return for derived colors. */
function plainColors(value: string): string {
  if (value === 'rgba(0, 0, 0, 0)') return 'none'
  return value.replace(/color\(srgb ([^)/]+)(?:\/ ([^)]+))?\)/g, (_, parts: string, opacity?: string) => {
    const channels = parts
      .trim()
      .split(' ')
      .map((part) => Math.round(clamp(Number(part), 0, 1) * 255))
    return opacity ? `rgba(${channels.join(', ')}, ${opacity})` : `rgb(${channels.join(', ')})`
  })
}

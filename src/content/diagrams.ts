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
let rendered = 0

export function isMermaidLanguage(language: string | null | undefined): boolean {
  return ['mermaid', 'mmd'].includes((language ?? '').trim().toLowerCase())
}

type Renderer = typeof import('mermaid')['default']

/** The next diagram is drawn in the page's theme of that moment. */
export function resetMermaidInit(): void {
  isInitialized = false
}

/** Sources whose diagrams wait for the line: each kind has code of its own. */
export const pendingDiagrams = createObservableValue<ReadonlySet<string>>(new Set())

/** For the page, in its theme. Without a line, the code may not be there yet: then the diagram comes once the line is back. */
export async function renderMermaidSvg(source: string): Promise<MermaidRenderResult> {
  const drawn = await retryDynamicImport(
    () => render(source),
    () => pendingDiagrams.set(new Set([...pendingDiagrams.get(), source])),
  )
  if (pendingDiagrams.get().has(source)) {
    pendingDiagrams.set(new Set([...pendingDiagrams.get()].filter((other) => other !== source)))
  }
  return drawn
}

/** Without `theme` in that of the page. Fails only where the code can't be had. */
async function render(source: string, theme?: DiagramTheme): Promise<MermaidRenderResult> {
  const text = source.trim()
  if (!text) return { svg: '', error: '' }
  try {
    const renderer = await loadMermaid()
    rendered += 1
    const { svg } = await renderer.render(`mermaid-svg-${rendered}`, theme ? inTheme(text, theme) : text)
    return { svg, error: '' }
  } catch (error) {
    if (isDynamicImportError(error)) throw error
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
): Promise<{ svg: string; address: string; width: number; height: number } | null> {
  const result = await render(source, theme).catch(() => null)
  if (!result) return null
  const box = document.implementation.createHTMLDocument().createElement('div')
  box.innerHTML = sanitizeSvg(result.svg)
  const drawing = box.querySelector('svg')
  const [, , width = 0, height = 0] = (drawing?.getAttribute('viewBox') ?? '').split(/[\s,]+/).map(Number)
  if (!drawing || !(width > 0 && height > 0)) return null
  drawing.setAttribute('width', String(width))
  drawing.setAttribute('height', String(height))
  writeOutLook(drawing)
  const svg = new XMLSerializer().serializeToString(drawing)
  return { svg, address: `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`, width, height }
}

/**
 * Browsers work the colours out from variables, and from one another. Other programs don't: they would draw all of it
 * black, or nothing at all.
 */
function writeOutLook(drawing: SVGSVGElement): void {
  const place = document.createElement('div')
  place.inert = true
  place.style.cssText = 'all:initial;position:fixed;left:-100000px;visibility:hidden'
  const shown = document.importNode(drawing, true)
  place.attachShadow({ mode: 'open' }).append(shown)
  document.body.append(place)
  try {
    const originals = [drawing, ...drawing.querySelectorAll<SVGElement>('*')]
    for (const [at, element] of [shown, ...shown.querySelectorAll('*')].entries()) {
      const look = getComputedStyle(element)
      const original = originals[at]
      for (const { name, value } of element.attributes) {
        if (name !== 'style' && value.includes('var('))
          original?.setAttribute(name, plainColors(look.getPropertyValue(name)))
      }
    }
  } finally {
    place.remove()
  }
  for (const name of [...drawing.style]) if (name.startsWith('--')) drawing.style.removeProperty(name)
}

/** "color(srgb 1 0.5 0)" is what browsers make of colours that come from others. */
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

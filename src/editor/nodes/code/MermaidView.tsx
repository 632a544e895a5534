/*
 * Draws Mermaid source as SVG inside the page and offers to copy, export or enlarge it. The source
 * passes through a delayed render in `useRenderedDiagram`, then through the sanitiser, and the
 * same sanitised string feeds both the inline view and the zoom viewer. Until a result exists, a
 * loading state is shown, and a failed render shows its message along with the source. Exports
 * draw the diagram anew instead of taking the SVG on screen.
 */
import { Code, Copy, Download, Expand, type LucideIcon, TriangleAlert } from 'lucide-react'
import { useTheme } from 'next-themes'
import { type MouseEvent, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import {
  drawDiagram,
  type MermaidRenderResult,
  pendingDiagrams,
  renderMermaidSvg,
  resetMermaidInit,
} from '@/content/diagrams'
import { sanitizeSvg } from '@/content/sanitize'
import { saveBlob } from '@/files/download'
import type { TextKey } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { useObservableValue } from '@/lib/observableValue'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import { Spinner } from '@/ui/Spinner'
import { openLinkExternally } from '../../commands/selection'
import { MermaidZoomViewer } from './MermaidZoomViewer'
import '@/editor/texts'

/** In ms. Avoids rendering the diagram at every key. */
const renderDelay = 250

export function MermaidView({ source }: { source: string }) {
  const { t } = useTranslation()
  // Null while the delay or the drawing is still running, so each change of source or theme leads
  // back to the loading state below.
  const result = useRenderedDiagram(source)
  const isRendererPending = useObservableValue(pendingDiagrams).has(source)
  // Sanitised before it reaches `dangerouslySetInnerHTML`, here and in the zoom viewer, which
  // relies on its caller for this. The memo keeps clicks and zoom changes from repeating the work.
  const svg = useMemo(() => (result?.svg ? sanitizeSvg(result.svg) : ''), [result])
  const [isZoomed, setZoomed] = useState(false)

  const copy = async (text: string, doneKey: TextKey): Promise<void> => {
    if (await copyTextToClipboard(text)) toast.success(t(doneKey))
    else toast.error(t('common.copyFailed'))
  }

  // This check must stay below the hooks: React needs them to run in the same order on each
  // render, also when the source becomes blank.
  if (!source.trim()) return null
  if (!result) {
    return (
      <div className="mermaid-view-loading">
        {isRendererPending ? (
          <>
            <pre>{source}</pre>
            {t('diagram.notLoadedYet')}
          </>
        ) : (
          <>
            <Spinner /> {t('diagram.rendering')}
          </>
        )}
      </div>
    )
  }
  if (result.error) {
    return (
      <div className="mermaid-view-error">
        <strong>
          <TriangleAlert /> {t('diagram.syntaxError')}
        </strong>
        <pre>{result.error}</pre>
        <details>
          <summary>{t('diagram.viewSource')}</summary>
          <pre>{source}</pre>
          <button
            type="button"
            onClick={() => void copy(source, 'diagram.sourceCopied')}
            className="mermaid-view-retry"
          >
            {t('diagram.copySource')}
          </button>
        </details>
      </div>
    )
  }

  /** The exported file uses the light theme: other programs show it on white. */
  const drawForExport = async () => (await drawDiagram(source))?.svg ?? result.svg

  // If `drawDiagram` yields nothing, the export falls back to the SVG from the last render. A
  // failed drawing or saving ends in a toast.
  const download = async () => {
    try {
      await saveBlob(new Blob([await drawForExport()], { type: 'image/svg+xml' }), 'mermaid.svg')
    } catch (error) {
      toast.error(messageOf(error))
    }
  }

  // Each row holds icon, label and action. The label also serves as the React key, so it must be
  // unique.
  const tools: [LucideIcon, TextKey, () => unknown][] = [
    [Code, 'diagram.copySource', () => void copy(source, 'diagram.sourceCopied')],
    [Copy, 'diagram.copySvg', async () => copy(await drawForExport(), 'diagram.svgCopied')],
    [Download, 'diagram.downloadSvg', () => void download()],
    [Expand, 'diagram.enlarge', () => setZoomed(true)],
  ]
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only links in the diagram react to clicks
    // biome-ignore lint/a11y/useKeyWithClickEvents: browsers turn Enter on a link into a click
    <div onClick={openLinkInNewTab} className="ui-host mermaid-view">
      {/* biome-ignore lint/security/noDangerouslySetInnerHtml: sanitised above */}
      <div dangerouslySetInnerHTML={{ __html: svg }} className="mermaid-view-svg" />
      <div data-node-control className="ui-tools mermaid-view-tools">
        {tools.map(([Icon, label, run]) => (
          <button
            key={label}
            type="button"
            title={t(label)}
            aria-label={t(label)}
            onPointerDown={stopPropagation}
            onMouseDown={stopPropagation}
            onClick={(event) => {
              event.preventDefault()
              run()
            }}
          >
            <Icon />
          </button>
        ))}
      </div>
      {isZoomed && <MermaidZoomViewer svg={svg} onClose={() => setZoomed(false)} />}
    </div>
  )
}

/** Opens links of the diagram in a new tab: this page may have unsaved text. */
function openLinkInNewTab(event: MouseEvent): void {
  // The target can be a shape or text inside the link, hence `closest`. Clicks elsewhere in the
  // diagram pass through untouched.
  const link = event.target instanceof Element ? event.target.closest('svg a') : null
  if (!link) return
  event.preventDefault()
  // SVG links may carry their address in the older `xlink:href` attribute instead of `href`.
  openLinkExternally(link.getAttribute('href') ?? link.getAttribute('xlink:href') ?? '')
}

/**
 * Keeps a press on a tool button from reaching the handlers of elements around it.
 */
const stopPropagation = (event: MouseEvent) => event.stopPropagation()

function useRenderedDiagram(source: string): MermaidRenderResult | null {
  const { resolvedTheme } = useTheme()
  const [result, setResult] = useState<MermaidRenderResult | null>(null)

  // The reset runs at once while the drawing below waits for `renderDelay`, so a new drawing
  // starts after it. The theme can still be undefined on the first render.
  useEffect(() => {
    if (resolvedTheme) resetMermaidInit()
  }, [resolvedTheme])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the diagram's colours depend on the theme
  useEffect(() => {
    // Removes the old diagram immediately, so that it is not shown next to source it no longer
    // matches.
    setResult(null)
    if (!source.trim()) return
    let isCurrent = true
    const timer = setTimeout(async () => {
      const next = await renderMermaidSvg(source)
      if (isCurrent) setResult(next)
    }, renderDelay)
    // Clearing the timer stops a drawing that has not begun; the flag discards the result of one
    // already running. With keys at 0 and 100 ms, the first timer is cleared and drawing starts at
    // 350 ms.
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [source, resolvedTheme])

  return result
}

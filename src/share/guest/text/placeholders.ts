/*
 * Fills the placeholders that the renderers leave in a note's HTML: formulas, diagrams and video
 * players. Formulas and diagrams share `fillAll`, which marks an element as taken, waits for its
 * HTML and inserts it unless cancelled meanwhile. Players are built at once as frames and need no
 * cancelling. The strings handed to `fillAll` become `innerHTML`, so renderers must sanitize or
 * escape them first.
 */
import { renderMermaidSvg } from '@/content/diagrams'
import { sanitizeFormulaHtml, sanitizeSvg } from '@/content/sanitize'
import { videoFrameAllow, videoFrameSandbox } from '@/content/schema/video'
import { renderLatexOnPage } from '@/content/typesetter'
import { t } from '@/i18n'
import { waitToRenderDiagram } from '@/markdown/preview/diagramScheduler'
import { decodeSource, escapeSharedNoteHtml } from './renderContent'
import { getPlayerUrl } from './videos'
import '../texts'
import '@/editor/texts'

/** Stops filling placeholders. The next call continues with those that are still empty. */
type Cancel = () => void

export function typesetSharedMath(container: Element): Cancel {
  return fillAll(container, '.shared-math-block, .shared-math-inline', async (element) => {
    // Rich text writes `data-math-source`, the Markdown pass `data-math-source-md`; both hold the
    // same encoding.
    const { mathSource, mathSourceMd, mathDisplay } = element.dataset
    const source = decodeSource(mathSource ?? mathSourceMd)
    // Writes to the element directly and leaves it pending, so the final result still replaces
    // this text.
    const showSource = () => {
      element.innerHTML = unloadedFormula(source)
    }
    const { html, error } = await renderLatexOnPage(source, { displayMode: mathDisplay === '1' }, showSource)
    return error ? mathError(source, error) : sanitizeFormulaHtml(html)
  })
}

export function drawSharedDiagrams(container: Element): Cancel {
  return fillAll(container, '.shared-mermaid-block', async (element) => {
    await waitToRenderDiagram()
    const { svg, error } = await renderMermaidSvg(decodeSource(element.dataset.mermaidSource))
    return error ? diagramError(error) : sanitizeSvg(svg)
  })
}

export function mountSharedPlayers(container: Element): void {
  for (const placeholder of container.querySelectorAll<HTMLElement>('[data-video-player]')) {
    const address = getPlayerUrl(placeholder.dataset.videoPlayer ?? '')
    // An existing child means that the player is already there, so repeated calls don't add a
    // second frame.
    if (!address || placeholder.firstChild) continue
    const frame = document.createElement('iframe')
    frame.title = t('video.label')
    frame.loading = 'lazy'
    frame.allow = videoFrameAllow
    frame.allowFullscreen = true
    frame.referrerPolicy = 'strict-origin-when-cross-origin'
    frame.setAttribute('sandbox', videoFrameSandbox)
    frame.src = address
    // Inserted last, because insertion starts loading and the sandbox has to be set before that.
    placeholder.append(frame)
  }
}

function fillAll(container: Element, selector: string, render: (element: HTMLElement) => Promise<string>): Cancel {
  const pendingElements = new Set<HTMLElement>()
  for (const element of container.querySelectorAll<HTMLElement>(selector)) {
    if (element.dataset.rendered) continue
    // Set before the work starts, so a second call during rendering skips the element.
    element.dataset.rendered = '1'
    pendingElements.add(element)
    render(element).then(
      (html) => {
        // After a cancel the set is empty, `delete` returns false and the late result is dropped.
        if (pendingElements.delete(element)) element.innerHTML = html
      },
      (error) => console.error('[SharedNoteView] placeholder not filled:', error),
    )
  }
  return () => {
    // Filled elements have left the set and keep their mark. Failed ones are still in it, so they
    // can be tried again after a cancel.
    for (const element of pendingElements) delete element.dataset.rendered
    pendingElements.clear()
  }
}

export const unloadedFormula = (source: string) =>
  `<code>${escapeSharedNoteHtml(source)}</code> <small>${t('math.notLoadedYet')}</small>`

/**
 * Source and message are escaped, since LaTeX such as `a<b` would otherwise open a tag.
 */
export function mathError(source: string, message: string): string {
  const title = t('guestText.latexError')
  return (
    `<span class="shared-math-error"><span class="shared-math-error-title">${title}</span>` +
    `<code class="shared-math-error-src">${escapeSharedNoteHtml(source)}</code>` +
    `<span class="shared-math-error-msg">${escapeSharedNoteHtml(message)}</span></span>`
  )
}

function diagramError(message: string): string {
  const title = t('guestText.mermaidSyntaxError')
  return (
    `<div class="shared-mermaid-error"><span class="shared-mermaid-error-title">${title}</span>` +
    `<span class="shared-mermaid-error-msg">${escapeSharedNoteHtml(message)}</span></div>`
  )
}

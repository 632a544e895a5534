/*
 * Turns the content of a note into one HTML body, plus the CSS that its formulas need. The note is
 * a string while link titles and remote images are written into it; then it is sanitized and
 * parsed once, and the later steps change the same body in place. Their order matters: callouts
 * are converted before embeds add blockquotes of their own, tables are normalized after footnotes
 * and embeds have added their content, and diagrams are drawn before the remaining code is
 * highlighted. A picture, diagram or code block that fails doesn't stop the rest.
 */
import { parseCalloutHeader } from '@/content/callouts'
import { type DiagramTheme, drawDiagram, isMermaidLanguage } from '@/content/diagrams'
import { readEmbeddedBlock } from '@/content/embeddedBlock'
import { highlightTreeToHtml } from '@/content/highlightedCode'
import { withLinkTitlesInHtml } from '@/content/linkTitles'
import { footnoteToHtml } from '@/content/markdownToHtml'
import type { EmptyKindName } from '@/content/nodeKinds'
import { parseInertHtml } from '@/content/richTextHtml'
import { loadCodeHighlighter } from '@/content/runtime/loadCodeHighlighter'
import { sanitizeDisplayHtml, sanitizeFormulaHtml, sanitizeWithConfig } from '@/content/sanitize'
import { findSidewaysPictures, frameSidewaysPicture } from '@/content/sidewaysPictures'
import { showTaskBoxes } from '@/content/taskBoxes'
import { renderLatex } from '@/content/typesetter'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { toWords } from '@/lib/splitAtSpaces'
import { createImageStats, type ExportImageStats } from './archiveMetadata'
import { inlineRemoteImages } from './assets'
import { formulaStyles } from './fonts'
import { type NoteText, noteContentToExportHtml } from './noteText'
import { normalizeExportTables } from './tables'

export interface PrintableNote extends NoteText {
  id: string
  title: string
  createdAt?: string
  updatedAt?: string
}

export interface RenderedNote {
  /** In an inert document, which loads no images and runs no scripts. */
  body: HTMLElement
  /** The CSS of formulas, with their fonts. */
  styles: string
  images: ExportImageStats
}

/**
 * Changes the body in place. A promise is awaited before the next renderer starts.
 */
type Renderer = (body: HTMLElement) => void | Promise<void>

/** In pixels, so that a diagram fits on a page. */
const maxDiagramHeight = 960

/**
 * The `style` attribute passes while the `style` element doesn't, so inline CSS survives, and
 * `removePositions` has to look through it afterwards.
 */
const sanitizeOptions = {
  ADD_TAGS: toWords('img figure figcaption input'),
  ADD_ATTR: toWords(`
    src alt title width height style class align data-align data-type data-checked checked disabled colspan rowspan
    colwidth data-colwidth span
  `),
  // Style sheets would apply to the whole page.
  FORBID_TAGS: toWords('style form button textarea select'),
}

/** Renders node kinds without text. null if there is nothing to do, or `renderPrintableNote` does it later. */
const renderers: Record<EmptyKindName, Renderer | null> = {
  horizontalRule: null,
  hardBreak: null,
  image: null,
  mathInline: null,
  mathBlock: null,
  footnoteReference: numberFootnotes,
  footnoteDefinition: null,
  video: replaceMediaWithLinks,
  blockEmbed: renderEmbeds,
}

/** Renders a note for print, PDF and images: sanitized, with embedded images and rendered formulas and diagrams. */
export async function renderPrintableNote(note: PrintableNote, theme: DiagramTheme = 'light'): Promise<RenderedNote> {
  const images = createImageStats()
  const html = await withLinkTitlesInHtml(noteContentToExportHtml(note.content, note.contentText, note.contentFormat))
  const inlinedHtml = await inlineRemoteImages(html, images, { noteId: note.id, noteTitle: note.title })
  // Sanitizes after link titles and images were written into the string, so that their output
  // passes through here too.
  const body = parseInertHtml(sanitizeWithConfig(inlinedHtml, sanitizeOptions))
  removePositions(body)
  centerLonePictures(body)
  // A closed `details` element shows only its summary, and nobody can open it on paper.
  for (const folded of body.querySelectorAll('details')) folded.open = true
  showTaskBoxes(body)
  // Must run before `renderEmbeds`, whose blockquotes begin with the title of another note and
  // aren't meant to be read as callouts.
  for (const quote of body.querySelectorAll('blockquote')) convertCallout(quote)
  // Runs in the order of the keys, one after the other. Footnotes write their HTML first, so media
  // or embeds in it would still be found by the two later renderers.
  for (const render of Object.values(renderers)) await render?.(body)
  normalizeExportTables(body)
  // These two can overlap: `framePictures` collects its pictures before `drawDiagrams` adds the
  // first one, so they work on different elements.
  await Promise.all([framePictures(body), drawDiagrams(body, theme)])
  // Waits for the diagrams, so that only code which didn't become a picture is highlighted.
  await highlightCode(body)
  return { body, styles: await drawFormulas(body), images }
}

/** Removes CSS positions, which could put elements above the rest of the text. */
function removePositions(body: HTMLElement): void {
  for (const element of body.querySelectorAll<HTMLElement>('[style]')) {
    if (/^(?:fixed|absolute|sticky)$/.test(element.style.position)) element.style.removeProperty('position')
  }
}

/** Centers images that are alone in their paragraph, unless it has an alignment. */
function centerLonePictures(body: HTMLElement): void {
  for (const picture of body.querySelectorAll(':scope > img')) {
    // Markdown images with a size have no paragraph. Several in a row stay on one line.
    const { previousElementSibling: before, nextElementSibling: after } = picture
    if ([before, after].some((sibling) => sibling?.nodeName === 'IMG')) continue
    const paragraph = body.ownerDocument.createElement('p')
    // The paragraph takes the place of the picture while the picture still marks it. Only then
    // does the picture move inside, where the second loop finds it.
    picture.replaceWith(paragraph)
    paragraph.append(picture)
  }
  for (const picture of body.querySelectorAll('p img')) {
    const paragraph = picture.closest('p')
    if (!paragraph || paragraph.style.textAlign || paragraph.textContent?.trim()) continue
    // An element contains itself, so a picture within a link, followed by a line break, counts as
    // alone. With two pictures in the paragraph, neither contains the other, and nothing is
    // centered.
    const isOnlyContent = [...paragraph.querySelectorAll('*')].every(
      (part) => part.contains(picture) || part.nodeName === 'BR',
    )
    if (isOnlyContent) paragraph.style.textAlign = 'center'
  }
}

/**
 * Numbers follow the first appearance. References to b, a and b again become [1], [2] and [1].
 * Definitions reuse these numbers, and one that no reference mentions gets the next, here [3].
 * References must therefore be handled before definitions.
 */
function numberFootnotes(body: HTMLElement): void {
  const numbers = new Map<string, number>()
  function numberOf({ dataset }: HTMLElement): number | undefined {
    const identifier = dataset.footnoteIdentifier || dataset.footnoteRef || dataset.footnoteDef || ''
    if (!numbers.has(identifier)) numbers.set(identifier, numbers.size + 1)
    return numbers.get(identifier)
  }
  for (const reference of body.querySelectorAll<HTMLElement>('[data-footnote-ref]')) {
    reference.textContent = `[${numberOf(reference)}]`
  }
  for (const footnote of body.querySelectorAll<HTMLElement>('[data-footnote-def]')) {
    const content = footnote.dataset.footnoteContent ?? ''
    // The text of the footnote was inside an attribute when the note was sanitized, so its HTML is
    // sanitized here. The callback only looks numbers up: an identifier that has none yet yields
    // undefined.
    footnote.innerHTML = sanitizeDisplayHtml(footnoteToHtml(content, (identifier) => numbers.get(identifier)))
    const first = footnote.firstElementChild
    // Puts the number into the first paragraph, not above it.
    const line = first?.nodeName === 'P' && first === footnote.firstChild ? first : footnote
    line.prepend(`[${numberOf(footnote)}] `)
  }
}

/**
 * Leaves the quote as it is unless its first element is a paragraph with a callout header.
 */
function convertCallout(quote: HTMLElement): void {
  const title = quote.querySelector(':scope > p:first-child')
  const header = parseCalloutHeader(title?.textContent ?? '')
  const marker = title?.firstChild
  if (!title || !header || !marker) return
  // With a `markerLength` of 7, a title of 7 characters has no words of its own and becomes
  // `header.title`. A title of 12 characters loses the first 7 in its first node, and the nodes
  // after it keep their formatting.
  if (header.markerLength >= (title.textContent ?? '').length) title.textContent = header.title
  else marker.textContent = (marker.textContent ?? '').slice(header.markerLength)
  title.className = 'callout-title'
  const callout = quote.ownerDocument.createElement('div')
  callout.className = 'callout'
  callout.dataset.calloutType = header.type
  // Moves the nodes instead of copying them, so that nested quotes, which the caller has already
  // listed, can still be converted in place.
  callout.append(...quote.childNodes)
  quote.replaceWith(callout)
}

function replaceMediaWithLinks(body: HTMLElement): void {
  for (const video of body.querySelectorAll<HTMLElement>('[data-video-platform], video, audio')) {
    const { filename, originalUrl } = video.dataset
    const url = originalUrl || video.getAttribute('src') || ''
    const [line, link] = [body.ownerDocument.createElement('p'), body.ownerDocument.createElement('a')]
    // Other addresses get no `href`, and appear as plain text in the link.
    if (/^https?:/i.test(url)) link.href = url
    link.textContent = filename || url
    line.append('🎬 ', link)
    // The list may hold a video within a wrapper that was just replaced. It is no longer in the
    // body, so it is skipped.
    if (video.isConnected || body.contains(video)) video.replaceWith(line)
  }
}

/** Loads the current text of embedded blocks of other notes. */
async function renderEmbeds(body: HTMLElement): Promise<void> {
  await forEachConcurrent([...body.querySelectorAll('[data-sorna-block-embed]')], async (placeholder) => {
    const embedded = await readEmbeddedBlock(placeholder.getAttribute('data-sorna-block-embed') ?? '')
    // An embed without a readable block disappears, instead of leaving an empty box.
    if (!embedded) {
      placeholder.remove()
      return
    }
    const quote = body.ownerDocument.createElement('blockquote')
    const [source, text] = [body.ownerDocument.createElement('p'), body.ownerDocument.createElement('p')]
    source.append(Object.assign(body.ownerDocument.createElement('strong'), { textContent: embedded.title }))
    // Set as text, so that angle brackets stay visible characters. `pre-wrap` keeps the line
    // breaks.
    text.textContent = embedded.text
    text.style.whiteSpace = 'pre-wrap'
    quote.append(source, text)
    placeholder.replaceWith(quote)
  })
}

/** Frames rotated images. Their size is measured separately, since an inert document doesn't load them. */
async function framePictures(body: HTMLElement): Promise<void> {
  await Promise.all(
    findSidewaysPictures(body).map(async (picture) => {
      const measured = new Image()
      measured.src = picture.src
      // The natural size is known only after loading. Errors are caught for each picture, since a
      // single rejection would make `Promise.all` fail.
      try {
        await measured.decode()
        frameSidewaysPicture(picture, { width: measured.naturalWidth, height: measured.naturalHeight })
      } catch {
        picture.style.removeProperty('transform') // a placeholder will replace it
      }
    }),
  )
}

/** Renders diagrams one at a time, as the library requires. Invalid ones stay code. */
async function drawDiagrams(body: HTMLElement, theme: DiagramTheme): Promise<void> {
  for (const code of body.querySelectorAll<HTMLElement>('pre > code[class]')) {
    if (!isMermaidLanguage(languageOf(code))) continue
    const diagram = await drawDiagram(code.textContent ?? '', theme)
    if (!diagram) continue
    const picture = body.ownerDocument.createElement('img')
    picture.src = diagram.dataUrl
    picture.alt = ''
    // A diagram of 800 × 1920 is scaled by 960 / 1920 = 0.5 and becomes 400 wide. One of 800 × 480
    // keeps its width, since the factor never exceeds 1.
    picture.width = Math.round(diagram.width * Math.min(1, maxDiagramHeight / diagram.height))
    picture.style.cssText = 'display:block;margin:16px auto;border-radius:0'
    code.parentElement?.replaceWith(picture)
  }
}

/**
 * "hljs language-ts" gives "ts". Empty if no class names a language.
 */
const languageOf = (code: HTMLElement) => /(?:^|\s)language-(\S+)/.exec(code.className)?.[1] ?? ''

async function highlightCode(body: HTMLElement): Promise<void> {
  const blocks = [...body.querySelectorAll<HTMLElement>('pre > code')]
  if (blocks.length === 0) return
  // Without the highlighter, blocks still get their class and language label below.
  const highlighter = await loadCodeHighlighter().catch(() => null)
  for (const block of blocks) {
    const language = languageOf(block)
    const text = block.textContent ?? ''
    // Blocks that already contain highlighted parts keep them.
    if (highlighter && text.trim() && !block.querySelector('[class*="hljs-"]')) {
      try {
        const tree = language ? highlighter.highlight(language, text) : highlighter.highlightAuto(text)
        // An empty tree would erase the code, so the plain text stays.
        if (tree.children.length > 0) block.innerHTML = highlightTreeToHtml(tree)
      } catch {
        // Unknown languages aren't highlighted.
      }
    }
    block.classList.add('hljs')
    if (language && block.parentElement) block.parentElement.dataset.language = language.toUpperCase()
  }
}

/** Renders formulas, and returns the CSS that they need. Invalid ones show their source. */
async function drawFormulas(body: HTMLElement): Promise<string> {
  const formulas = [...body.querySelectorAll<HTMLElement>('[data-math-inline], [data-math-block]')]
  if (formulas.length === 0) return ''
  try {
    for (const formula of formulas) {
      // Without `data-latex`, the dollar signs around the text are cut off: `$$x^2$$` becomes
      // `x^2`.
      const source = formula.dataset.latex || (formula.textContent ?? '').replace(/^\s*\$+|\$+\s*$/g, '')
      const { html } = await renderLatex(source, { displayMode: formula.hasAttribute('data-math-block') })
      if (html) formula.innerHTML = sanitizeFormulaHtml(html)
    }
    // Needs `await`: otherwise a rejection would bypass the `catch` below and fail the whole note.
    // Runs after the loop, since it receives the body with the finished formulas.
    return await formulaStyles(body)
  } catch (error) {
    console.warn('[exportService] formulas keep their source:', error)
    return ''
  }
}

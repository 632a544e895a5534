/*
 * Rewrites the body of copied HTML in place: display markup gives way to elements whose data
 * attributes hold the content, such as `data-footnote-def` and `data-latex`. Styles and code
 * headers go first, then videos, footnotes and formulas are converted. Footnotes must come before
 * formulas: their content moves into an attribute as Markdown, where the search for dollar signs
 * in text nodes no longer reaches it.
 */
import { codeHeaderSelector } from '@/content/copiedMarkup'
import { htmlToMarkdown } from '@/content/htmlToMarkdown'
import { inlineFormulas } from '@/content/inlineFormula'

/*
 * Converts HTML copied from our previews and shared pages, and from sites that render notes alike, to note blocks. Also
 * footnotes of LibreOffice.
 */

const footnoteSelector =
  'section[data-footnotes] li[id], .shared-footnote-def, div[id^="sdfootnote"], div[id^="sdendnote"]'
const backLinkSelector = '[data-footnote-backref], .shared-footnote-def-marker, .sdfootnotesym, .sdendnotesym'
const referenceSelector = 'a[data-footnote-ref], a[data-footnote-jump], a.sdfootnoteanc, a.sdendnoteanc'
/** Text between dollar signs is a formula only if it also matches this: it could be prices. */
const latexSyntax = /\\[a-z]|[\^_][{\da-z]/i
/**
 * The whole text must be one formula: `$$x^2$$` matches, `$$x^2$$ and more` doesn't.
 */
const displayFormula = /^\s*\$\$([^$]+)\$\$\s*$/

export function convertRenderedNote(body: HTMLElement): void {
  // Must come before the wrapper check below: a header's text inside a wrapper would make it
  // differ from the code.
  for (const head of body.querySelectorAll(codeHeaderSelector)) head.remove()
  for (const part of body.querySelectorAll('pre [style]')) part.removeAttribute('style')
  for (const code of body.querySelectorAll('pre')) {
    const isWrapper = (box: Element | null) =>
      box && box !== body && box.textContent?.trim() === code.textContent?.trim()
    // Climbs from the code block through the boxes that contain no other text, and stops at the
    // body or at the first box with more.
    for (let box: Element | null = code; isWrapper(box); box = box?.parentElement ?? null) box?.removeAttribute('style')
  }
  for (const heading of body.querySelectorAll<HTMLElement>('[id^="shared-heading-"], [data-md-pos]')) {
    heading.style.color = ''
  }
  // Completed tasks are struck through by style only; the checkbox has the state.
  for (const done of body.querySelectorAll<HTMLElement>('li.task-list-item')) done.style.textDecoration = ''
  for (const link of body.querySelectorAll('a[data-hint]')) link.removeAttribute('title')
  for (const video of body.querySelectorAll<HTMLElement>('figure[data-src]')) convertVideo(video)
  convertFootnotes(body)
  convertFormulaSources(body)
}

/** Restores a video: browsers copy only its caption. */
function convertVideo(figure: HTMLElement): void {
  const video = figure.ownerDocument.createElement('video')
  video.setAttribute('src', figure.dataset.src ?? '')
  video.setAttribute('data-filename', figure.querySelector('figcaption')?.textContent?.trim() ?? '')
  figure.replaceWith(video)
}

function convertFootnotes(body: HTMLElement): void {
  const numbers = new Map<string, string>()
  for (const [index, footnote] of [...body.querySelectorAll<HTMLElement>(footnoteSelector)].entries()) {
    const number = /\d+/.exec(footnote.querySelector('.shared-footnote-def-index')?.textContent ?? '')?.[0]
    // The printed number wins. Without one the position counts, so the third footnote becomes 3.
    const identifier = number ?? String(index + 1)
    // Removed before the conversion, or the back link would end up in the footnote's Markdown.
    for (const link of footnote.querySelectorAll(backLinkSelector)) link.remove()
    numbers.set(footnote.id, identifier)
    // References of LibreOffice lead to the number in the footnote.
    numbers.set(`${footnote.id}sym`, identifier)
    const definition = body.ownerDocument.createElement('div')
    definition.setAttribute('data-footnote-def', identifier)
    definition.setAttribute('data-footnote-identifier', identifier)
    definition.setAttribute('data-footnote-content', htmlToMarkdown(footnote.innerHTML).trim())
    footnote.remove()
    body.append(definition)
  }
  // Only now, because the footnotes were read from these sections. What is left is their frame.
  for (const section of body.querySelectorAll('section[data-footnotes]')) section.remove()
  for (const link of body.querySelectorAll<HTMLAnchorElement>(referenceSelector)) {
    const identifier = numbers.get(/#(.+)$/.exec(link.getAttribute('href') ?? '')?.[1] ?? '')
    // Replaces the surrounding `sup` too, so that the new one isn't nested in it.
    const replaced = link.closest('sup') ?? link
    const reference = body.ownerDocument.createElement('sup')
    // A known target becomes a real reference. An unknown one loses its link if it is a jump link
    // or leads to this site, so `[2]` becomes a raised 2; other links stay untouched.
    if (identifier) {
      reference.setAttribute('data-footnote-ref', identifier)
      reference.setAttribute('data-footnote-identifier', identifier)
    } else if (!link.matches('[data-footnote-jump]') && !isOnThisSite(link)) continue
    // The footnote wasn't copied, so the reference becomes plain text.
    else reference.textContent = link.textContent?.replace(/[[\]]/g, '') ?? ''
    replaced.replaceWith(reference)
  }
}

/**
 * The slash ends the host name, so a longer one that begins alike doesn't match. Relative
 * addresses don't match either, because the attribute is read as written.
 */
const isOnThisSite = (link: Element) => link.getAttribute('href')?.startsWith(`${location.origin}/`)

/** Converts formulas in source form, as in our chat and on some web pages. */
function convertFormulaSources(body: HTMLElement): void {
  const texts: Text[] = []
  // 4 is `NodeFilter.SHOW_TEXT`. The nodes are collected first, because replacing the current one
  // would make the walker lose its place.
  const walker = body.ownerDocument.createTreeWalker(body, 4)
  while (walker.nextNode()) texts.push(walker.currentNode as Text)
  for (const text of texts) {
    if (!text.data.includes('$') || text.parentElement?.closest('pre, code, [data-latex]')) continue
    const block = displayFormula.exec(text.data)?.[1]?.trim()
    // Only a paragraph with nothing else in it may be replaced as a whole; otherwise its other
    // children would be lost.
    if (block && text.parentElement?.matches('p') && text.parentElement.childNodes.length === 1) {
      text.parentElement.replaceWith(createFormula(body, 'div', block))
      continue
    }
    const parts: (string | Element)[] = []
    let position = 0
    for (const { 0: source, 1: latex = '', index } of text.data.matchAll(inlineFormulas)) {
      // `x^2` passes, `5 or 6` doesn't. `position` stays where it is for a skipped match, so its
      // text is part of the next slice.
      if (!latexSyntax.test(latex)) continue
      parts.push(text.data.slice(position, index), createFormula(body, 'span', latex))
      position = index + source.length
    }
    // `a $x^2$ b` becomes `a `, a formula and ` b`. Without a formula the node is left alone.
    if (parts.length > 0) text.replaceWith(...parts, text.data.slice(position))
  }
}

function createFormula(body: HTMLElement, tag: 'div' | 'span', latex: string): Element {
  const element = body.ownerDocument.createElement(tag)
  element.setAttribute(tag === 'div' ? 'data-math-block' : 'data-math-inline', 'true')
  element.setAttribute('data-latex', latex)
  return element
}

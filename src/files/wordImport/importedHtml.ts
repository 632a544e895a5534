/*
 * Reworks the converter's HTML into markup for the editor, and derives editor content, plain text
 * and titles from it. `restoreNoteFormatting` comes first, as it creates the footnote definitions
 * in which `replaceDocxImageSources` also has to replace placeholders. `htmlToRichTextJson` then
 * produces the content to store. The exported functions parse their input anew and return strings,
 * so they share no DOM state.
 */
import { restoreCalloutMarker } from '@/content/callouts'
import { EMPTY_RICH_TEXT_DOC } from '@/content/formats'
import { getLayoutSchema } from '@/content/headlessExtensions'
import { htmlToMarkdown } from '@/content/htmlToMarkdown'
import { isBlockElement } from '@/content/markdownInline'
import { htmlToRichText, parseInertHtml } from '@/content/richTextHtml'
import { convertSuperscripts } from '@/content/superscripts'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { sliceText } from '@/lib/sliceText'
import { formatFileSize } from '../formats'
import { defaultAuthor } from '../word/wordIr'
import { childOf } from '../word/xml'
import { columnWidthsPrefix, rowHeightPrefix } from './bookmarks'
import { restoreFormulas } from './formulas'
import { DocxImportError, importError } from './importError'
import { restoreListNumbers } from './listNumbers'
import { placeholderScheme } from './placeholder'
import './texts'

const maxTitleLength = 1000
const placeholderPattern = new RegExp(`${placeholderScheme}([\\w-]+)`, 'g')

/** Restores footnotes, and properties that were passed as bookmarks. Other internal links become plain text. */
export function restoreNoteFormatting(html: string): string {
  const body = parseInertHtml(html)
  // The order of these steps matters in places, as some of them work on the elements that others
  // create or move.
  restoreFormulas(body)
  restoreListNumbers(body)
  restoreRowHeights(body)
  restoreColumnWidths(body)
  // Has to run before `moveStylesToParagraphs`. It looks for the checkbox in the first text node
  // of an item, which that step moves into a paragraph.
  restoreTaskLists(body)
  moveStylesToParagraphs(body)
  restoreCallouts(body)
  // Has to run before `restoreCodeLanguages`, which wraps the text of the `pre` elements that are
  // created here for diagrams.
  restoreExportedPictures(body)
  restoreCodeLanguages(body)
  moveAlignmentToCells(body)
  // Links and table headers have this formatting by default.
  for (const redundant of body.querySelectorAll('a u, th strong')) redundant.replaceWith(...redundant.childNodes)
  // Maps link targets to numbers in the order of their first reference. If the first link leads to
  // `footnote-7`, that note becomes 1.
  const footnoteIdentifiers = new Map<string, string>()
  for (const link of body.querySelectorAll('a[href^="#"]')) {
    const target = link.getAttribute('href')?.slice(1) ?? ''
    // Found just for the first reference, since its definition is then taken out of the list.
    // Later references get their number from the map.
    const footnote = /^(?:foot|end)note-\d+$/.test(target) && body.querySelector(`li[id="${target}"]`)
    if (footnote) {
      // The entry is added first, so the size of the map is already the new number in the next
      // line.
      footnoteIdentifiers.set(target, String(footnoteIdentifiers.size + 1))
      body.append(extractFootnoteDefinition(footnote, String(footnoteIdentifiers.size)))
    }
    const identifier = footnoteIdentifiers.get(target)
    if (!identifier) {
      // Back links were detached together with their footnotes but are still in this loop.
      // Replacing them has no effect, as they have no parent.
      link.replaceWith(...link.childNodes)
      continue
    }
    // The reference is a `sup` itself, so it replaces a `sup` around the link instead of being
    // nested in it.
    const reference = body.ownerDocument.createElement('sup')
    reference.dataset.footnoteRef = reference.dataset.footnoteIdentifier = identifier
    reference.textContent = `[^${identifier}]`
    ;(link.parentElement?.matches('sup') ? link.parentElement : link).replaceWith(reference)
  }
  return body.innerHTML
}

function restoreRowHeights(body: HTMLElement): void {
  for (const anchor of body.querySelectorAll(`a[id^="${rowHeightPrefix}"]`)) {
    const row = anchor.closest('tr')
    if (row) row.style.height = `${anchor.id.slice(rowHeightPrefix.length)}px`
    // Removed even outside of a table, since the anchor has no meaning for readers.
    anchor.remove()
  }
}

function restoreColumnWidths(body: HTMLElement): void {
  for (const anchor of body.querySelectorAll(`a[id^="${columnWidthsPrefix}"]`)) {
    // The widths of the table's columns, from left to right. With "100,200,300", a first row with
    // a cell of two rows and a cell of two columns gets "100" and "200,300". In the second row,
    // column 0 is still covered, so the first cell starts at column 1 and gets "200".
    const widths = anchor.id.slice(columnWidthsPrefix.length).split(',')
    /** For each column, the number of rows that are still covered by a cell above. */
    let coveredRows: number[] = []
    for (const { cells } of anchor.closest('table')?.rows ?? []) {
      let column = 0
      for (const cell of cells) {
        // Cells that reach down from earlier rows are missing in `cells`, so their columns have to
        // be skipped.
        while (coveredRows[column]) column += 1
        cell.setAttribute('colwidth', widths.slice(column, column + cell.colSpan).join())
        for (const end = column + cell.colSpan; column < end; column += 1) coveredRows[column] = cell.rowSpan
      }
      // One row is done, so cells that span several rows cover one row less. The list is replaced
      // and not reset, as it carries over to the next row.
      coveredRows = Array.from(coveredRows, (count = 0) => Math.max(0, count - 1))
    }
    anchor.remove()
  }
}

function restoreCodeLanguages(body: HTMLElement): void {
  for (const code of body.querySelectorAll<HTMLElement>('pre[data-language]')) {
    // The language moves from the attribute to a class such as `language-mermaid` on an inner
    // `code` element.
    const inner = body.ownerDocument.createElement('code')
    inner.className = `language-${code.dataset.language}`
    inner.append(...code.childNodes)
    code.replaceChildren(inner)
    delete code.dataset.language
  }
}

function moveAlignmentToCells(body: HTMLElement): void {
  for (const cell of body.querySelectorAll<HTMLElement>('td, th')) {
    const paragraphs = [...cell.querySelectorAll<HTMLElement>(':scope > p')]
    // The set has one entry if the paragraphs agree. A paragraph without alignment counts as an
    // empty value, so a cell with a centered and an unaligned paragraph stays unchanged.
    const [align = '', ...others] = new Set(paragraphs.map(({ style }) => style.textAlign))
    if (!align || others.length > 0) continue
    cell.style.textAlign = align
    for (const paragraph of paragraphs) paragraph.style.removeProperty('text-align')
  }
}

/** Creates the definition of a footnote and removes its text, with duplicates, from the list at the end. */
function extractFootnoteDefinition(footnote: Element, identifier: string): HTMLElement {
  // Back links would otherwise end up as text in the definition.
  for (const backLink of footnote.querySelectorAll('a[href^="#"]')) backLink.remove()
  // Footnotes have no text alignment.
  for (const line of footnote.querySelectorAll<HTMLElement>('[style]')) line.style.removeProperty('text-align')
  const definition = footnote.ownerDocument.createElement('div')
  // The definition holds its content as Markdown in an attribute, so image placeholders are no
  // longer `img` elements there. `replaceDocxImageSources` handles them separately.
  const content = htmlToMarkdown(footnote.innerHTML, { isForFiles: true }).trim()
  definition.dataset.footnoteDef = definition.dataset.footnoteIdentifier = identifier
  definition.dataset.footnoteContent = content
  definition.textContent = `[^${identifier}]: ${content}`
  const list = footnote.parentElement
  for (const duplicate of list?.querySelectorAll(`li[id="${footnote.id}"]`) ?? []) duplicate.remove()
  // Once the last footnote has been taken out, an empty list would remain at the end of the note.
  if (list?.childElementCount === 0) list.remove()
  return definition
}

/** Restores formulas and diagrams that were exported as images. */
function restoreExportedPictures(body: HTMLElement): void {
  for (const picture of body.querySelectorAll<HTMLElement>('img[data-source]')) {
    const { source = '', kind } = picture.dataset
    const line = picture.parentElement
    const isOnlyChild = line?.childNodes.length === 1
    // A block formula that shares its line with other content becomes an inline one.
    let replacement = body.ownerDocument.createElement(kind === 'formulaBlock' && isOnlyChild ? 'div' : 'span')
    if (kind === 'diagram') {
      replacement = body.ownerDocument.createElement('pre')
      replacement.dataset.language = 'mermaid'
      replacement.textContent = source
    } else {
      replacement.dataset.latex = replacement.textContent = source
      replacement.setAttribute(replacement.nodeName === 'DIV' ? 'data-math-block' : 'data-math-inline', 'true')
    }
    // Blocks can't be inside a paragraph, so they replace it if the picture is its sole content.
    // Otherwise just the picture is replaced.
    const isBlock = replacement.nodeName !== 'SPAN'
    ;(isBlock && isOnlyChild && line?.nodeName === 'P' ? line : picture).replaceWith(replacement)
  }
}

/** Restores task lists, which the converter merges with adjacent bullet lists. */
function restoreTaskLists(body: HTMLElement): void {
  // Splits a list wherever tasks and plain items meet. "☐ a", "☒ b" and "c" become a task list
  // with a and b, of which b is checked, and a bullet list with c.
  for (const first of body.querySelectorAll('ul')) {
    let list = first
    // Iterates over a copy, since items are moved to other lists on the way.
    for (const item of [...first.children] as HTMLElement[]) {
      const { firstChild } = item
      const isTask = /^[☐☑☒]\s/.test(firstChild?.nodeValue ?? '')
      // The first item can't start a new list. It decides the type of the existing one, which
      // isn't set until then.
      if (item !== first.firstElementChild && isTask !== (list.dataset.type === 'taskList')) {
        const next = body.ownerDocument.createElement('ul')
        list.after(next)
        list = next
      }
      if (list !== first) list.append(item)
      if (!isTask) continue
      const text = firstChild as Text
      list.dataset.type = 'taskList'
      item.dataset.type = 'taskItem'
      item.dataset.checked = String(!text.data.startsWith('☐'))
      // Removes the box and the space after it, which are one UTF-16 unit each.
      text.data = text.data.slice(2)
    }
  }
}

function moveStylesToParagraphs(body: HTMLElement): void {
  for (const item of body.querySelectorAll('li[style]')) {
    const paragraph = body.ownerDocument.createElement('p')
    paragraph.setAttribute('style', item.getAttribute('style') ?? '')
    item.removeAttribute('style')
    // Stops at the first block, so a nested list stays in the item, after the new paragraph, and
    // doesn't inherit its style.
    while (item.firstChild && !isBlockElement(item.firstChild)) paragraph.append(item.firstChild)
    item.prepend(paragraph)
  }
}

/** Restores callouts, which are exported as quotes with an icon and a bold title. */
function restoreCallouts(body: HTMLElement): void {
  for (const title of body.querySelectorAll('blockquote > p:first-child > strong:only-child')) {
    const text = title.parentElement?.textContent
    // `:only-child` ignores text nodes, so the texts are compared to rule out paragraphs with more
    // than the bold title. The replacement below shortens "[!note] Note" to "[!note]" but keeps
    // "[!note] Remember".
    const calloutMarker = text === title.textContent && restoreCalloutMarker(text ?? '')
    // Callouts without a title are exported with the name of their kind.
    if (calloutMarker)
      title.replaceWith(
        calloutMarker.replace(/^(\[!(\w+)\]) (\w+)$/, (match, marker, kind, name) =>
          name.toLowerCase() === kind ? marker : match,
        ),
      )
  }
}

/** Throws if an image is missing. `files`: images that browsers can't display, which become download links. */
export function replaceDocxImageSources(
  html: string,
  urls: ReadonlyMap<string, string>,
  files: ReadonlyMap<string, File> = new Map(),
): string {
  const body = parseInertHtml(html)
  function urlOf(id: string): string {
    const url = urls.get(id)
    if (!url) throw importError('ATTACHMENT_UPLOAD_FAILED', 'noAddress', { id })
    return url
  }
  for (const image of body.querySelectorAll('img')) {
    const src = image.getAttribute('src') ?? ''
    const idInSrc = src.startsWith(placeholderScheme) ? src.slice(placeholderScheme.length).replace(/^\/+/, '') : ''
    // The attribute takes precedence over the id in the address. Images with neither, such as
    // embedded ones, keep their source.
    const id = image.getAttribute('data-docx-image-id') || idInSrc
    if (!id) continue
    const file = files.get(id)
    if (file) {
      image.replaceWith(createFileLink(file, urlOf(id)))
      continue
    }
    image.setAttribute('src', urlOf(id))
    image.removeAttribute('data-docx-image-id')
  }
  for (const note of body.querySelectorAll<HTMLElement>('[data-footnote-content]')) {
    const content = note.dataset.footnoteContent ?? ''
    note.dataset.footnoteContent = content.replace(placeholderPattern, (_, id: string) => urlOf(id))
    // The visible text repeats the Markdown with its placeholders, which would fail the check
    // below. The attribute keeps the content.
    note.textContent = ''
  }
  const replaced = body.innerHTML
  // Catches placeholders outside of images and footnotes, such as in links, so that no unusable
  // address gets into the note.
  if (replaced.toLowerCase().includes(placeholderScheme)) throw importError('ATTACHMENT_UPLOAD_FAILED', 'notUploaded')
  return replaced
}

function createFileLink({ name, size }: File, url: string): HTMLAnchorElement {
  // Created in the page's document. `replaceWith` moves it into the parsed one.
  const link = document.createElement('a')
  link.href = url
  link.download = name
  link.target = '_blank'
  link.rel = 'noopener noreferrer'
  link.textContent = `📎 ${name} (${formatFileSize(size)})`
  return link
}

export function htmlToRichTextJson(html: string): string {
  const createConversionError = (reason: string) => importError('DOCX_CONVERT_FAILED', 'convertFailed', { reason })
  let content: string
  try {
    // Uses the schema of the visible editor, in which images are inline.
    content = JSON.stringify(htmlToRichText(html, getLayoutSchema(), { preserveWhitespace: true }))
  } catch (error) {
    throw error instanceof DocxImportError ? error : createConversionError(messageOf(error))
  }
  // An empty result is an error if the HTML has text, since that text would be lost silently. HTML
  // without text gives an empty note.
  if (content === JSON.stringify(EMPTY_RICH_TEXT_DOC) && htmlPlainText(html)) {
    throw createConversionError(t('wordImport.errors.convertedEmpty'))
  }
  return content
}

/** Marks line breaks, since line feeds in HTML are just whitespace. */
const lineBreak = '\0'
const trimSpaces = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim()

/** Returns plain text with one line for each block, like that of other notes. */
export function htmlPlainText(html: string): string {
  const body = convertSuperscripts(parseInertHtml(html))
  // Marks both sides of a block, so text directly before or after it gets its own line. Nested
  // blocks lead to several marks in a row, whose empty lines are filtered out at the end.
  for (const block of body.querySelectorAll('p, h1, h2, h3, h4, h5, h6, li, td, th, dt, dd, pre, div, br')) {
    block.before(lineBreak)
    block.after(lineBreak)
  }
  // Line feeds are real line breaks in code, so they are marked before whitespace is collapsed.
  for (const code of body.querySelectorAll('pre')) code.textContent = code.textContent.replaceAll('\n', lineBreak)
  return (body.textContent ?? '').split(lineBreak).map(trimSpaces).filter(Boolean).join('\n')
}

/** Returns the title of an exported note. Ignores titles from other programs, which are often meaningless. */
export function readNoteTitle(properties: string): string {
  const { documentElement } = new DOMParser().parseFromString(properties, 'text/xml')
  const [author, title] = ['creator', 'title'].map((name) => trimSpaces(childOf(documentElement, name)?.textContent))
  return author === defaultAuthor ? sliceText(title ?? '', 0, maxTitleLength) : ''
}

/** Returns the first heading, or else the first paragraph or the file name. */
export function deriveDocxTitle(html: string, fallback: string): string {
  const body = parseInertHtml(html)
  // Without the space, the words on both sides of a line break would be joined.
  for (const element of body.querySelectorAll('br')) element.replaceWith(' ')
  const heading = [...body.querySelectorAll('h1, h2')].find(({ textContent }) => trimSpaces(textContent))
  // Candidates in order of preference. If the first paragraph is blank, the file name is used and
  // not a later paragraph.
  const title = [heading?.textContent, body.querySelector('p')?.textContent, fallback].map(trimSpaces).find(Boolean)
  // Headings may have 120 characters. Paragraphs and file names are cut at 60, as they weren't
  // written as titles.
  return (title || t('wordImport.untitled')).slice(0, heading ? 120 : 60)
}

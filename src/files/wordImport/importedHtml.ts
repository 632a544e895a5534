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
import { usualAuthor } from '../word/wordIr'
import { childOf } from '../word/xml'
import { readFormulas } from './formulas'
import { DocxImportError, importError } from './importError'
import { columnsMark, heightMark } from './marks'
import { keepNumbers } from './numbers'
import { placeholderScheme } from './placeholder'
import './texts'

const maxTitleLength = 1000
const placeholders = new RegExp(`${placeholderScheme}([\\w-]+)`, 'g')

/** Restores footnotes, and properties that were passed as bookmarks. Other internal links become plain text. */
export function resolveInnerLinks(html: string): string {
  const body = parseInertHtml(html)
  readFormulas(body)
  keepNumbers(body)
  keepHeights(body)
  keepColumns(body)
  findTasks(body)
  setLines(body)
  findCallouts(body)
  findSources(body)
  nameLanguages(body)
  alignCells(body)
  // Links and table headers have this formatting by default.
  for (const look of body.querySelectorAll('a u, th strong')) look.replaceWith(...look.childNodes)
  const notes = new Map<string, string>()
  for (const link of body.querySelectorAll('a[href^="#"]')) {
    const target = link.getAttribute('href')?.slice(1) ?? ''
    const text = /^(?:foot|end)note-\d+$/.test(target) && body.querySelector(`li[id="${target}"]`)
    if (text) {
      notes.set(target, String(notes.size + 1))
      body.append(definitionOf(text, String(notes.size)))
    }
    const identifier = notes.get(target)
    if (!identifier) {
      link.replaceWith(...link.childNodes)
      continue
    }
    const reference = body.ownerDocument.createElement('sup')
    reference.dataset.footnoteRef = reference.dataset.footnoteIdentifier = identifier
    reference.textContent = `[^${identifier}]`
    ;(link.parentElement?.matches('sup') ? link.parentElement : link).replaceWith(reference)
  }
  return body.innerHTML
}

function keepHeights(body: HTMLElement): void {
  for (const mark of body.querySelectorAll(`a[id^="${heightMark}"]`)) {
    const row = mark.closest('tr')
    if (row) row.style.height = `${mark.id.slice(heightMark.length)}px`
    mark.remove()
  }
}

function keepColumns(body: HTMLElement): void {
  for (const mark of body.querySelectorAll(`a[id^="${columnsMark}"]`)) {
    const widths = mark.id.slice(columnsMark.length).split(',')
    /** For each column, the number of rows that are still covered by a cell above. */
    let taken: number[] = []
    for (const { cells } of mark.closest('table')?.rows ?? []) {
      let column = 0
      for (const cell of cells) {
        while (taken[column]) column += 1
        cell.setAttribute('colwidth', widths.slice(column, column + cell.colSpan).join())
        for (const end = column + cell.colSpan; column < end; column += 1) taken[column] = cell.rowSpan
      }
      taken = Array.from(taken, (count = 0) => Math.max(0, count - 1))
    }
    mark.remove()
  }
}

function nameLanguages(body: HTMLElement): void {
  for (const code of body.querySelectorAll<HTMLElement>('pre[data-language]')) {
    const inner = body.ownerDocument.createElement('code')
    inner.className = `language-${code.dataset.language}`
    inner.append(...code.childNodes)
    code.replaceChildren(inner)
    delete code.dataset.language
  }
}

/** Moves the text alignment from paragraphs to their table cell. */
function alignCells(body: HTMLElement): void {
  for (const cell of body.querySelectorAll<HTMLElement>('td, th')) {
    const paragraphs = [...cell.querySelectorAll<HTMLElement>(':scope > p')]
    const [align = '', ...others] = new Set(paragraphs.map(({ style }) => style.textAlign))
    if (!align || others.length > 0) continue
    cell.style.textAlign = align
    for (const paragraph of paragraphs) paragraph.style.removeProperty('text-align')
  }
}

/** Creates the definition of a footnote and removes its text, with duplicates, from the list at the end. */
function definitionOf(text: Element, identifier: string): HTMLElement {
  for (const back of text.querySelectorAll('a[href^="#"]')) back.remove()
  // Footnotes have no text alignment.
  for (const line of text.querySelectorAll<HTMLElement>('[style]')) line.style.removeProperty('text-align')
  const definition = text.ownerDocument.createElement('div')
  const content = htmlToMarkdown(text.innerHTML, { isForFiles: true }).trim()
  definition.dataset.footnoteDef = definition.dataset.footnoteIdentifier = identifier
  definition.dataset.footnoteContent = content
  definition.textContent = `[^${identifier}]: ${content}`
  const list = text.parentElement
  for (const same of list?.querySelectorAll(`li[id="${text.id}"]`) ?? []) same.remove()
  if (list?.childElementCount === 0) list.remove()
  return definition
}

/** Restores formulas and diagrams that were exported as images. */
function findSources(body: HTMLElement): void {
  for (const picture of body.querySelectorAll<HTMLElement>('img[data-source]')) {
    const { source = '', kind } = picture.dataset
    const line = picture.parentElement
    const isAlone = line?.childNodes.length === 1
    let drawn = body.ownerDocument.createElement(kind === 'formulaBlock' && isAlone ? 'div' : 'span')
    if (kind === 'diagram') {
      drawn = body.ownerDocument.createElement('pre')
      drawn.dataset.language = 'mermaid'
      drawn.textContent = source
    } else {
      drawn.dataset.latex = drawn.textContent = source
      drawn.setAttribute(drawn.nodeName === 'DIV' ? 'data-math-block' : 'data-math-inline', 'true')
    }
    const isBlock = drawn.nodeName !== 'SPAN'
    ;(isBlock && isAlone && line?.nodeName === 'P' ? line : picture).replaceWith(drawn)
  }
}

/** Restores task lists, which the converter merges with adjacent bullet lists. */
function findTasks(body: HTMLElement): void {
  for (const first of body.querySelectorAll('ul')) {
    let list = first
    for (const item of [...first.children] as HTMLElement[]) {
      const { firstChild } = item
      const isTask = /^[☐☑☒]\s/.test(firstChild?.nodeValue ?? '')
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
      text.data = text.data.slice(2)
    }
  }
}

/** Moves the style of a list item to its first paragraph. */
function setLines(body: HTMLElement): void {
  for (const item of body.querySelectorAll('li[style]')) {
    const line = body.ownerDocument.createElement('p')
    line.setAttribute('style', item.getAttribute('style') ?? '')
    item.removeAttribute('style')
    while (item.firstChild && !isBlockElement(item.firstChild)) line.append(item.firstChild)
    item.prepend(line)
  }
}

/** Restores callouts, which are exported as quotes with an icon and a bold title. */
function findCallouts(body: HTMLElement): void {
  for (const title of body.querySelectorAll('blockquote > p:first-child > strong:only-child')) {
    const text = title.parentElement?.textContent
    const marked = text === title.textContent && restoreCalloutMarker(text ?? '')
    // Callouts without a title are exported with the name of their kind.
    if (marked)
      title.replaceWith(
        marked.replace(/^(\[!(\w+)\]) (\w+)$/, (own, marker, kind, name) =>
          name.toLowerCase() === kind ? marker : own,
        ),
      )
  }
}

/**
 * Replaces the image placeholders with the URLs of the uploaded images. Throws if one is missing. `files`: images that
 * browsers can't display, which become download links.
 */
export function replaceDocxImageSources(
  html: string,
  urls: ReadonlyMap<string, string>,
  files: ReadonlyMap<string, File> = new Map(),
): string {
  const body = parseInertHtml(html)
  function addressOf(id: string): string {
    const url = urls.get(id)
    if (!url) throw importError('ATTACHMENT_UPLOAD_FAILED', 'noAddress', { id })
    return url
  }
  for (const image of body.querySelectorAll('img')) {
    const src = image.getAttribute('src') ?? ''
    const fromSrc = src.startsWith(placeholderScheme) ? src.slice(placeholderScheme.length).replace(/^\/+/, '') : ''
    const id = image.getAttribute('data-docx-image-id') || fromSrc
    if (!id) continue
    const file = files.get(id)
    if (file) {
      image.replaceWith(linkTo(file, addressOf(id)))
      continue
    }
    image.setAttribute('src', addressOf(id))
    image.removeAttribute('data-docx-image-id')
  }
  for (const note of body.querySelectorAll<HTMLElement>('[data-footnote-content]')) {
    const content = note.dataset.footnoteContent ?? ''
    note.dataset.footnoteContent = content.replace(placeholders, (_, id: string) => addressOf(id))
    note.textContent = ''
  }
  const replaced = body.innerHTML
  if (replaced.toLowerCase().includes(placeholderScheme)) throw importError('ATTACHMENT_UPLOAD_FAILED', 'notUploaded')
  return replaced
}

/** Creates a file link as used in notes. */
function linkTo({ name, size }: File, address: string): HTMLAnchorElement {
  const link = document.createElement('a')
  link.href = address
  link.download = name
  link.target = '_blank'
  link.rel = 'noopener noreferrer'
  link.textContent = `📎 ${name} (${formatFileSize(size)})`
  return link
}

export function htmlToRichTextJson(html: string): string {
  const failed = (reason: string) => importError('DOCX_CONVERT_FAILED', 'convertFailed', { reason })
  let content: string
  try {
    // Uses the schema of the visible editor, in which images are inline.
    content = JSON.stringify(htmlToRichText(html, getLayoutSchema(), { preserveWhitespace: true }))
  } catch (error) {
    throw error instanceof DocxImportError ? error : failed(messageOf(error))
  }
  if (content === JSON.stringify(EMPTY_RICH_TEXT_DOC) && htmlPlainText(html)) {
    throw failed(t('wordImport.errors.convertedEmpty'))
  }
  return content
}

/** Marks line breaks, since line feeds in HTML are just whitespace. */
const lineEnd = '\0'
const oneLine = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim()

/** Returns plain text with one line for each block, like that of other notes. */
export function htmlPlainText(html: string): string {
  const body = convertSuperscripts(parseInertHtml(html))
  for (const block of body.querySelectorAll('p, h1, h2, h3, h4, h5, h6, li, td, th, dt, dd, pre, div, br')) {
    block.before(lineEnd)
    block.after(lineEnd)
  }
  for (const code of body.querySelectorAll('pre')) code.textContent = code.textContent.replaceAll('\n', lineEnd)
  return (body.textContent ?? '').split(lineEnd).map(oneLine).filter(Boolean).join('\n')
}

/** Returns the title of an exported note. Ignores titles from other programs, which are often meaningless. */
export function titleOfNote(properties: string): string {
  const { documentElement } = new DOMParser().parseFromString(properties, 'text/xml')
  const [author, title] = ['creator', 'title'].map((name) => oneLine(childOf(documentElement, name)?.textContent))
  return author === usualAuthor ? sliceText(title ?? '', 0, maxTitleLength) : ''
}

/** Returns the first heading, or else the first paragraph or the file name. */
export function deriveDocxTitle(html: string, fallback: string): string {
  const body = parseInertHtml(html)
  const heading = body.querySelector('h1, h2')
  const title = [heading?.textContent, body.querySelector('p')?.textContent, fallback].map(oneLine).find(Boolean)
  return (title || t('wordImport.untitled')).slice(0, heading ? 120 : 60)
}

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

/** Footnotes become the note's own. Links to other places of the document would lead nowhere, and stay as text. */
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
  // Links and heads look like that by themselves.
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
    /** By column: how many rows, from this one on, have it taken. */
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

/** Word aligns the paragraphs of a cell, notes the cell. */
function alignCells(body: HTMLElement): void {
  for (const cell of body.querySelectorAll<HTMLElement>('td, th')) {
    const paragraphs = [...cell.querySelectorAll<HTMLElement>(':scope > p')]
    const [align = '', ...others] = new Set(paragraphs.map(({ style }) => style.textAlign))
    if (!align || others.length > 0) continue
    cell.style.textAlign = align
    for (const paragraph of paragraphs) paragraph.style.removeProperty('text-align')
  }
}

/** Takes the text out of the list at the document's end. Texts that are referred to more than once stand there as often. */
function definitionOf(text: Element, identifier: string): HTMLElement {
  for (const back of text.querySelectorAll('a[href^="#"]')) back.remove()
  // The lines below a document are small print: they have no sides of their own.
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

/** Formulas and diagrams left as pictures. */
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

/** Lists of boxes, as notes leave with them. The converter joins them to the bullets that stand right above or below. */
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

/** What an item looks like is that of its first line. */
function setLines(body: HTMLElement): void {
  for (const item of body.querySelectorAll('li[style]')) {
    const line = body.ownerDocument.createElement('p')
    line.setAttribute('style', item.getAttribute('style') ?? '')
    item.removeAttribute('style')
    while (item.firstChild && !isBlockElement(item.firstChild)) line.append(item.firstChild)
    item.prepend(line)
  }
}

/** As notes leave with them: quotes below a bold title with an icon. */
function findCallouts(body: HTMLElement): void {
  for (const title of body.querySelectorAll('blockquote > p:first-child > strong:only-child')) {
    const text = title.parentElement?.textContent
    const marked = text === title.textContent && restoreCalloutMarker(text ?? '')
    // One without a title of its own left with the name of its kind.
    if (marked)
      title.replaceWith(
        marked.replace(/^(\[!(\w+)\]) (\w+)$/, (own, marker, kind, name) =>
          name.toLowerCase() === kind ? marker : own,
        ),
      )
  }
}

/**
 * Puts the stored pictures in the places of the document's own. Fails rather than losing one. `files`: those that no browser
 * shows, which people can open elsewhere.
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

/** As files stand in notes. */
function linkTo({ name, size }: File, address: string): HTMLAnchorElement {
  const link = document.createElement('a')
  link.href = address
  link.download = name
  link.target = '_blank'
  link.rel = 'noopener noreferrer'
  link.textContent = `📎 ${name} (${formatFileSize(size)})`
  return link
}

/** The stored text of a rich-text note. */
export function htmlToRichTextJson(html: string): string {
  const failed = (reason: string) => importError('DOCX_CONVERT_FAILED', 'convertFailed', { reason })
  let content: string
  try {
    // A note's pictures stand in its lines, as they do in the visible editor.
    content = JSON.stringify(htmlToRichText(html, getLayoutSchema(), { preserveWhitespace: true }))
  } catch (error) {
    throw error instanceof DocxImportError ? error : failed(messageOf(error))
  }
  if (content === JSON.stringify(EMPTY_RICH_TEXT_DOC) && htmlPlainText(html)) {
    throw failed(t('wordImport.errors.convertedEmpty'))
  }
  return content
}

/** Not to be mistaken for the line feeds of HTML, which are blanks. */
const lineEnd = '\0'
const oneLine = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim()

/** A line for each block, as notes have it that were written here: so a long document can be read as plain text, too. */
export function htmlPlainText(html: string): string {
  const body = convertSuperscripts(parseInertHtml(html))
  for (const block of body.querySelectorAll('p, h1, h2, h3, h4, h5, h6, li, td, th, dt, dd, pre, div, br')) {
    block.before(lineEnd)
    block.after(lineEnd)
  }
  for (const code of body.querySelectorAll('pre')) code.textContent = code.textContent.replaceAll('\n', lineEnd)
  return (body.textContent ?? '').split(lineEnd).map(oneLine).filter(Boolean).join('\n')
}

/** What a note was called that left as this file. Other programs leave titles there that nobody has ever read. */
export function titleOfNote(properties: string): string {
  const { documentElement } = new DOMParser().parseFromString(properties, 'text/xml')
  const [author, title] = ['creator', 'title'].map((name) => oneLine(childOf(documentElement, name)?.textContent))
  return author === usualAuthor ? sliceText(title ?? '', 0, maxTitleLength) : ''
}

/** The first heading, or the first paragraph, or the file's name. */
export function deriveDocxTitle(html: string, fallback: string): string {
  const body = parseInertHtml(html)
  const heading = body.querySelector('h1, h2')
  const title = [heading?.textContent, body.querySelector('p')?.textContent, fallback].map(oneLine).find(Boolean)
  return (title || t('wordImport.untitled')).slice(0, heading ? 120 : 60)
}

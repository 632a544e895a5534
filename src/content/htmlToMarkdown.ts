import { createFence } from './codeRanges'
import { adaptForeignHtml } from './foreignHtml'
import { codeToFrontMatter, frontMatterLanguage } from './frontMatter'
import {
  isBlockElement,
  isElement,
  moveFormattingOutOfNoteLinks,
  splitCodeSpans,
  writeForFiles,
  writeInline,
  writeLiteralElement,
} from './markdownInline'
import { parseInertHtml } from './richTextHtml'
import { parseImageRotation } from './schema/image'
import { videoElementHtml, videoToMarkdownHtml } from './schema/video'

const blockMarker = / \^blk_[\w-]+$/
/** Stands for a dollar sign while HTML is written. */
const formulaDelimiter = '\uE036'
const columnRules: Record<string, string> = { left: ':---', center: ':---:', right: '---:' }

interface MarkdownOptions {
  isForFiles?: boolean
  /** For files: blocks that links point to. Only they keep their ids. */
  linkedBlocks?: ReadonlySet<string>
}

/**
 * Converts HTML to the Markdown of notes; `markdownToHtml` is the reverse. `isForFiles`: for exports, with fewer
 * backslashes, and without the ids of blocks that no link points to.
 */
export function htmlToMarkdown(html: string, { isForFiles = false, linkedBlocks }: MarkdownOptions = {}): string {
  if (!html.trim()) return ''
  const body = adaptForeignHtml(parseInertHtml(html))
  for (const video of body.querySelectorAll('video')) moveVideoToOwnBlock(video)
  splitCodeSpans(body)
  moveFormattingOutOfNoteLinks(body)
  if (!isForFiles) return joinBlocks(writeBlocks(body))
  simplifyForFiles(body, linkedBlocks)
  return writeForFiles(() => joinBlocks(writeBlocks(body)))
}

/** Moves videos of web pages out of paragraphs, since videos are blocks in notes. */
function moveVideoToOwnBlock(video: HTMLVideoElement): void {
  const src = video.getAttribute('src') ?? video.querySelector('source')?.getAttribute('src')
  if (!src || video.closest('[data-video-platform]')) return
  const player = parseInertHtml(videoElementHtml({ src, kind: 'file', platform: 'file' }))
  const line = video.closest('p, h1, h2, h3, h4, h5, h6') ?? video
  line.after(...player.childNodes)
  video.remove()
}

function simplifyForFiles(body: HTMLElement, linkedBlocks?: ReadonlySet<string>): void {
  for (const element of body.querySelectorAll('[data-block-id]')) {
    if (!linkedBlocks?.has(element.getAttribute('data-block-id') ?? '')) element.removeAttribute('data-block-id')
  }
  for (const table of body.querySelectorAll('table')) alignColumns(table)
  for (const picture of body.querySelectorAll<HTMLElement>('img')) {
    // Without a frame, a rotated image would overlap the neighbouring lines.
    if (parseImageRotation(picture) % 180 !== 0) picture.removeAttribute('style')
  }
}

/**
 * Moves the alignment from the paragraphs of cells to whole columns, as Markdown requires. Unaligned header cells
 * follow their column. Tables with different alignments in a column stay HTML.
 */
function alignColumns({ rows }: HTMLTableElement): void {
  const cells = [...rows].flatMap((row) => [...row.cells])
  if (cells.some((cell) => cell.colSpan > 1 || cell.rowSpan > 1 || cell.style.textAlign)) return
  for (const column of [...(rows[0]?.cells ?? [])].keys()) {
    const columnCells = [...rows].flatMap(({ cells }) => cells[column] ?? [])
    const filledCells = columnCells.filter((cell) => cell.textContent?.trim())
    const bodyCells = filledCells.filter((cell) => cell.nodeName === 'TD')
    const alignments = new Set((bodyCells.length > 0 ? bodyCells : filledCells).flatMap(alignmentsOf))
    const [alignment = ''] = alignments
    const isUniform = alignments.size === 1 && alignment in columnRules
    for (const cell of columnCells) {
      if (isUniform) cell.style.textAlign = alignment
      for (const paragraph of cell.querySelectorAll('p')) {
        if (paragraph.style.textAlign === (cell.style.textAlign || 'left') || !paragraph.textContent?.trim()) {
          paragraph.style.removeProperty('text-align')
          if (!paragraph.getAttribute('style')) paragraph.removeAttribute('style')
        }
      }
    }
  }
}

const alignmentsOf = (cell: HTMLElement) =>
  [...cell.querySelectorAll('p')].filter((text) => text.textContent?.trim()).map(({ style }) => style.textAlign)

interface Block {
  text: string
  kind: 'text' | 'list' | 'other'
}

function joinBlocks(blocks: readonly Block[], isInItem = false): string {
  return blocks.reduce((text, block, index) => {
    const previous = blocks[index - 1]
    if (!previous) return block.text
    const isTight = isInItem && previous.kind === 'text' && block.kind === 'list' && canFollowDirectly(previous, block)
    return `${text}${isTight ? '\n' : '\n\n'}${block.text}`
  }, '')
}

/** Not if the list starts with an empty item or another number than 1, or follows a line with only an HTML tag. */
function canFollowDirectly(paragraph: Block, list: Block): boolean {
  return /^(?:[-*]|1[.)]) \S/.test(list.text) && !/^<[^>]+>$/.test(paragraph.text)
}

/** `isInItem`: the list item has the block marker, not its paragraphs. */
function writeBlocks(parent: Node, isInItem = false): Block[] {
  const blocks: Block[] = []
  let inlineNodes: Node[] = []
  function writeInlineNodes(): void {
    const hasOnlyImages = inlineNodes.every(
      (node) => node.nodeName === 'IMG' || !(isElement(node) || node.textContent?.trim()),
    )
    for (const nodes of hasOnlyImages ? inlineNodes.map((node) => [node]) : [inlineNodes]) {
      const text = writeInline(nodes)
      if (text) blocks.push({ text, kind: 'text' })
    }
    inlineNodes = []
  }
  for (const node of parent.childNodes) {
    if (isBlockElement(node)) {
      writeInlineNodes()
      blocks.push(...writeBlock(node, isInItem))
    } else if (isElement(node) && [...node.querySelectorAll('*')].some(isBlockElement)) {
      writeInlineNodes()
      blocks.push(...writeBlocks(node, isInItem))
    } else inlineNodes.push(node)
  }
  writeInlineNodes()
  return blocks
}

function writeBlock(element: HTMLElement, isInItem: boolean): Block[] {
  const blockId = element.getAttribute('data-block-id')
  const marker = blockId ? ` ^${blockId}` : ''
  const markerLine = blockId ? `\n^${blockId}` : ''
  const special = specialBlocks.find(([attribute]) => element.hasAttribute(attribute))
  if (special) {
    const text = special[1](element).trim()
    if (!text || !blockId) return asBlock(text)
    // A link line for other programs follows each video.
    const isVideo = element.hasAttribute('data-video-platform')
    return asBlock(
      isVideo ? text.replace(/(?=\n\n|$)/, markerLine) : text + (text.endsWith(']]') ? marker : markerLine),
    )
  }
  const heading = /^H([1-6])$/.exec(element.nodeName)
  if (heading || element.nodeName === 'P') {
    const text = writeInline([...element.childNodes], heading ? 'heading' : 'text')
    if (!text) return []
    const alignment = /(?:^|;)\s*text-align\s*:\s*(center|right|justify)/i.exec(
      element.getAttribute('style') ?? '',
    )?.[1]
    if (alignment) return asBlock(alignedBlock(element, alignment.toLowerCase()) + (isInItem ? '' : markerLine))
    const start = heading ? `${'#'.repeat(Number(heading[1]))} ` : ''
    return asBlock(start + text + (isInItem && !heading ? '' : marker), 'text')
  }
  switch (element.nodeName) {
    case 'UL':
    case 'OL':
      return asBlock(writeList(element), 'list')
    case 'PRE':
      return asBlock(frontMatterIn(element) ?? writeCode(element) + markerLine)
    case 'BLOCKQUOTE':
      return asBlock(writeQuote(element, marker))
    case 'TABLE':
      return asBlock(
        fitsPipeTable(element as HTMLTableElement)
          ? writeTable(element as HTMLTableElement) + marker
          : rawHtml(element) + markerLine,
      )
    case 'HR':
      return asBlock('* * *')
    default:
      return writeBlocks(element, isInItem)
  }
}

const asBlock = (text: string, kind: Block['kind'] = 'other'): Block[] => (text ? [{ text, kind }] : [])

const specialBlocks: readonly [attribute: string, write: (element: HTMLElement) => string][] = [
  [
    'data-sorna-block-embed',
    (element) => {
      const href = element.getAttribute('data-sorna-block-embed')
      return href ? `![[${href}]]` : ''
    },
  ],
  [
    'data-video-platform',
    (element) =>
      videoToMarkdownHtml({
        src: element.getAttribute('data-src') ?? '',
        kind: element.getAttribute('data-kind') || 'iframe',
        platform: element.getAttribute('data-video-platform') || 'unknown',
        originalUrl: element.getAttribute('data-original-url') ?? '',
        attachmentId: element.getAttribute('data-attachment-id') ?? '',
        filename: element.getAttribute('data-filename') ?? '',
        mimeType: element.getAttribute('data-mime-type') ?? '',
        size: Number(element.getAttribute('data-size')) || 0,
      }),
  ],
  [
    'data-footnote-def',
    (element) => {
      const id = element.getAttribute('data-footnote-identifier') || element.getAttribute('data-footnote-def')
      const content = element.getAttribute('data-footnote-content') ?? ''
      if (!id) return ''
      if (/^[\w-]+$/.test(id)) return `[^${id}]: ${content.replace(/\r?\n/g, '\n    ')}`.trimEnd()
      const attributes = { 'data-footnote-def': id, 'data-footnote-identifier': id, 'data-footnote-content': content }
      return writeLiteralElement('div', attributes, `[^${id}]: ${content}`)
    },
  ],
  [
    'data-math-block',
    (element) => {
      const latex = element.getAttribute('data-latex') || (element.textContent ?? '').replace(/^\s*\$\$|\$\$\s*$/g, '')
      if (!latex.trim()) return ''
      if (!latex.includes('$$')) return `$$\n${latex}\n$$`
      return writeLiteralElement('div', { 'data-math-block': 'true', 'data-latex': latex }, latex)
    },
  ],
]

/** Markdown isn't parsed inside an HTML block, so the content stays HTML. */
function alignedBlock(element: HTMLElement, alignment: string): string {
  const tag = element.nodeName.toLowerCase()
  return `<${tag} style="text-align:${alignment}">${rawHtml(element, true)}</${tag}>`
}

/** HTML on a single line: a blank line would end the HTML block. */
function rawHtml(element: HTMLElement, omitsTag = false): string {
  const copy = element.cloneNode(true) as HTMLElement
  for (const columns of copy.querySelectorAll('colgroup')) columns.remove()
  if (copy.nodeName === 'TABLE') copy.removeAttribute('style')
  // Markdown notes can't contain form fields, and would display their tags.
  for (const box of copy.querySelectorAll('[data-type="taskItem"] > label')) {
    const isDone = box.parentElement?.dataset.checked === 'true'
    box.nextElementSibling?.querySelector('p')?.prepend(isDone ? '☑ ' : '☐ ')
    box.remove()
  }
  // Markdown viewers recognize formulas only by dollar signs, so all others are encoded.
  for (const formula of copy.querySelectorAll<HTMLElement>('[data-latex]')) {
    const delimiter = formulaDelimiter.repeat(formula.matches('[data-math-block]') ? 2 : 1)
    formula.textContent = delimiter + (formula.dataset.latex ?? '').replace(/\s+/g, ' ') + delimiter
  }
  for (const { lastChild } of copy.querySelectorAll('pre > code')) {
    if (lastChild?.nodeType === 3) lastChild.textContent = withoutLastBreak(lastChild)
  }
  // Links between two backticks would count as code.
  return (omitsTag ? copy.innerHTML : copy.outerHTML)
    .trim()
    .replace(/[\n$`]/g, (character) => `&#${character.charCodeAt(0)};`)
    .replaceAll(formulaDelimiter, '$')
}

/** Removes the invisible line break at the end of code. */
const withoutLastBreak = ({ textContent }: Node) => (textContent ?? '').replace(/\n$/, '')

/** Front matter is only valid at the start of the text. */
function frontMatterIn(element: HTMLElement): string | undefined {
  const isFirst = element.parentElement?.nodeName === 'BODY' && !element.previousElementSibling
  const code = element.querySelector('code')
  return isFirst && code && languageOf(code) === frontMatterLanguage
    ? codeToFrontMatter(withoutLastBreak(code))
    : undefined
}

const languageOf = (code: Element) => /(?:^|\s)language-(\S+)/.exec(code.getAttribute('class') ?? '')?.[1] ?? ''

function writeCode(element: HTMLElement): string {
  const code = element.querySelector('code') ?? element
  const language = languageOf(code)
  const text = withoutLastBreak(code)
  const fence = createFence(text)
  return `${fence}${language}\n${text}\n${fence}`
}

/** A line has only one marker. The marker of the quote replaces that of its last paragraph. */
function writeQuote(element: HTMLElement, marker: string): string {
  const blocks = writeBlocks(element)
  const last = blocks.at(-1)
  if (!last) return ''
  if (marker) {
    if (last.kind === 'text') last.text = last.text.replace(blockMarker, '') + marker
    else blocks.push({ text: marker.trim(), kind: 'other' })
  }
  return joinBlocks(blocks)
    .split('\n')
    .map((line) => (line ? `> ${line}` : '>'))
    .join('\n')
}

function writeList(list: HTMLElement): string {
  const hasAlternativeMarkers = usesAlternativeMarkers(list)
  const startAttribute = Number.parseInt(list.getAttribute('start') ?? '', 10)
  const start = startAttribute >= 0 ? startAttribute : 1
  const haveAllIds = [...list.children].every((child) => child.hasAttribute('data-block-id'))
  const items: string[] = []
  for (const child of list.children) {
    if (child.nodeName === 'LI') {
      const item = child as HTMLElement
      const number = haveAllIds ? start : start + items.length // parsers only read the first number
      const isOrdered = list.nodeName === 'OL' && item.dataset.type !== 'taskItem'
      items.push(
        writeItem(
          item,
          isOrdered ? `${number}${hasAlternativeMarkers ? ')' : '.'}` : hasAlternativeMarkers ? '*' : '-',
        ),
      )
    } else {
      // Some programs write nested lists next to their item instead of inside.
      const inner = joinBlocks(writeBlock(child as HTMLElement, true)).replace(/(?<=^|\n)(?=[^\n])/g, '  ')
      if (inner) items.push(`${items.pop() ?? '-'}\n${inner}`)
    }
  }
  return items.join('\n')
}

/** Consecutive lists would be parsed as one, so every second one uses other markers. */
function usesAlternativeMarkers(list: Element): boolean {
  const previous = list.previousElementSibling
  return previous?.nodeName === list.nodeName && !usesAlternativeMarkers(previous)
}

/** The block marker is at the end of the first line. Further content is indented below it. */
function writeItem(item: HTMLElement, bullet: string): string {
  const isTask = item.dataset.type === 'taskItem'
  const body = item.querySelector(':scope > label + div') ?? item
  const blockId = item.getAttribute('data-block-id') ?? body.querySelector(':scope > p')?.getAttribute('data-block-id')
  const blocks = writeBlocks(body, true)
  const box = isTask ? `[${item.dataset.checked === 'true' ? 'x' : ' '}]` : ''
  if (blocks[0]?.kind !== 'text' && (box || blockId)) blocks.unshift({ text: '', kind: 'text' })
  const [first, ...others] = blocks
  const [firstLine = '', ...lines] = (first?.text ?? '').split('\n')
  const [, text = '', hardBreak = ''] = /^([^\n]*?)( {2})?$/.exec(firstLine) ?? []
  const markedLine =
    [box, text.replace(blockMarker, ''), blockId ? `^${blockId}` : ''].filter(Boolean).join(' ') + hardBreak
  const firstBlock: Block = { text: [markedLine, ...lines].join('\n'), kind: first?.kind ?? 'text' }
  const indent = ' '.repeat(bullet.length + 1)
  return `${bullet} ${joinBlocks([firstBlock, ...others], true).replace(/\n(?=[^\n])/g, `\n${indent}`)}`
}

/** Markdown tables have no merged cells, cells with several blocks or own alignment, or headers below the first row. */
function fitsPipeTable(table: HTMLTableElement): boolean {
  const [headerRow, ...others] = table.rows
  const rows = hasHeaderRow(table) ? others : [...table.rows]
  const cells = [...table.rows].flatMap(({ cells }) => [...cells])
  return (
    !!headerRow &&
    rows.every(({ cells }) => [...cells].every(({ nodeName }) => nodeName === 'TD')) &&
    rows.every((row) => row.cells.length <= headerRow.cells.length) &&
    cells.every((cell) => cell.colSpan === 1 && cell.rowSpan === 1) &&
    cells.every((cell) => cell.style.textAlign === (headerRow.cells[cell.cellIndex]?.style.textAlign ?? '')) &&
    !table.querySelector(
      'caption, ul, ol, pre, blockquote, table, hr, h1, h2, h3, h4, h5, h6, div, td [style*="text-align"], th [style*="text-align"]',
    )
  )
}

function hasHeaderRow({ rows: [first] }: HTMLTableElement): boolean {
  return !!first && [...first.cells].every(({ nodeName }) => nodeName === 'TH')
}

function writeTable(table: HTMLTableElement): string {
  const rows = [...table.rows].map((row) => {
    const cells = [...row.cells].map((cell) => {
      const paragraphs = [...cell.children].some(({ nodeName }) => nodeName === 'P') ? [...cell.childNodes] : [cell]
      const lines = paragraphs.map((part) => writeInline(part.nodeType === 3 ? [part] : [...part.childNodes], 'cell'))
      return lines.filter(Boolean).join('<br>').replaceAll('|', '\\|')
    })
    return `| ${cells.join(' | ')} |`
  })
  const columns = [...(table.rows[0]?.cells ?? [])].map(({ style }) => columnRules[style.textAlign] ?? '---')
  // Markdown tables need a header row.
  if (!hasHeaderRow(table)) rows.unshift(`|${'  |'.repeat(columns.length)}`)
  return [rows[0], `| ${columns.join(' | ')} |`, ...rows.slice(1)].join('\n')
}

import { attachmentIdFromUrl, parseAddress, resolveAttachmentUrl } from '@/api/attachmentAccess'
import { adaptForeignHtml } from '@/content/foreignHtml'
import { parseInertHtml } from '@/content/richTextHtml'
import { convertCopiedCode } from './copiedCode'
import { type PastedImageStats, rescueLazyImages } from './pastedImages'
import { convertRenderedNote } from './renderedNotes'
import { findSingleCell } from './singleCell'
import { buildWordLists } from './wordLists'

export interface NormalizedPaste {
  html: string
  imageStats: PastedImageStats
  isWordSource: boolean
}

const blockSelector = 'address,article,blockquote,details,div,dl,figure,h1,h2,h3,h4,h5,h6,hr,ol,p,pre,section,table,ul'

const lineSelector = 'dd,div,dt,h1,h2,h3,h4,h5,h6,li,p,td,th'

/** Note blocks in the HTML of our own previews and shared pages. */
const noteBlockSelector = '[data-footnote-def], [data-math-block], [data-video-platform], [data-sorna-block-embed]'

/** Inline styles that `removeBrowserStyles` keeps unless they have their default value. */
const keptStyles: [name: string, unmarked: RegExp][] = [
  ['font-weight', /^(?:400|normal)$/],
  ['font-style', /^normal$/],
  ['text-align', /^start$/],
  ['white-space', /^(?:normal|nowrap)$/],
]

/** Converts HTML of other programs to the structure of notes. The result isn't sanitised yet. */
export function normalizePastedHtmlForBlocks(html: string): NormalizedPaste {
  const isWordSource = isWordHtml(html)
  try {
    const page = parseInertHtml(html)
    convertCopiedCode(page)
    convertRenderedNote(page)
    const root = adaptForeignHtml(page)
    if (isWordSource) buildWordLists(root)
    removeBrowserStyles(root)
    unwrapSingleCell(root)
    convertBlankLines(root)
    removeUrlSignatures(root)
    const imageStats = rescueLazyImages(root)
    for (const child of [...root.children]) {
      if (child.localName !== 'div' || child.matches(noteBlockSelector) || child.querySelector(blockSelector)) continue
      const paragraph = root.ownerDocument.createElement('p')
      const { whiteSpace } = (child as HTMLElement).style
      if (whiteSpace) paragraph.style.whiteSpace = whiteSpace
      paragraph.append(...child.childNodes)
      child.replaceWith(paragraph)
    }
    for (const child of [...root.children]) if (/^(?:p|h[1-6])$/.test(child.localName)) splitAtLineBreaks(child)
    return { html: root.innerHTML, imageStats, isWordSource }
  } catch (error) {
    console.warn('[normalizePastedHtmlForBlocks] failed:', error)
    return { html, imageStats: { total: 0, rescued: 0, failed: 0 }, isWordSource }
  }
}

function unwrapSingleCell(root: Element): void {
  const cell = findSingleCell(root)
  if (!cell || cell.querySelector(blockSelector)) return
  const paragraph = root.ownerDocument.createElement('p')
  paragraph.append(...cell.childNodes)
  cell.closest('table')?.replaceWith(paragraph)
}

/**
 * Converts blank lines to empty paragraphs. Mail programs and word processors write them as `<br>`, alone in a block or
 * between two blocks. A `<br>` at the end of a paragraph is removed: it would show an additional line.
 */
function convertBlankLines(root: Element): void {
  for (const lineBreak of root.querySelectorAll('br')) {
    const [previous, next] = [findNeighbour(lineBreak, 'previousSibling'), findNeighbour(lineBreak, 'nextSibling')]
    const isBetweenBlocks = [previous, next].every((node) => !node || isBlock(node)) && (previous || next)
    const block = lineBreak.closest(lineSelector)
    if (isBetweenBlocks) lineBreak.replaceWith(root.ownerDocument.createElement('p'))
    else if (block && root.contains(block) && endsBlock(lineBreak, block)) {
      lineBreak.remove()
      const isBlank = block.localName === 'div' && !block.textContent?.trim() && !block.querySelector('img')
      if (isBlank && !block.querySelector('br')) block.replaceWith(root.ownerDocument.createElement('p'))
    }
  }
}

const isBlock = (node: Node) => node.nodeType === 1 && (node as Element).matches(blockSelector)

function findNeighbour(node: Node, side: 'previousSibling' | 'nextSibling'): Node | null {
  let neighbour = node[side]
  while (
    neighbour &&
    (neighbour.nodeType === 8 || (neighbour.nodeType === 3 && /^[ \t\r\n]*$/.test(neighbour.nodeValue ?? '')))
  ) {
    neighbour = neighbour[side]
  }
  return neighbour
}

function endsBlock(node: Node, block: Element): boolean {
  if (node === block) return true
  return !findNeighbour(node, 'nextSibling') && node.parentNode !== null && endsBlock(node.parentNode, block)
}

function splitAtLineBreaks(element: Element): void {
  const groups: ChildNode[][] = [[]]
  for (const child of element.childNodes) {
    if (child.nodeName === 'BR') groups.push([])
    else groups.at(-1)?.push(child)
  }
  if (groups.length === 1) return
  function isBlank(group?: readonly ChildNode[]): boolean | undefined {
    return group?.every((node) => node.nodeType === 3 && !node.textContent?.trim())
  }
  while (groups.length > 0 && isBlank(groups[0])) groups.shift()
  while (groups.length > 0 && isBlank(groups.at(-1))) groups.pop()
  if (groups.length < 2) return
  const parts = groups.map((group) => {
    const part = element.cloneNode(false) as Element
    part.append(...group)
    return part
  })
  element.replaceWith(...parts)
}

/**
 * Removes styles that browsers add to the outermost copied elements to preserve the page's appearance, such as font
 * size and colour. Formatting of single words is on inner elements and is kept.
 */
function removeBrowserStyles(root: Element): void {
  for (const element of root.querySelectorAll<HTMLElement>('[style*="-webkit-text-stroke-width"]')) {
    const keptValues = keptStyles.map(
      ([name, defaultValue]) => [name, element.style.getPropertyValue(name), defaultValue] as const,
    )
    element.removeAttribute('style')
    for (const [name, value, defaultValue] of keptValues) {
      // Word processors use `font-weight: normal` to reset the bold of the tag.
      const resetsBold = name === 'font-weight' && element.matches('b, strong')
      if (resetsBold || !defaultValue.test(value)) element.style.setProperty(name, value)
    }
  }
  for (const title of root.querySelectorAll<HTMLElement>('h1, h2, h3, h4, h5, h6, th')) title.style.fontWeight = ''
  for (const lineBreak of root.querySelectorAll('br.Apple-interchange-newline')) lineBreak.remove()
  for (const space of root.querySelectorAll('span.Apple-converted-space, span:not([class]):not([style])')) {
    if (space.textContent === '\u00a0') space.replaceWith(' ')
  }
}

/** Removes the signatures of this server's attachment addresses, because they expire. */
function removeUrlSignatures(root: Element): void {
  const ownOrigin = parseAddress(resolveAttachmentUrl('/api/attachments/'))?.origin
  for (const element of root.querySelectorAll('img[src], a[href]')) {
    const name = element.localName === 'img' ? 'src' : 'href'
    const address = element.getAttribute(name) ?? ''
    // Offline, images are shown from a local copy, whose element has the id of the attachment.
    const copiedId = address.startsWith('blob:') && element.getAttribute('data-sorna-attachment-id')
    const id = copiedId
      ? attachmentIdFromUrl(`/api/attachments/${copiedId}`)
      : parseAddress(address)?.origin === ownOrigin && attachmentIdFromUrl(address)
    if (id) element.setAttribute(name, `/api/attachments/${id}`)
  }
}

function isWordHtml(html: string): boolean {
  const head = html.slice(0, 4096)
  return (
    /xmlns:o\s*=\s*["']?urn:schemas-microsoft-com:office/i.test(head) ||
    /xmlns:w\s*=\s*["']?urn:schemas-microsoft-com:office:word/i.test(head) ||
    /<meta\b[^>]*\bcontent\s*=\s*["']?[^>]*microsoft[^>]*word/i.test(head) ||
    /progid["'\s=]*word\.document/i.test(head) ||
    /\bclass\s*=\s*(?:"[^"]*mso[a-z]|'[^']*mso[a-z]|mso[a-z])/i.test(html) ||
    /<(?:o:p|v:imagedata|v:shape)\b/i.test(html)
  )
}

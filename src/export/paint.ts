import { escapeHtmlAttribute } from '@/content/escapeHtml'
import type { PageSlice } from './pageSlices'

/** `article` must be in a document, so that it can be measured. */
export interface PaintedPage {
  article: HTMLElement
  styleText: string
  background: string
  width: number
}

const emptyPicture = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=='
const shortenedTagPattern = /^(?:ARTICLE|DIV|SECTION|UL|OL|BLOCKQUOTE)$/
/** In pixels, since shadows and wide letters extend beyond their boxes. */
const margin = 40

/** The browser renders an SVG image that contains the HTML, so the page can be longer than the largest canvas. */
export async function paintPreviewSlice(
  { article, styleText, background, width }: PaintedPage,
  slice: PageSlice,
  scale: number,
): Promise<HTMLCanvasElement> {
  const content = article.ownerDocument.createElement('div')
  // Safari ignores the offset and scale of a `viewBox` for positioned elements, so the page itself moves up.
  content.style.marginTop = `${-slice.offset}px`
  content.append(copyForSlice(article, slice))
  const svg = wrapInSvg(content, { styleText, background, width, height: slice.height })
  const picture = await loadPicture(svg, content.querySelector('img') !== null)
  const canvas = document.createElement('canvas')
  canvas.width = Math.round(width * scale)
  canvas.height = Math.round(slice.height * scale)
  const context = canvas.getContext('2d')
  if (!context) throw new Error('SLICE_CANVAS_CTX_NULL')
  context.fillStyle = background
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(picture, 0, 0, canvas.width, canvas.height)
  return canvas
}

interface SvgOptions extends Omit<PaintedPage, 'article'> {
  height: number
}

/** A standalone SVG image that contains the page in a `foreignObject`. */
export function wrapInSvg(article: Element, { styleText, background, width, height }: SvgOptions): string {
  const page = document.implementation.createDocument('http://www.w3.org/1999/xhtml', 'div')
  const text = new XMLSerializer().serializeToString(page.importNode(article, true))
  // Fonts depend on the language, so it must be the same as when the page was measured.
  const language = escapeHtmlAttribute(article.ownerDocument.documentElement.lang)
  const box = `width:${width}px;height:${height}px;display:flow-root;background:${background};`
  return [
    '<?xml version="1.0" encoding="UTF-8"?>',
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">`,
    '<foreignObject x="0" y="0" width="100%" height="100%">',
    `<div xmlns="http://www.w3.org/1999/xhtml" lang="${language}" style="${box}"><style><![CDATA[${styleText.replaceAll(']]>', ']] >')}]]></style>`,
    // Removes characters that are invalid in XML.
    `${text.replace(/[\p{Cc}\p{Cs}\uFFFE\uFFFF]/gu, (character) => (/[\t\n\r]/.test(character) ? character : ''))}</div></foreignObject></svg>`,
  ].join('')
}

async function loadPicture(svg: string, hasPictures: boolean): Promise<HTMLImageElement> {
  // Browsers remove line breaks and tabs from URLs.
  const url = `data:image/svg+xml;charset=utf-8,${svg.replace(/[%#\n\r\t]/g, encodeURIComponent)}`
  async function load(): Promise<HTMLImageElement> {
    const picture = new Image()
    picture.src = url
    await picture.decode()
    return picture
  }
  const picture = await load()
  // Older versions of Safari report an SVG as loaded before its images are. The second load finds them in the cache.
  const isSafari = /AppleWebKit/.test(navigator.userAgent) && !/Chrom|Android/.test(navigator.userAgent)
  return hasPictures && isSafari ? load() : picture
}

/** Replaces blocks outside of the slice by spacers: laying out the whole note takes longer than painting a page. */
function copyForSlice(article: HTMLElement, { offset, height }: PageSlice): HTMLElement {
  const start = article.getBoundingClientRect().top
  const from = start + offset - margin
  const to = start + offset + height + margin

  function copy(element: Element): Node {
    if (element.tagName === 'IMG') return copyPicture(element as HTMLImageElement, from, to)
    if (!shortenedTagPattern.test(element.tagName) || !isStackOfBlocks(element)) return copyWhole(element)
    const children = [...element.children]
    const boxes = children.map((child) => child.getBoundingClientRect())
    const first = boxes.findIndex(({ bottom }) => bottom >= from)
    const last = boxes.findLastIndex(({ top }) => top <= to)
    const clone = element.cloneNode(false) as HTMLElement
    if (first > 0) {
      const { paddingTop, borderTopWidth } = getComputedStyle(element)
      const contentTop =
        element.getBoundingClientRect().top + Number.parseFloat(paddingTop) + Number.parseFloat(borderTopWidth)
      clone.append(createSpacer(element, (boxes[first]?.top ?? 0) - contentTop))
    }
    for (const [index, child] of children.entries()) {
      if (first === -1 || index < first || index > last) continue
      const childCopy = copy(child) as HTMLElement
      if (index === first && first > 0) {
        removeTopMargin(child, childCopy)
        if (element.tagName === 'OL' && child.tagName === 'LI') {
          childCopy.setAttribute('value', String((element as HTMLOListElement).start + index))
        }
      }
      clone.append(childCopy)
    }
    return clone
  }

  function copyWhole(element: Element): Node {
    const clone = element.cloneNode(true) as Element
    const clonedPictures = clone.querySelectorAll('img')
    for (const [index, picture] of element.querySelectorAll('img').entries()) {
      clonedPictures[index]?.replaceWith(copyPicture(picture, from, to))
    }
    return clone
  }

  return copy(article) as HTMLElement
}

function isStackOfBlocks(element: Element): boolean {
  const isBlock = (child: Element) => /^(?:block|list-item|flex|flow-root|table)$/.test(getComputedStyle(child).display)
  return (
    element.children.length > 1 &&
    getComputedStyle(element).display === 'block' &&
    [...element.childNodes].every((node) => node.nodeType !== Node.TEXT_NODE || !node.nodeValue?.trim()) &&
    [...element.children].every((child) => isBlock(child) && getComputedStyle(child).float === 'none')
  )
}

function createSpacer(list: Element, height: number): HTMLElement {
  const element = document.createElement(/^[OU]L$/.test(list.tagName) ? 'li' : 'div')
  // Task items have no bullet.
  element.dataset.type = 'taskItem'
  element.style.cssText = `display:block!important;height:${height}px!important;margin:0!important;padding:0!important;border:0!important`
  return element
}

/** Removes the top margin of the first visible block, which the spacer already includes. */
function removeTopMargin(original: Element, copy: HTMLElement): void {
  const { top } = original.getBoundingClientRect()
  let copiedElement: Element | null = copy
  for (
    let element: Element | null = original;
    element && copiedElement;
    element = element.firstElementChild, copiedElement = copiedElement.firstElementChild
  ) {
    if (Math.abs(element.getBoundingClientRect().top - top) > 0.5) return
    if ('style' in copiedElement) (copiedElement as HTMLElement).style.setProperty('margin-top', '0', 'important')
  }
}

function copyPicture(picture: HTMLImageElement, from: number, to: number): Node {
  const copy = picture.cloneNode() as HTMLImageElement
  const { top, bottom, width, height } = picture.getBoundingClientRect()
  if (bottom >= from && top <= to) {
    // Safari otherwise decodes large images only after the canvas has been drawn, which leaves them blank.
    copy.decoding = 'sync'
    return copy
  }
  copy.src = emptyPicture
  copy.style.setProperty('width', `${width}px`, 'important')
  copy.style.setProperty('height', `${height}px`, 'important')
  return copy
}

/** Throws if the browser can't encode the canvas. */
export function encodeExportCanvas(canvas: HTMLCanvasElement, type: string, quality: number): Promise<Blob> {
  return new Promise((resolve, reject) => {
    canvas.toBlob((blob) => (blob ? resolve(blob) : reject(new Error('CANVAS_NOT_ENCODED'))), type, quality)
  })
}

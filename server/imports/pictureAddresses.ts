import type { ContentFormat } from '@/api/records'
import { findCodeRanges, outsideCode } from '@/content/codeRanges'
import type { RichTextNode } from '@/content/formats'
import { unescapeMarkdown } from '@/content/markdownParser'
import { isRecord } from '@/lib/isRecord'
import { listPictureData, type PictureData } from '@/lib/pictureData'
import { parseJson, parseStoredJson } from '../requests/json'
import { findPictures } from '../scheduling/contentWorker'

/* Finds and replaces the URLs of pictures in notes of all formats. Ignores code. */

interface NoteText {
  content: string
  contentFormat?: ContentFormat
}

/** Returns the new URL of a picture. undefined: the URL stays. */
type ReplaceUrl = (url: string) => string | undefined

const maxPictures = 20_000
/** Characters. Servers refuse longer URLs. */
const maxUrlLength = 10_000
/** The beginning of a line: blanks, and the markers of lists and quotes. */
const lineMarkers = /[ \t>*+\d.)-]*/y
const htmlPicture = /(<img\b[^<>]*?\ssrc\s*=\s*)(?:"([^"]*)"|'([^']*)')/gi

/** Returns the text with new URLs. Throws for invalid rich text, and for more than 20,000 pictures. */
export async function replacePictures({ content, contentFormat }: NoteText, replaceUrl: ReplaceUrl): Promise<string> {
  let count = 0
  for (const _ of content.matchAll(/!\[|<img\b|"image"/gi)) count += 1
  if (count > maxPictures) throw new Error('There are too many pictures in this text.')
  if (contentFormat === 'tiptap-json') return replaceInNodes(content, replaceUrl)
  if (contentFormat === 'markdown') return replaceInMarkdown(content, replaceUrl)
  return content.replace(htmlPicture, (match: string, prefix: string, doubleQuoted = '', singleQuoted = '') => {
    const url = replaceUrl(unescapeUrl(doubleQuoted || singleQuoted))
    return url === undefined ? match : `${prefix}"${url}"`
  })
}

async function replaceInMarkdown(content: string, replaceUrl: ReplaceUrl): Promise<string> {
  if (!/!\[|<img/i.test(content)) return content
  let result = ''
  let position = 0
  for (const { from, to } of await findPictures({ markdown: content })) {
    const url = replaceUrl(unescapeUrl(unescapeMarkdown(content.slice(from, to))))
    if (url === undefined) continue
    result += content.slice(position, from) + url
    position = to
  }
  return result + content.slice(position)
}

function replaceInNodes(content: string, replaceUrl: ReplaceUrl): string {
  let isChanged = false
  function replace(node: RichTextNode): RichTextNode {
    const src = node.type === 'image' ? node.attrs?.src : undefined
    const newUrl = typeof src === 'string' ? replaceUrl(src) : undefined
    if (newUrl !== undefined) isChanged = true
    return {
      ...node,
      ...(newUrl !== undefined && { attrs: { ...node.attrs, src: newUrl } }),
      ...(node.content && { content: node.content.map(replace) }),
    }
  }
  const root = replace(parseStoredJson<RichTextNode>(content))
  return isChanged ? JSON.stringify(root) : content
}

/** Pictures in data URLs, in the order of the text. */
export async function listEmbeddedPictures({ content, contentFormat }: NoteText): Promise<readonly PictureData[]> {
  if (!content.includes('data:image/')) return []
  const pictures = listPictureData(content)
  if (contentFormat === 'markdown') {
    return withoutIndentedCode(content, outsideCode(pictures, findCodeRanges(content)))
  }
  const isCode = /"code(?:Block)?"/.test(content) ? findPicturesInCode(parseJson(content)) : []
  return isCode.length === pictures.length ? pictures.filter((_, index) => !isCode[index]) : pictures
}

/** For each data URL in these nodes, whether it is part of code. */
function findPicturesInCode(nodes: unknown): boolean[] {
  const found: boolean[] = []
  function visit(value: unknown, isInCode: boolean): void {
    if (typeof value === 'string') for (const _ of listPictureData(value)) found.push(isInCode)
    else if (Array.isArray(value)) for (const item of value) visit(item, isInCode)
    else if (isRecord(value)) {
      const { type, marks } = value as unknown as Partial<RichTextNode>
      const isCode = type === 'codeBlock' || (Array.isArray(marks) && marks.some((mark) => mark?.type === 'code'))
      for (const item of Object.values(value)) visit(item, isInCode || isCode)
    }
  }
  visit(nodes, false)
  return found
}

/** Needs the parser, since a paragraph in a list may be indented like code. */
async function withoutIndentedCode(markdown: string, pictures: readonly PictureData[]) {
  // The parser gets the text without the data, which may have many megabytes.
  let text = ''
  let position = 0
  const starts = pictures.map(({ from, to }) => {
    text += markdown.slice(position, from)
    position = to
    const start = text.length
    text += 'data:,'
    return start
  })
  text += markdown.slice(position)
  const indented = new Set<number>()
  let lineEnd = -1
  let isIndented = false
  for (const start of starts) {
    while (lineEnd < start) {
      lineMarkers.lastIndex = lineEnd + 1
      isIndented = / {4}|\t/.test(lineMarkers.exec(text)?.[0] ?? '')
      lineEnd = text.indexOf('\n', lineEnd + 1)
      if (lineEnd === -1) lineEnd = text.length
    }
    if (isIndented) indented.add(start)
  }
  if (indented.size === 0) return pictures
  const shown = new Set((await findPictures({ markdown: text })).map(({ from }) => from))
  return pictures.filter((_, index) => !indented.has(starts[index] ?? 0) || shown.has(starts[index] ?? 0))
}

const unescapeUrl = (escaped: string) => escaped.replaceAll('&amp;', '&').trim()

/** URLs of pictures on other servers, in the order of the text, including duplicates. */
export async function findRemotePictures(text: NoteText): Promise<string[]> {
  const found: string[] = []
  if (!/https?:/i.test(text.content)) return found
  await replacePictures(text, (url) => {
    // Copied, since a substring keeps the whole text in memory.
    if (isRemote(url)) found.push(Buffer.from(url).toString())
    return undefined
  })
  return found
}

function isRemote(url: string): boolean {
  if (url.length > maxUrlLength || !/^https?:\/\//i.test(url) || !URL.canParse(url)) return false
  return !/^\/api\/attachments\//.test(new URL(url).pathname)
}

import type { ContentFormat } from '@/api/records'
import type { RichTextNode } from '@/content/formats'
import { unescapeMarkdown } from '@/content/markdownParser'
import { parseStoredJson } from '../requests/json'
import { findPictures } from '../scheduling/contentWorker'

/* Finds and replaces the URLs of pictures in notes of all formats. Ignores code. */

interface NoteText {
  content: string
  contentFormat: ContentFormat
}

/** Returns the new URL of a picture. undefined: the URL stays. */
type ReplaceUrl = (url: string) => string | undefined

const maxPictures = 20_000
/** Characters. Servers refuse longer URLs. */
const maxUrlLength = 10_000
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

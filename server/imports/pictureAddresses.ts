import type { ContentFormat } from '@/api/records'
import type { RichTextNode } from '@/content/formats'
import { unescapeMarkdown } from '@/content/markdownParser'
import { parseStoredJson } from '../requests/json'
import { findPictures } from '../scheduling/contentWorker'

/* Finds and replaces the URLs of pictures in notes of all formats. Ignores code. */

interface Text {
  content: string
  contentFormat: ContentFormat
}

/** Returns the new URL of a picture. undefined: the URL stays. */
type Successor = (address: string) => string | undefined

const maxPictures = 20_000
/** Characters. Servers refuse longer URLs. */
const maxAddressLength = 10_000
const htmlPicture = /(<img\b[^<>]*?\ssrc\s*=\s*)(?:"([^"]*)"|'([^']*)')/gi

/** Returns the text with new URLs. Throws for invalid rich text, and for more than 20,000 pictures. */
export async function replacePictures({ content, contentFormat }: Text, successor: Successor): Promise<string> {
  let count = 0
  for (const _ of content.matchAll(/!\[|<img\b|"image"/gi)) count += 1
  if (count > maxPictures) throw new Error('There are too many pictures in this text.')
  if (contentFormat === 'tiptap-json') return replaceInNodes(content, successor)
  if (contentFormat === 'markdown') return replaceInMarkdown(content, successor)
  return content.replace(htmlPicture, (whole: string, before: string, one = '', two = '') => {
    const address = successor(plainAddress(one || two))
    return address === undefined ? whole : `${before}"${address}"`
  })
}

async function replaceInMarkdown(content: string, successor: Successor): Promise<string> {
  if (!/!\[|<img/i.test(content)) return content
  let result = ''
  let position = 0
  for (const { from, to } of await findPictures({ shownIn: content })) {
    const address = successor(plainAddress(unescapeMarkdown(content.slice(from, to))))
    if (address === undefined) continue
    result += content.slice(position, from) + address
    position = to
  }
  return result + content.slice(position)
}

function replaceInNodes(content: string, successor: Successor): string {
  let isChanged = false
  function replace(node: RichTextNode): RichTextNode {
    const src = node.type === 'image' ? node.attrs?.src : undefined
    const written = typeof src === 'string' ? successor(src) : undefined
    if (written !== undefined) isChanged = true
    return {
      ...node,
      ...(written !== undefined && { attrs: { ...node.attrs, src: written } }),
      ...(node.content && { content: node.content.map(replace) }),
    }
  }
  const root = replace(parseStoredJson<RichTextNode>(content))
  return isChanged ? JSON.stringify(root) : content
}

const plainAddress = (written: string) => written.replaceAll('&amp;', '&').trim()

/** URLs of pictures on other servers, in their order, with repetitions. */
export async function remotePictures(text: Text): Promise<string[]> {
  const found: string[] = []
  if (!/https?:/i.test(text.content)) return found
  await replacePictures(text, (address) => {
    // Copied, since a substring keeps the whole text in memory.
    if (isRemote(address)) found.push(Buffer.from(address).toString())
    return undefined
  })
  return found
}

function isRemote(address: string): boolean {
  if (address.length > maxAddressLength || !/^https?:\/\//i.test(address) || !URL.canParse(address)) return false
  return !/^\/api\/attachments\//.test(new URL(address).pathname)
}

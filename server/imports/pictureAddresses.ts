import type { ContentFormat } from '@/api/records'
import { type CodeRange, findCodeRanges } from '@/content/codeRanges'
import type { RichTextNode } from '@/content/formats'
import { parseOwn } from '../json'

/* Where pictures stand in a text. Code is shown as it was written. */

interface Text {
  content: string
  contentFormat: ContentFormat
}

/** Gives an address its successor, or undefined: it stays. */
type Successor = (address: string) => string | undefined

const htmlPicture = /(<img\b[^>]*?\ssrc\s*=\s*)(?:"([^"]*)"|'([^']*)')/gi
const markdownPicture =
  /(!\[(?:[^\][\\\n]|\\.|\[[^\]\n]{0,500}\]){0,1000}\]\([ \t]*)(?:<([^<>\n]+)>|((?:[^\s()\\<]|\\.|\([^\s()]*\)){1,4000}))/g

/** Throws when a rich text isn't one. */
export function replacePictures({ content, contentFormat }: Text, successor: Successor): string {
  if (contentFormat === 'tiptap-json') return replaceInNodes(content, successor)
  const isMarkdown = contentFormat === 'markdown'
  const html = replaceOutside(isMarkdown ? findCodeRanges(content) : [], content, htmlPicture, (before, ...written) => {
    const address = successor(plainAddress(written.join('')))
    return address === undefined ? undefined : `${before}"${address}"`
  })
  if (!isMarkdown) return html
  return replaceOutside(findCodeRanges(html), html, markdownPicture, (before, ...written) => {
    const address = successor(plainAddress(written.join('').replace(/\\([!-/:-@[-`{-~])/g, '$1')))
    return address === undefined ? undefined : before + address
  })
}

/** `replace` is given what the pattern's groups have found, and says nothing where the text stays. */
function replaceOutside(
  code: readonly CodeRange[],
  text: string,
  pattern: RegExp,
  replace: (...groups: [string, string, string]) => string | undefined,
): string {
  let next = 0
  return text.replace(pattern, (whole: string, one = '', two = '', three = '', at: number = 0) => {
    while ((code[next]?.to ?? text.length + 1) <= at) next += 1
    const isCode = (code[next]?.from ?? text.length + 1) <= at
    return isCode ? whole : (replace(one, two, three) ?? whole)
  })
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
  const root = replace(parseOwn<RichTextNode>(content))
  return isChanged ? JSON.stringify(root) : content
}

const plainAddress = (written: string) => written.replaceAll('&amp;', '&').trim()

/** On somebody else's server, which may take it away. Each as often as it is shown. */
export function remotePictures(text: Text): string[] {
  const found: string[] = []
  if (!/https?:/i.test(text.content)) return found
  replacePictures(text, (address) => {
    if (isRemote(address)) found.push(address)
    return undefined
  })
  return found
}

function isRemote(address: string): boolean {
  if (!/^https?:\/\//i.test(address) || !URL.canParse(address)) return false
  return !/^\/api\/attachments\//.test(new URL(address).pathname)
}

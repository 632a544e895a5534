import type { MarkdownRange } from '@/content/markdownTargets'
import { eachOutsideCode } from './inSteps'

/** An address of an uploaded file, as it stands in a text. */
export interface AttachmentMention {
  id: string
  address: string
}

const fileIdPattern = '[\\da-f]{8}(?:-[\\da-f]{4}){3}-[\\da-f]{12}'
const host = 'https?:\\/\\/[^\\s/"\'<>()?#]+\\/'
const rest = '(?:[/?#][^\\s"\'<>()[\\]\\\\]*)?'
const fileAddressPattern = new RegExp(
  `(?:${host}|(?<![\\w./:~%-])\\/?)api\\/attachments\\/(${fileIdPattern})(?![\\w-])${rest}`,
  'gi',
)

/** Every address of an uploaded file outside code, one by one: in links, pictures, their definitions, and HTML of any kind. */
export function eachAttachment(markdown: string): Iterable<AttachmentMention & MarkdownRange> {
  if (!/api\/attachments\//i.test(markdown)) return []
  return eachOutsideCode(markdown, mentionsIn(markdown))
}

function* mentionsIn(markdown: string): Generator<AttachmentMention & MarkdownRange> {
  for (const { 0: address, 1: id = '', index } of markdown.matchAll(fileAddressPattern)) {
    yield { id: id.toLowerCase(), address, from: index, to: index + address.length }
  }
}

/** `replace` gives the new address, or the old one. */
export function rewriteAttachments(markdown: string, replace: (mention: AttachmentMention) => string): string {
  let position = 0
  const parts: string[] = []
  for (const { from, to, ...mention } of eachAttachment(markdown)) {
    parts.push(markdown.slice(position, from), replace(mention))
    position = to
  }
  return parts.join('') + markdown.slice(position)
}

/** Without the name of a server: on whichever one the text is, the file is, too. */
export const isBareAddress = ({ address }: AttachmentMention) => !/^https?:/i.test(address)

/** Each file once, by its first address. */
export function findAttachments(markdown: string): AttachmentMention[] {
  const found = new Map<string, AttachmentMention>()
  for (const { id, address } of eachAttachment(markdown)) if (!found.has(id)) found.set(id, { id, address })
  return [...found.values()]
}

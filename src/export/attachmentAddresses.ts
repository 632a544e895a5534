import type { MarkdownRange } from '@/content/markdownTargets'
import { eachOutsideCode } from './inSteps'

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

/** All URLs of uploaded files in a Markdown text, except in code. */
export function eachAttachment(markdown: string): Iterable<AttachmentMention & MarkdownRange> {
  if (!/api\/attachments\//i.test(markdown)) return []
  return eachOutsideCode(markdown, mentionsIn(markdown))
}

function* mentionsIn(markdown: string): Generator<AttachmentMention & MarkdownRange> {
  for (const { 0: address, 1: id = '', index } of markdown.matchAll(fileAddressPattern)) {
    yield { id: id.toLowerCase(), address, from: index, to: index + address.length }
  }
}

/** `replace` returns the new URL, or the same one. */
export function rewriteAttachments(markdown: string, replace: (mention: AttachmentMention) => string): string {
  let position = 0
  const parts: string[] = []
  for (const { from, to, ...mention } of eachAttachment(markdown)) {
    parts.push(markdown.slice(position, from), replace(mention))
    position = to
  }
  return parts.join('') + markdown.slice(position)
}

/** Whether the URL has no origin, so that the file is on the same server as the note. */
export const isBareAddress = ({ address }: AttachmentMention) => !/^https?:/i.test(address)

/** Without duplicates: each file with its first URL. */
export function findAttachments(markdown: string): AttachmentMention[] {
  const found = new Map<string, AttachmentMention>()
  for (const { id, address } of eachAttachment(markdown)) if (!found.has(id)) found.set(id, { id, address })
  return [...found.values()]
}

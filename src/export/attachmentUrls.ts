import type { MarkdownRange } from '@/content/markdownTargets'
import { eachOutsideCode } from './longTexts'

export interface AttachmentMention {
  id: string
  url: string
}

const fileIdPattern = '[\\da-f]{8}(?:-[\\da-f]{4}){3}-[\\da-f]{12}'
const host = 'https?:\\/\\/[^\\s/"\'<>()?#]+\\/'
const urlSuffix = '(?:[/?#][^\\s"\'<>()[\\]\\\\]*)?'
const fileUrlPattern = new RegExp(
  `(?:${host}|(?<![\\w./:~%-])\\/?)api\\/attachments\\/(${fileIdPattern})(?![\\w-])${urlSuffix}`,
  'gi',
)

/** All URLs of uploaded files in a Markdown text, except in code. */
export function eachAttachment(markdown: string): Iterable<AttachmentMention & MarkdownRange> {
  if (!/api\/attachments\//i.test(markdown)) return []
  return eachOutsideCode(markdown, findMentions(markdown))
}

function* findMentions(markdown: string): Generator<AttachmentMention & MarkdownRange> {
  for (const { 0: url, 1: id = '', index } of markdown.matchAll(fileUrlPattern)) {
    yield { id: id.toLowerCase(), url, from: index, to: index + url.length }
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
export const isRelativeUrl = ({ url }: AttachmentMention) => !/^https?:/i.test(url)

/** Without duplicates: each file with its first URL. */
export function findAttachments(markdown: string): AttachmentMention[] {
  const found = new Map<string, AttachmentMention>()
  for (const { id, url } of eachAttachment(markdown)) if (!found.has(id)) found.set(id, { id, url })
  return [...found.values()]
}

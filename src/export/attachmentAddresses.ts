import { findCodeRanges } from '@/content/codeRanges'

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

/**
 * Rewrites every address of an uploaded file outside code: in links, pictures, their definitions, and HTML of any kind.
 * `replace` gives the new address, or the old one.
 */
export function rewriteAttachments(markdown: string, replace: (mention: AttachmentMention) => string): string {
  if (!/api\/attachments\//i.test(markdown)) return markdown
  const code = findCodeRanges(markdown)
  let next = 0
  return markdown.replace(fileAddressPattern, (address: string, id: string, at: number) => {
    while ((code[next]?.to ?? Number.POSITIVE_INFINITY) <= at) next += 1
    const range = code[next]
    return range && range.from <= at ? address : replace({ id: id.toLowerCase(), address })
  })
}

/** Without the name of a server: on whichever one the text is, the file is, too. */
export const isBareAddress = ({ address }: AttachmentMention) => !/^https?:/i.test(address)

/** Each file once, by its first address. */
export function findAttachments(markdown: string): AttachmentMention[] {
  const found = new Map<string, AttachmentMention>()
  rewriteAttachments(markdown, (mention) => {
    if (!found.has(mention.id)) found.set(mention.id, mention)
    return mention.address
  })
  return [...found.values()]
}

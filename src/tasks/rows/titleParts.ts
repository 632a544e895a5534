import { isAllowedLinkHref } from '@/content/linkUrls'

export type TitlePart =
  | { kind: 'text'; text: string }
  | { kind: 'picture'; text: string; id: string }
  | { kind: 'link'; text: string; href: string }

const linkOrImagePattern = /(!?)\[([^\][]*)\]\(([^()\s]+)\)/g
const attachmentUrlPattern = /\/api\/task-attachments\/([0-9a-f-]{36})$/i

/** Parses a title. External images become links, because loading them would reveal the reader to their server. */
export function readTitleParts(title: string): TitlePart[] {
  const parts: TitlePart[] = []
  let cursor = 0
  for (const match of title.matchAll(linkOrImagePattern)) {
    const [matchedText, isPicture, label = '', url = ''] = match
    const picture = isPicture && attachmentUrlPattern.exec(url)
    if (!picture && !isAllowedLinkHref(url)) continue
    if (match.index > cursor) parts.push({ kind: 'text', text: title.slice(cursor, match.index) })
    cursor = match.index + matchedText.length
    if (picture) parts.push({ kind: 'picture', text: label, id: picture[1] as string })
    else parts.push({ kind: 'link', text: label || url, href: url })
  }
  if (cursor < title.length || parts.length === 0) parts.push({ kind: 'text', text: title.slice(cursor) })
  return parts
}

/** The title as plain text. Image labels are only used if there is no other text. */
export function titleText(title: string): string {
  const parts = readTitleParts(title)
  const texts = parts.map((part) => (part.kind === 'picture' ? '' : part.text))
  return (texts.join('').trim() || parts.map(({ text }) => text).join(' ')).replace(/\s+/g, ' ').trim()
}

/** The first line of a description with text, or the name of its first image. */
export function descriptionLine(description: string | null | undefined): string {
  const lines = description?.trim().split('\n') ?? []
  const line = lines.find((each) => readTitleParts(each).some(({ kind, text }) => kind !== 'picture' && text.trim()))
  return titleText(line ?? lines[0] ?? '')
}

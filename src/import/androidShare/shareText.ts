import type { Attachment, Note } from '@/api/records'
import { appendNodes } from '@/content/appendNodes'
import { escapeHtmlText } from '@/content/escapeHtml'
import { type ContentFormat, detectFormat, type RichTextNode } from '@/content/formats'
import { t } from '@/i18n'
import type { ShareImportPayload } from '@/platform/shareImport'
import '../texts'

/* Converts shared content to the text of a note. */

const maxTitle = 120

export const cleanShareText = (value: string | undefined) => (value ?? '').replaceAll('\0', '').trim()

type SharedWords = Pick<ShareImportPayload, 'subject' | 'text' | 'url'>

export function hasShareText({ subject, text, url }: SharedWords): boolean {
  return [subject, text, url].some((part) => cleanShareText(part) !== '')
}

export function defaultShareTitle(payload: Pick<ShareImportPayload, 'items'> & SharedWords): string {
  const firstLine = cleanShareText(payload.text)
    .split(/\r?\n/)
    .find((line) => line.trim())
  const file = payload.items?.find(({ status }) => status === 'ready')?.name
  const title =
    cleanShareText(payload.subject) ||
    (firstLine && !/^\s*https?:\/\//i.test(firstLine) && firstLine) ||
    (file && cleanShareText(file).replace(/(?<=.)\.[^.]*$/, '')) ||
    hostOf(cleanShareText(payload.url || firstLine))
  return normalizeShareTitle(title)
}

function normalizeShareTitle(value: string): string {
  const title = cleanShareText(value).replace(/\s+/g, ' ')
  return (title || t('androidShare.sharedFromAndroid')).slice(0, maxTitle)
}

function hostOf(address: string): string {
  try {
    return new URL(address).hostname.replace(/^www\./i, '')
  } catch {
    return address
  }
}

/** Whether the whole text is a URL. */
const isAddress = (text: string) => /^https?:\/\/\S+$/i.test(text)

type NoteText = Pick<Note, 'content' | 'contentText'> & { contentFormat: ContentFormat }
type SharedFile = Pick<Attachment, 'url' | 'filename' | 'category'>

/** Returns the note's text with the shared content appended. Throws if the text can't be parsed. */
export function buildShareAppend(
  note: Pick<Note, 'content' | 'contentText' | 'contentFormat'>,
  payload: SharedWords,
  files: readonly SharedFile[],
): NoteText {
  const contentFormat = formatOf(note)
  const parts = shareTextParts(payload)
  const named = files.map((file) => ({ ...file, filename: file.filename || t('androidShare.attachment') }))
  const plain = [...parts, ...named.map(plainLine)].join('\n\n')
  const content =
    contentFormat === 'tiptap-json'
      ? appendBlocks(note.content, [...parts.flatMap(partNodes), ...named.map(fileNode)])
      : contentFormat === 'html'
        ? appendWithSeparator(note.content, [...parts.map(partHtml), ...named.map(fileHtml)].join('\n'), '\n')
        : appendWithSeparator(
            note.content,
            [...parts.map(partMarkdown), ...named.map(fileMarkdown)].join('\n\n'),
            '\n\n',
          )
  return { content, contentText: appendWithSeparator(note.contentText ?? '', plain, '\n\n'), contentFormat }
}

/** Subject, text and URL, without repetitions. */
function shareTextParts({ subject, text, url }: SharedWords): string[] {
  const address = cleanShareText(url)
  const title = cleanShareText(subject)
  const body = address
    ? cleanShareText(text)
        .replace(address, () => '')
        .replace(/(?:\r?\n){3,}/g, '\n\n')
        .trim()
    : cleanShareText(text)
  return [title, body === title ? '' : body, address].filter((part) => part !== '')
}

function appendWithSeparator(body: string, addition: string, separator: string): string {
  const kept = body.trimEnd()
  return kept && addition ? kept + separator + addition : kept || addition
}

function formatOf({ contentFormat, content }: Pick<Note, 'content' | 'contentFormat'>): ContentFormat {
  if (contentFormat === 'html' || contentFormat === 'tiptap-json' || contentFormat === 'markdown') return contentFormat
  const found = detectFormat(content)
  return found === 'html' || found === 'tiptap-json' ? found : 'markdown'
}

function plainLine({ category, filename }: SharedFile): string {
  return category === 'image' ? t('androidShare.picture', { filename }) : t('androidShare.attachedFile', { filename })
}

// ---- Markdown ----

function partMarkdown(part: string): string {
  return isAddress(part) ? part.replaceAll('<', '%3C').replaceAll('>', '%3E') : escapeMarkdownText(part)
}

/** Only escapes `&` in front of an entity, so that URLs in the text keep working. */
function escapeMarkdownText(text: string): string {
  return text
    .replace(/&(?=#?\w+;)/g, '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
}

function fileMarkdown({ category, filename, url }: SharedFile): string {
  const label = filename.replace(/[\\[\]]/g, '\\$&')
  return category === 'image' ? `![${label}](${url})` : `[📎 ${label}](${url})`
}

// ---- HTML ----

function partHtml(part: string): string {
  const text = escapeHtmlText(part)
  return `<p>${isAddress(part) ? `<a href="${text}">${text}</a>` : text.replace(/\r?\n/g, '<br>')}</p>`
}

function fileHtml({ category, filename, url }: SharedFile): string {
  const [name, address] = [escapeHtmlText(filename), escapeHtmlText(url)]
  return category === 'image'
    ? `<p><img src="${address}" alt="${name}"></p>`
    : `<p><a href="${address}" download="${name}">📎 ${name}</a></p>`
}

// ---- rich text ----

function appendBlocks(content: string, nodes: readonly RichTextNode[]): string {
  const text = appendNodes(content, nodes)
  if (text !== null) return text
  throw new Error(t('androidShare.noteSTextCan'))
}

function partNodes(part: string): RichTextNode[] {
  if (isAddress(part)) return [paragraph(linked(part, part))]
  return part.split(/\r?\n/).map((text) => (text ? paragraph({ type: 'text', text }) : paragraph()))
}

function paragraph(...content: RichTextNode[]): RichTextNode {
  return {
    type: 'paragraph',
    ...(content.length > 0 && { content }),
  }
}

function linked(text: string, href: string): RichTextNode {
  return {
    type: 'text',
    text,
    marks: [{ type: 'link', attrs: { href, target: '_blank', rel: 'noopener noreferrer' } }],
  }
}

function fileNode({ category, filename, url }: SharedFile): RichTextNode {
  const picture = { type: 'image', attrs: { src: url, alt: filename, title: filename } }
  return paragraph(category === 'image' ? picture : linked(`📎 ${filename}`, url))
}

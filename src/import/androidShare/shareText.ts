/*
 * Turns a share's subject, text, address and uploaded files into an addition to a note, and
 * derives a title for a new one. The addition is built in the note's own format, Markdown, HTML or
 * rich-text JSON, and a plain-text version is built beside it. The shared strings are cleaned and
 * stripped of overlaps first, then each part and file is converted by the functions for that
 * format. Nothing here saves or uploads; results depend only on the arguments and the
 * translations.
 */
import type { Attachment, Note } from '@/api/records'
import { appendNodes } from '@/content/appendNodes'
import { escapeHtmlText } from '@/content/escapeHtml'
import { type ContentFormat, detectFormat, type RichTextNode } from '@/content/formats'
import { t } from '@/i18n'
import type { ShareImportPayload } from '@/platform/shareImport'
import '../texts'

/* Converts shared content to the text of a note. */

const maxTitleLength = 120

export const cleanShareText = (value: string | undefined) => (value ?? '').replaceAll('\0', '').trim()

type SharedText = Pick<ShareImportPayload, 'subject' | 'text' | 'url'>

/**
 * Text of only whitespace or NUL characters counts as none. The import relies on this to tell
 * whether a share without uploaded files still has something to write.
 */
export function hasShareText({ subject, text, url }: SharedText): boolean {
  return [subject, text, url].some((part) => cleanShareText(part) !== '')
}

export function defaultShareTitle(payload: Pick<ShareImportPayload, 'items'> & SharedText): string {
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
  // Whitespace is collapsed before the cut, so line breaks don't use up the 120 characters.
  const title = cleanShareText(value).replace(/\s+/g, ' ')
  return (title || t('androidShare.sharedFromAndroid')).slice(0, maxTitleLength)
}

/**
 * An address that can't be parsed is returned unchanged. One without a host, such as a `mailto:`
 * address, gives an empty string, and the title falls back to the translated default.
 */
function hostOf(address: string): string {
  try {
    return new URL(address).hostname.replace(/^www\./i, '')
  } catch {
    return address
  }
}

/**
 * Matches only if the whole text is one address; a single space inside makes it ordinary text.
 */
const isUrl = (text: string) => /^https?:\/\/\S+$/i.test(text)

type NoteText = Pick<Note, 'content' | 'contentText'> & { contentFormat: ContentFormat }
type SharedFile = Pick<Attachment, 'url' | 'filename' | 'category'>

/** Returns the note's text with the shared content appended. Throws if the text can't be parsed. */
export function buildShareAppend(
  note: Pick<Note, 'content' | 'contentText' | 'contentFormat'>,
  payload: SharedText,
  files: readonly SharedFile[],
): NoteText {
  // Decided once and returned with the text, so that the saved content and its format can't
  // disagree.
  const contentFormat = formatOf(note)
  const parts = shareTextParts(payload)
  // Gives unnamed files a label, since a link without text would be invisible.
  const namedFiles = files.map((file) => ({ ...file, filename: file.filename || t('androidShare.attachment') }))
  const plain = [...parts, ...namedFiles.map(fileToPlainText)].join('\n\n')
  const content =
    contentFormat === 'tiptap-json'
      ? appendBlocks(note.content, [...parts.flatMap(partToNodes), ...namedFiles.map(fileToNode)])
      : contentFormat === 'html'
        ? appendWithSeparator(note.content, [...parts.map(partToHtml), ...namedFiles.map(fileToHtml)].join('\n'), '\n')
        : appendWithSeparator(
            note.content,
            [...parts.map(partToMarkdown), ...namedFiles.map(fileToMarkdown)].join('\n\n'),
            '\n\n',
          )
  return { content, contentText: appendWithSeparator(note.contentText ?? '', plain, '\n\n'), contentFormat }
}

/** Subject, text and URL, without repetitions. */
function shareTextParts({ subject, text, url }: SharedText): string[] {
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
  // Trailing whitespace goes first, so `old\n\n` plus `See` gives exactly one blank line between
  // them. If either side is empty, no separator is written.
  const existingText = body.trimEnd()
  return existingText && addition ? existingText + separator + addition : existingText || addition
}

function formatOf({ contentFormat, content }: Pick<Note, 'content' | 'contentFormat'>): ContentFormat {
  if (contentFormat === 'html' || contentFormat === 'tiptap-json' || contentFormat === 'markdown') return contentFormat
  // Reached when the note has no format known here. Whatever isn't detected as HTML or rich text
  // is treated as Markdown.
  const detected = detectFormat(content)
  return detected === 'html' || detected === 'tiptap-json' ? detected : 'markdown'
}

function fileToPlainText({ category, filename }: SharedFile): string {
  return category === 'image' ? t('androidShare.picture', { filename }) : t('androidShare.attachedFile', { filename })
}

// ---- Markdown ----

function partToMarkdown(part: string): string {
  // An address is percent-encoded instead of entity-escaped, so it remains a working URL.
  return isUrl(part) ? part.replaceAll('<', '%3C').replaceAll('>', '%3E') : escapeMarkdownText(part)
}

/** Only escapes `&` in front of an entity, so that URLs in the text keep working. */
function escapeMarkdownText(text: string): string {
  // The ampersand must come first, or the `&lt;` made by the next step would be escaped again.
  // `&lt;` in the shared text becomes `&amp;lt;` and shows as typed, while `?b=1&c=2` stays as it
  // is.
  return text
    .replace(/&(?=#?\w+;)/g, '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
}

function fileToMarkdown({ category, filename, url }: SharedFile): string {
  // Unescaped brackets could end the label early: `a[1].png` becomes `a\[1\].png`.
  const label = filename.replace(/[\\[\]]/g, '\\$&')
  return category === 'image' ? `![${label}](${url})` : `[📎 ${label}](${url})`
}

// ---- HTML ----

function partToHtml(part: string): string {
  // Escaped before the line breaks are converted, otherwise the added `<br>` tags would be escaped
  // as well.
  const text = escapeHtmlText(part)
  return `<p>${isUrl(part) ? `<a href="${text}">${text}</a>` : text.replace(/\r?\n/g, '<br>')}</p>`
}

function fileToHtml({ category, filename, url }: SharedFile): string {
  const [name, address] = [escapeHtmlText(filename), escapeHtmlText(url)]
  return category === 'image'
    ? `<p><img src="${address}" alt="${name}"></p>`
    : `<p><a href="${address}" download="${name}">📎 ${name}</a></p>`
}

// ---- rich text ----

function appendBlocks(content: string, nodes: readonly RichTextNode[]): string {
  const text = appendNodes(content, nodes)
  // Null means the existing document couldn't be extended. Throwing stops the save, so the note
  // keeps its text.
  if (text !== null) return text
  throw new Error(t('androidShare.noteSTextCan'))
}

function partToNodes(part: string): RichTextNode[] {
  if (isUrl(part)) return [createParagraph(createLink(part, part))]
  // Each line becomes its own paragraph. An empty line gets a paragraph without children, because
  // the editor's document model doesn't allow empty text nodes.
  return part.split(/\r?\n/).map((text) => (text ? createParagraph({ type: 'text', text }) : createParagraph()))
}

function createParagraph(...content: RichTextNode[]): RichTextNode {
  return {
    type: 'paragraph',
    ...(content.length > 0 && { content }),
  }
}

function createLink(text: string, href: string): RichTextNode {
  return {
    type: 'text',
    text,
    marks: [{ type: 'link', attrs: { href, target: '_blank', rel: 'noopener noreferrer' } }],
  }
}

function fileToNode({ category, filename, url }: SharedFile): RichTextNode {
  const picture = { type: 'image', attrs: { src: url, alt: filename, title: filename } }
  return createParagraph(category === 'image' ? picture : createLink(`📎 ${filename}`, url))
}

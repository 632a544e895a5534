import { api } from '@/api'
import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { type AutoTitleLink, addLinkTitles, listAutoTitleLinks, replaceLinksWithText } from './autoTitleLinks'
import { detectFormat, type RichTextDocument, type RichTextNode } from './formats'
import { markdownToPlainText } from './markdownToPlainText'
import { richTextToPlainText } from './noteBlocks'
import {
  findNoteLinkMarkup,
  formatNoteLink,
  hasAutoTitleLinks,
  isAutoTitleRel,
  noteLinkLabel,
  noteLinkTitle,
  parseNoteLink,
} from './noteLink'
import { parseInertHtml } from './richTextHtml'

/* Links with automatic titles store no text in Markdown, and an old one in rich text. Exports get the current one. */

/**
 * Returns the current titles of link targets. Omits deleted, inaccessible and untitled notes. If the target block was
 * deleted, only `isUnnamed` links get the note's title: others have a stored text that says more.
 */
export async function readLinkTitles(
  links: readonly string[],
  { isUnnamed = false } = {},
): Promise<ReadonlyMap<string, string>> {
  const titles = new Map<string, string>()
  await forEachConcurrent([...new Set(links)], async (href) => {
    try {
      const { note, block } = await api.resolveNoteLink(href)
      const title = noteLinkTitle(note, block)
      const hasTarget = block || !parseNoteLink(href)?.blockId
      if (title && (hasTarget || isUnnamed)) titles.set(href, title)
    } catch {
      // The link keeps its default text.
    }
  })
  return titles
}

/** The plain text of a note for AI models, with the current link titles. */
export async function plainTextWithLinkTitles({
  content,
  contentText,
  contentFormat,
}: Pick<Note, 'content' | 'contentText' | 'contentFormat'>): Promise<string> {
  const isMarkdown = contentFormat === 'markdown'
  const plain = isMarkdown ? (contentText ?? '').trim() : await richTextWithTitles(content, contentText ?? '')
  const links = findNoteLinkMarkup(isMarkdown ? content : plain)
  const unnamed = links.flatMap(({ href, alias, isEmbed }) => (alias || isEmbed ? [] : [href]))
  const titles = await readLinkTitles(unnamed, { isUnnamed: true })
  // Footnotes in rich text contain Markdown.
  if (!isMarkdown) return replaceLinksWithText(plain, ({ href }) => titles.get(href) ?? t('links.defaultLabel'))
  return unnamed.length === 0 ? plain : markdownToPlainText(addLinkTitles(content, ({ href }) => titles.get(href)))
}

async function richTextWithTitles(content: string, contentText: string): Promise<string> {
  if (!hasAutoTitleLinks(content) || detectFormat(content) !== 'tiptap-json') return contentText.trim()
  return richTextToPlainText(await withLinkTitles(JSON.parse(content), { forReaders: true })).trim()
}

/** Whether the text may contain links that don't have a title yet. */
export const hasUnnamedLinks = (content: string) => content.includes(noteLinkLabel)

/** For exports, also updates all automatic titles; not otherwise, since those in footnotes become fixed text. */
export async function withLinkTitles(
  document: RichTextDocument,
  { forReaders: isForExport = false } = {},
): Promise<RichTextDocument> {
  const links = listAutoTitleLinks(document).filter(({ storedTitle }) => isForExport || storedTitle === noteLinkLabel)
  function collect({ type, attrs, content }: RichTextNode): void {
    if (type === 'footnoteDefinition' && attrs) {
      links.push(
        ...linksOfFootnote(String(attrs.content ?? ''), (text) => {
          attrs.content = text
        }),
      )
    }
    content?.forEach(collect)
  }
  if (isForExport) collect(document)
  await updateTitles(links)
  return document
}

/** The same for HTML to be exported, where links may be removed later. */
export async function withLinkTitlesInHtml(html: string): Promise<string> {
  if (!hasAutoTitleLinks(html) && !html.includes('[[note:')) return html
  const body = parseInertHtml(html)
  const links = [...body.querySelectorAll('a')].flatMap((link): AutoTitleLink[] => {
    const href = link.getAttribute('href') ?? ''
    const setTitle = (title: string) => link.replaceChildren(title)
    return isAutoTitleRel(link.rel) && parseNoteLink(href)
      ? [{ href, storedTitle: link.textContent ?? '', setTitle }]
      : []
  })
  for (const { dataset } of body.querySelectorAll<HTMLElement>('[data-footnote-content]')) {
    links.push(
      ...linksOfFootnote(dataset.footnoteContent ?? '', (content) => {
        dataset.footnoteContent = content
      }),
    )
  }
  await updateTitles(links)
  return body.innerHTML
}

/** Links whose title can't be loaded keep their stored text. */
async function updateTitles(links: readonly AutoTitleLink[]): Promise<void> {
  const hasTitle = ({ storedTitle }: AutoTitleLink) => storedTitle !== '' && storedTitle !== noteLinkLabel
  const hrefsOf = (selectedLinks: readonly AutoTitleLink[]) => selectedLinks.map(({ href }) => href)
  const [titles, fallbackTitles] = await Promise.all([
    readLinkTitles(hrefsOf(links.filter(hasTitle))),
    readLinkTitles(hrefsOf(links.filter((link) => !hasTitle(link))), { isUnnamed: true }),
  ])
  for (const link of links) {
    const title = hasTitle(link) ? titles.get(link.href) : (fallbackTitles.get(link.href) ?? t('links.defaultLabel'))
    if (title && title !== link.storedTitle) link.setTitle(title)
  }
}

/** Footnotes contain Markdown: the title becomes the alias of the link. */
function linksOfFootnote(content: string, write: (content: string) => void): AutoTitleLink[] {
  let text = content
  // In reverse order, so that earlier positions stay valid.
  const unnamed = findNoteLinkMarkup(content).filter(({ alias, isEmbed }) => !alias && !isEmbed)
  return unnamed.reverse().map(({ from, to, href, noteId, blockId }) => ({
    href,
    storedTitle: '',
    setTitle(title) {
      text = text.slice(0, from) + formatNoteLink(noteId, blockId, title) + text.slice(to)
      write(text)
    },
  }))
}

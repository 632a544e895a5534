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

/*
 * Links that follow their target have no text in Markdown, and in rich text the title that it once had. Paper, pictures and
 * Word show what is written, and get the titles as they are at this moment.
 */

/**
 * The current titles of link targets. Targets that are deleted, hidden from this user or untitled are left out. So are
 * links to a block that its note no longer has, because their stored text says more than the note's title; `isUnnamed`
 * links have no stored text, and get that title.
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
      const isWhole = block || !parseNoteLink(href)?.blockId
      if (title && (isWhole || isUnnamed)) titles.set(href, title)
    } catch {
      // The link keeps a general name.
    }
  })
  return titles
}

/** A note's plain text, as a model reads it. Its links say what people read there. */
export async function textWithTitles({
  content,
  contentText,
  contentFormat,
}: Pick<Note, 'content' | 'contentText' | 'contentFormat'>): Promise<string> {
  const isMarkdown = contentFormat === 'markdown'
  const plain = isMarkdown ? (contentText ?? '').trim() : await richTextWithTitles(content, contentText ?? '')
  const links = findNoteLinkMarkup(isMarkdown ? content : plain)
  const unnamed = links.flatMap(({ href, alias, isEmbed }) => (alias || isEmbed ? [] : [href]))
  const titles = await readLinkTitles(unnamed, { isUnnamed: true })
  // Footnotes are Markdown within rich text.
  if (!isMarkdown) return replaceLinksWithText(plain, ({ href }) => titles.get(href) ?? t('links.defaultLabel'))
  return unnamed.length === 0 ? plain : markdownToPlainText(addLinkTitles(content, ({ href }) => titles.get(href)))
}

async function richTextWithTitles(content: string, contentText: string): Promise<string> {
  if (!hasAutoTitleLinks(content) || detectFormat(content) !== 'tiptap-json') return contentText.trim()
  return richTextToPlainText(await withLinkTitles(JSON.parse(content), { forReaders: true })).trim()
}

/** Whether the stored text may have links that `withLinkTitles` gives a name. */
export const hasUnnamedLinks = (content: string) => content.includes(noteLinkLabel)

/**
 * Links that have no name yet get their titles; `forReaders` all others that follow theirs, too. Footnotes are Markdown
 * within rich text: a title written into them would be words of their own from then on, so only what leaves `forReaders`
 * has it.
 */
export async function withLinkTitles(
  document: RichTextDocument,
  { forReaders = false } = {},
): Promise<RichTextDocument> {
  const links = listAutoTitleLinks(document).filter(({ words }) => forReaders || words === noteLinkLabel)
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
  if (forReaders) collect(document)
  await giveTitles(links)
  return document
}

/** The same for HTML that is read, which may lose the addresses of these links later. */
export async function withLinkTitlesInHtml(html: string): Promise<string> {
  if (!hasAutoTitleLinks(html) && !html.includes('[[note:')) return html
  const body = parseInertHtml(html)
  const links = [...body.querySelectorAll('a')].flatMap((link): AutoTitleLink[] => {
    const href = link.getAttribute('href') ?? ''
    const setWords = (words: string) => link.replaceChildren(words)
    return isAutoTitleRel(link.rel) && parseNoteLink(href) ? [{ href, words: link.textContent ?? '', setWords }] : []
  })
  for (const { dataset } of body.querySelectorAll<HTMLElement>('[data-footnote-content]')) {
    links.push(
      ...linksOfFootnote(dataset.footnoteContent ?? '', (content) => {
        dataset.footnoteContent = content
      }),
    )
  }
  await giveTitles(links)
  return body.innerHTML
}

/** Links whose title can't be read keep their stored text. */
async function giveTitles(links: readonly AutoTitleLink[]): Promise<void> {
  const isNamed = ({ words }: AutoTitleLink) => words !== '' && words !== noteLinkLabel
  const hrefsOf = (some: readonly AutoTitleLink[]) => some.map(({ href }) => href)
  const [titles, names] = await Promise.all([
    readLinkTitles(hrefsOf(links.filter(isNamed))),
    readLinkTitles(hrefsOf(links.filter((link) => !isNamed(link))), { isUnnamed: true }),
  ])
  for (const link of links) {
    const title = isNamed(link) ? titles.get(link.href) : (names.get(link.href) ?? t('links.defaultLabel'))
    if (title && title !== link.words) link.setWords(title)
  }
}

/** Footnotes keep their text as Markdown, where a title is written as an alias. */
function linksOfFootnote(content: string, write: (content: string) => void): AutoTitleLink[] {
  let text = content
  // From the end, so that the places of the others stay.
  const unnamed = findNoteLinkMarkup(content).filter(({ alias, isEmbed }) => !alias && !isEmbed)
  return unnamed.reverse().map(({ from, to, href, noteId, blockId }) => ({
    href,
    words: '',
    setWords(words) {
      text = text.slice(0, from) + formatNoteLink(noteId, blockId, words) + text.slice(to)
      write(text)
    },
  }))
}

import { api } from '@/api'
import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { forEachFew } from '@/lib/forEachFew'
import type { RichTextDocument, RichTextNode } from './formats'
import { markdownToPlainText } from './markdownToPlainText'
import { linksAsWords, nameLinks } from './namedLinks'
import { findNoteLinkMarkup, formatNoteLink, noteLinkLabel, noteLinkRel, noteLinkTitle } from './noteLink'
import { parseInertHtml } from './richTextHtml'

/*
 * Links that follow their target have no text in Markdown. Rich text, paper, pictures and Word show what is written, and
 * get the titles as they are at this moment.
 */

/** Without those whose target is gone, hidden from this user, or has no title. */
export async function readLinkTitles(links: readonly string[]): Promise<ReadonlyMap<string, string>> {
  const titles = new Map<string, string>()
  await forEachFew([...new Set(links)], async (href) => {
    try {
      const { note, block } = await api.resolveNoteLink(href)
      const title = noteLinkTitle(note, block)
      if (title) titles.set(href, title)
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
  const plain = (contentText ?? '').trim()
  const links = findNoteLinkMarkup(isMarkdown ? content : plain)
  const unnamed = links.flatMap(({ href, alias, isEmbed }) => (alias || isEmbed ? [] : [href]))
  const titles = await readLinkTitles(unnamed)
  // Rich text has its titles, but for the footnotes.
  if (!isMarkdown) return linksAsWords(plain, ({ href }) => titles.get(href) ?? t('links.defaultLabel'))
  return unnamed.length === 0 ? plain : markdownToPlainText(nameLinks(content, ({ href }) => titles.get(href)))
}

/** Whether the stored text may have links that `withLinkTitles` gives a name. */
export const hasUnnamedLinks = (content: string) => content.includes(noteLinkLabel)

/**
 * Footnotes are Markdown within rich text: a title written into them would be words of their own from then on, so only what
 * leaves `forReaders` has it.
 */
export async function withLinkTitles(
  document: RichTextDocument,
  { forReaders = false } = {},
): Promise<RichTextDocument> {
  const links: UnnamedLink[] = []
  function collect(node: RichTextNode): void {
    for (const { type, attrs } of node.marks ?? []) {
      if (type !== 'link' || !isUnnamed(node.text, attrs?.rel)) continue
      links.push({
        href: String(attrs?.href),
        setName: (name) => {
          node.text = name
        },
      })
    }
    const { attrs } = node
    if (forReaders && node.type === 'footnoteDefinition' && attrs) {
      links.push(
        ...linksOfFootnote(String(attrs.content ?? ''), (content) => {
          attrs.content = content
        }),
      )
    }
    node.content?.forEach(collect)
  }
  collect(document)
  await setNames(links)
  return document
}

/** The same for HTML, which may lose the addresses of these links later. */
export async function withLinkTitlesInHtml(html: string): Promise<string> {
  if (!hasUnnamedLinks(html) && !html.includes('[[note:')) return html
  const body = parseInertHtml(html)
  const links = [...body.querySelectorAll('a')]
    .filter(({ textContent, rel }) => isUnnamed(textContent, rel))
    .map((link): UnnamedLink => {
      const setName = (name: string) => link.replaceChildren(name)
      return { href: link.getAttribute('href') ?? '', setName }
    })
  for (const { dataset } of body.querySelectorAll<HTMLElement>('[data-footnote-content]')) {
    links.push(
      ...linksOfFootnote(dataset.footnoteContent ?? '', (content) => {
        dataset.footnoteContent = content
      }),
    )
  }
  await setNames(links)
  return body.innerHTML
}

interface UnnamedLink {
  href: string
  setName(name: string): void
}

async function setNames(links: readonly UnnamedLink[]): Promise<void> {
  const titles = await readLinkTitles(links.map(({ href }) => href))
  for (const { href, setName } of links) setName(titles.get(href) ?? t('links.defaultLabel'))
}

const isUnnamed = (text: string | null | undefined, rel: unknown) =>
  text === noteLinkLabel && String(rel).includes(noteLinkRel('auto'))

/** Footnotes keep their text as Markdown, where a title is written as an alias. */
function linksOfFootnote(content: string, write: (content: string) => void): UnnamedLink[] {
  let text = content
  // From the end, so that the places of the others stay.
  const unnamed = findNoteLinkMarkup(content).filter(({ alias, isEmbed }) => !alias && !isEmbed)
  return unnamed.reverse().map(({ from, to, href, noteId, blockId }) => ({
    href,
    setName(name) {
      text = text.slice(0, from) + formatNoteLink(noteId, blockId, name) + text.slice(to)
      write(text)
    },
  }))
}

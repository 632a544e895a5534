import { api } from '@/api'
import { t } from '@/i18n'
import { forEachFew } from '@/lib/forEachFew'
import type { RichTextDocument, RichTextNode } from './formats'
import { noteLinkLabel, noteLinkRel, noteLinkTitle } from './noteLink'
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

export async function withLinkTitles(document: RichTextDocument): Promise<RichTextDocument> {
  const links: { node: RichTextNode; href: string }[] = []
  function collect(node: RichTextNode): void {
    for (const { type, attrs } of node.marks ?? []) {
      if (type === 'link' && isUnnamed(node.text, attrs?.rel)) links.push({ node, href: String(attrs?.href) })
    }
    node.content?.forEach(collect)
  }
  collect(document)
  const titles = await readLinkTitles(links.map(({ href }) => href))
  for (const { node, href } of links) node.text = titles.get(href) ?? t('links.defaultLabel')
  return document
}

/** The same for HTML, which may lose the addresses of these links later. */
export async function withLinkTitlesInHtml(html: string): Promise<string> {
  if (!html.includes(noteLinkLabel)) return html
  const body = parseInertHtml(html)
  const links = [...body.querySelectorAll('a')].filter(({ textContent, rel }) => isUnnamed(textContent, rel))
  const hrefOf = (link: HTMLAnchorElement) => link.getAttribute('href') ?? ''
  const titles = await readLinkTitles(links.map(hrefOf))
  for (const link of links) link.textContent = titles.get(hrefOf(link)) ?? t('links.defaultLabel')
  return body.innerHTML
}

const isUnnamed = (text: string | null | undefined, rel: unknown) =>
  text === noteLinkLabel && String(rel).includes(noteLinkRel('auto'))

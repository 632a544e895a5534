import type { DocumentHeading } from '@/editor/saveContract'

/* `pos` is the index of the heading; the outline passes it back to scroll there. */

type Root = ParentNode | null | undefined

/** Lists the headings, and adds an id to those without one. */
export function buildHtmlOutline(root: Root): DocumentHeading[] {
  const slugCounts = new Map<string, number>()
  return listHeadings(root).map((element, pos) => {
    const text = (element.textContent ?? '').replace(/\s+/g, ' ').trim()
    const slug = slugifyHeading(text)
    const count = (slugCounts.get(slug) ?? 0) + 1
    slugCounts.set(slug, count)
    const id = count === 1 ? slug : `${slug}-${count}`
    // Existing ids are kept, since links in the page may use them.
    element.id ||= id
    element.classList.add('scroll-mt-24')
    return { id, level: Number(element.localName.slice(1)), text, pos }
  })
}

function slugifyHeading(text: string): string {
  const slug = text
    .trim()
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[^a-z0-9\u4e00-\u9fff]+/g, '-')
    .replace(/^-|-$/g, '')
  return slug || 'heading'
}

function listHeadings(root: Root): HTMLElement[] {
  const headings = [...(root?.querySelectorAll<HTMLElement>('h1, h2, h3, h4, h5, h6') ?? [])]
  return headings.filter(({ textContent }) => textContent?.trim())
}

/** Returns false if there is no such heading. */
export function scrollToHtmlHeading(root: Root, index: number): boolean {
  const heading = listHeadings(root)[index]
  heading?.scrollIntoView({ behavior: 'smooth', block: 'start' })
  return heading !== undefined
}

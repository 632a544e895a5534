import { monospaceFonts } from './copiedCode'

/** What plain text can't say. Where HTML brings it, the text beside is only its shadow, however much it looks like code. */
const structure = 'h1,h2,h3,h4,h5,h6,ul,ol,blockquote,img,a[href]:not([href^="#"]),[data-latex]'
/** One cell or column has no tabs between its words, but a line break at the end. */
const spreadsheet = /urn:schemas-microsoft-com:office:excel|<google-sheets-html-origin|\bdata-sheets-/i
/** It says so of tables and texts alike. */
const office = /<meta name="generator" content="LibreOffice/i

/** Whether a copied page has more than words. `content`: what notes take of it; `text`: what was copied beside. */
export function hasStructure(content: HTMLElement, html: string, text: string): boolean {
  const isSheet =
    spreadsheet.test(html) || ((text.includes('\t') || office.test(html)) && content.querySelector('table'))
  // Code and tables with words around them are parts of a page; code alone may be the source of one.
  const hasParts = [...content.querySelectorAll('pre, table')].some(({ textContent }) => {
    return textContent?.trim() !== content.textContent?.trim()
  })
  return !!isSheet || hasParts || content.querySelector(structure) !== null
}

/**
 * Whether a page has marked some of its words: by their tags, or by a look that the others lack. A single look for all is that
 * of the page, and code has those of its language.
 */
export function hasMarkedWords(content: HTMLElement): boolean {
  const looks = new Set<string>()
  const walker = content.ownerDocument.createTreeWalker(content, 4)
  while (walker.nextNode()) {
    const { parentElement, nodeValue } = walker.currentNode
    if (!nodeValue?.trim() || !parentElement || isInCode(parentElement)) continue
    const look = lookOf(parentElement, content)
    if (look.includes('tag')) return true
    looks.add(look)
  }
  return looks.size > 1
}

function isInCode(element: Element): boolean {
  if (element.closest('pre, code, [style*="white-space: pre;"], [style*="white-space:pre;"]')) return true
  const named = element.closest<HTMLElement>('[style*="font-family"], [style*="font:"]')
  return monospaceFonts.test(named?.style?.fontFamily ?? '')
}

const markedStyles = [
  { name: 'fontWeight', tags: 'b, strong', marked: /^(?:bold|bolder|[6-9]00)$/ },
  { name: 'fontStyle', tags: 'i, em', marked: /^(?:italic|oblique)/ },
] as const

/** The innermost element that says something decides: word processors have a tag for bold words around all, which are not. */
function lookOf(parent: HTMLElement, root: HTMLElement): string {
  return markedStyles
    .map(({ name, tags, marked }) => {
      for (let element: HTMLElement | null = parent; element && element !== root; element = element.parentElement) {
        // Formulas have none everywhere.
        const value = element.style?.[name]
        if (element.matches(tags) && (!value || marked.test(value))) return 'tag'
        if (value) return marked.test(value) ? 'style' : ''
      }
      return ''
    })
    .join()
}

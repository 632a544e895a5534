import { monospaceFonts } from './copiedCode'

/** Elements that plain text can't represent. If the HTML has any, it is used, even if the text looks like code. */
const structure = 'h1,h2,h3,h4,h5,h6,ul,ol,blockquote,img,a[href]:not([href^="#"]),[data-latex]'
/** Detects spreadsheets by their HTML: a single cell or column has no tabs in its text. */
const spreadsheet = /urn:schemas-microsoft-com:office:excel|<google-sheets-html-origin|\bdata-sheets-/i
/** LibreOffice uses the same generator tag for tables and texts. */
const office = /<meta name="generator" content="LibreOffice/i

/** Whether copied HTML has structure. `content`: its supported part; `text`: the plain text of the clipboard. */
export function hasStructure(content: HTMLElement, html: string, text: string): boolean {
  const isSheet =
    spreadsheet.test(html) || ((text.includes('\t') || office.test(html)) && content.querySelector('table'))
  // Code and tables count only with other text around them: code alone may be Markdown source.
  const hasParts = [...content.querySelectorAll('pre, table')].some(({ textContent }) => {
    return textContent?.trim() !== content.textContent?.trim()
  })
  return !!isSheet || hasParts || content.querySelector(structure) !== null
}

/**
 * Whether some words of a page are formatted, by tags or by styles that differ from the rest. One style for all text is
 * the page's own style, and colours in code are syntax highlighting.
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

/** The innermost element with a style decides: word processors wrap everything in `<b>` and reset it further in. */
function lookOf(parent: HTMLElement, root: HTMLElement): string {
  return markedStyles
    .map(({ name, tags, marked }) => {
      for (let element: HTMLElement | null = parent; element && element !== root; element = element.parentElement) {
        // Elements of formulas may have no `style`.
        const value = element.style?.[name]
        if (element.matches(tags) && (!value || marked.test(value))) return 'tag'
        if (value) return marked.test(value) ? 'style' : ''
      }
      return ''
    })
    .join()
}

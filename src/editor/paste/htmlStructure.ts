import { monospaceFonts } from './copiedCode'
import { wordListItems } from './wordLists'

/** Elements that plain text can't represent. If the HTML has any, it is used, even if the text looks like code. */
const structureSelector =
  'h1,h2,h3,h4,h5,h6,ul,ol,blockquote,img,a[href]:not([href^="#"]),[data-latex],[data-footnote-def],.sdfootnotesym,.sdendnotesym'
/** Detects spreadsheets by their HTML: a single cell or column has no tabs in its text. */
const spreadsheet = /urn:schemas-microsoft-com:office:excel|<google-sheets-html-origin|\bdata-sheets-/i
/** LibreOffice uses the same generator tag for tables and texts. */
const libreOffice = /<meta name="generator" content="LibreOffice/i

/** Whether copied HTML has structure. `content`: the parsed `html`; `text`: the clipboard's plain text. */
export function hasStructure(content: HTMLElement, html: string, text: string): boolean {
  const isSheet =
    spreadsheet.test(html) || ((text.includes('\t') || libreOffice.test(html)) && content.querySelector('table'))
  // Code and tables count only with other text around them: code alone may be Markdown source.
  const hasPartialCodeOrTable = [...content.querySelectorAll('pre, table')].some(({ textContent }) => {
    return textContent?.trim() !== content.textContent?.trim()
  })
  return !!isSheet || hasPartialCodeOrTable || content.querySelector(`${structureSelector},${wordListItems}`) !== null
}

/**
 * Whether some words of a page are formatted, by tags or by styles that differ from the rest. One style for all text is
 * the page's own style, and colours in code are syntax highlighting.
 */
export function hasFormattedWords(content: HTMLElement): boolean {
  const formats = new Set<string>()
  const walker = content.ownerDocument.createTreeWalker(content, 4)
  while (walker.nextNode()) {
    const { parentElement, nodeValue } = walker.currentNode
    if (!nodeValue?.trim() || !parentElement || isInCode(parentElement)) continue
    const format = getFormat(parentElement, content)
    if (format.includes('tag')) return true
    formats.add(format)
  }
  return formats.size > 1
}

function isInCode(element: Element): boolean {
  if (element.closest('pre, code')) return true
  // Online word processors write `white-space:pre;white-space:pre-wrap`.
  if (element.closest<HTMLElement>('[style*="white-space"]')?.style?.whiteSpace === 'pre') return true
  const fontElement = element.closest<HTMLElement>('[style*="font-family"], [style*="font:"]')
  return monospaceFonts.test(fontElement?.style?.fontFamily ?? '')
}

const emphasisStyles = [
  { name: 'fontWeight', tags: 'b, strong', applied: /^(?:bold|bolder|[6-9]00)$/ },
  { name: 'fontStyle', tags: 'i, em', applied: /^(?:italic|oblique)/ },
  { name: 'textDecoration', tags: 's, strike, del', applied: /line-through/ },
] as const

/** The innermost element with a style decides: word processors wrap everything in `<b>` and reset it further in. */
function getFormat(parent: HTMLElement, root: HTMLElement): string {
  return emphasisStyles
    .map(({ name, tags, applied }) => {
      for (let element: HTMLElement | null = parent; element && element !== root; element = element.parentElement) {
        // Elements of formulas may have no `style`.
        const value = element.style?.[name]
        if (element.matches(tags) && (!value || applied.test(value))) return 'tag'
        if (value) return applied.test(value) ? 'style' : ''
      }
      return ''
    })
    .join()
}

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

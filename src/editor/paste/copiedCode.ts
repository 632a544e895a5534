import { joinCodeLines, textOfLines } from '@/content/codeLines'
import { looksLikeProse } from './textKinds'

/* Detects copied code without `<pre>` or `<code>`: often plain lines in a monospace font with preserved white space. */

export const monospaceFonts = /mono|courier|consolas|menlo|monaco|source code|fira code/i
/** Elements that are already code or have their own structure. */
const excludedSelector = 'pre, code, table'

export function convertCopiedCode(body: HTMLElement): void {
  joinCodeLines(body)
  for (const first of body.querySelectorAll<HTMLElement>('div[style*="white-space"]')) {
    if (!isCodeLine(first) || !body.contains(first) || first.closest(excludedSelector)) continue
    const lines = [first, ...findFollowingCodeLines(first)]
    const text = textOfLines(lines)
    const isCode = text.includes('\n') && !looksLikeProse(text)
    first.before(...(isCode ? [createCodeBlock(first, text)] : createParagraphs(first, text)))
    for (const line of lines) line.remove()
  }
  for (const element of body.querySelectorAll<HTMLElement>('[style*="white-space"]')) convertLineBreaks(element)
}

function isCodeLine(element: HTMLElement): boolean {
  if (element.localName !== 'div' || element.style.whiteSpace !== 'pre') return false
  return monospaceFonts.test(element.closest<HTMLElement>('[style*="font-family"]')?.style.fontFamily ?? '')
}

/** The code lines after the first one. Browsers copy them as separate blocks; blank lines may be `<br>`. */
function findFollowingCodeLines(first: HTMLElement): ChildNode[] {
  const lines: ChildNode[] = []
  let blanks: ChildNode[] = []
  for (let next = first.nextSibling; next; next = next.nextSibling) {
    if (next.nodeName === 'BR' || (next.nodeType === 3 && !next.nodeValue?.trim())) blanks.push(next)
    else if (next.nodeType === 1 && isCodeLine(next as HTMLElement)) {
      lines.push(...blanks, next)
      blanks = []
    } else break
  }
  return lines
}

function createCodeBlock({ ownerDocument }: Element, text: string): Element {
  const block = ownerDocument.createElement('pre')
  const code = ownerDocument.createElement('code')
  code.textContent = text
  block.append(code)
  return block
}

/** The text as plain paragraphs, without syntax colours. */
function createParagraphs({ ownerDocument }: Element, text: string): Element[] {
  return text.split('\n').map((line) => {
    const paragraph = ownerDocument.createElement('p')
    paragraph.textContent = line
    return paragraph
  })
}

function convertLineBreaks(element: HTMLElement): void {
  if (!/^(?:pre|break-spaces)/.test(element.style.whiteSpace) || element.closest(excludedSelector)) return
  for (const text of [...element.childNodes]) {
    const lines = text.nodeType === 3 && text.nodeValue?.trim() ? text.nodeValue.split('\n') : []
    if (lines.length < 2) continue
    text.replaceWith(
      ...lines.flatMap((line, index) => (index > 0 ? [element.ownerDocument.createElement('br'), line] : [line])),
    )
  }
}

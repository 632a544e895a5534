/*
 * Changes the document tree in place before conversion: code paragraphs and inline code runs get a
 * `code` property, and empty lines get placeholder characters. `annotateCode` handles the special
 * paragraph styles first, then decides from the fonts whether to search for code, and `markCode`
 * walks the tree. Once there is HTML, `removePlaceholders` takes the characters out again.
 */
import { blankStyle, codeHighlight, codeStylePattern, gapStyle, monospaceFontPattern } from '../word/wordIr'

/* Detects code, which Word has no format for: text in a monospace font, if most of the document uses another font. */

const codeStyleNames = /^(?:code|source code|html preformatted|preformatted text|代码|源代码|html 预设格式)/i
const blankStyleNamePattern = new RegExp(`\\b${blankStyle}$`, 'i')
/** Placeholder for empty lines, which the converter would drop. */
export const blankLinePlaceholder = '\uE0C0'
/** Placeholder that keeps the blocks above and below from being merged. */
export const separatorPlaceholder = '\uE0C1'

/**
 * A separator goes together with its paragraph, but a blank line loses only the character, so its
 * element stays as an empty line.
 */
export const removePlaceholders = (html: string) =>
  html.replaceAll(`<p>${separatorPlaceholder}</p>`, '').replaceAll(blankLinePlaceholder, '')

export interface MammothElement {
  type: string
  name?: string
  children?: MammothElement[]
  value?: string
  font?: string | null
  styleId?: string | null
  styleName?: string | null
  highlight?: string | null
  numbering?: { level: string; isOrdered: boolean } | null
  indent?: { start: string | null }
  alignment?: string | null
  isBold?: boolean
  checked?: boolean
  /** Set for code only: the language, or '' if unknown. */
  code?: string
  notes?: { resolve(reference: MammothElement): { body: MammothElement[] } | null }
}

/** Marks code and empty lines in the document before it is converted. */
export function annotateCode(document: MammothElement): void {
  const paragraphs = paragraphsOf(document)
  for (const paragraph of paragraphs) {
    if (paragraph.styleName === gapStyle) {
      // With text in it, the paragraph no longer counts as blank in `markCode`, which therefore
      // doesn't join the code above and below.
      Object.assign(paragraph, { children: toTextRuns(separatorPlaceholder), styleId: null, styleName: null })
    } else if (blankStyleNamePattern.test(paragraph.styleName ?? '')) {
      if (!textOf(paragraph).trim() && !containsImage(paragraph)) paragraph.children = toTextRuns(blankLinePlaceholder)
      if (paragraph.styleName === blankStyle) Object.assign(paragraph, { styleId: null, styleName: null })
    }
  }
  const monospaceRuns = paragraphs.flatMap(runsOf).filter(isMono)
  const textLength = (parts: readonly MammothElement[]) =>
    parts.reduce((sum, part) => sum + textOf(part).trim().length, 0)
  // If most of the text is monospace, it isn't code.
  if (textLength(monospaceRuns) >= textLength(paragraphs)) return
  markCode(document)
  // Notes aren't among the document's children, so `markCode` doesn't reach them. Their monospace
  // runs become inline code, not blocks.
  for (const run of footnotesOf(document).flatMap(runsOf)) if (isMono(run)) markRunAsCode(run)
}

/**
 * Follows the references in document order. One that doesn't resolve adds nothing, and a note
 * referenced twice is returned twice.
 */
export function footnotesOf(document: MammothElement): MammothElement[] {
  const references = (part: MammothElement): MammothElement[] =>
    part.type === 'noteReference' ? [part] : (part.children ?? []).flatMap(references)
  return references(document).flatMap((reference) => document.notes?.resolve(reference)?.body ?? [])
}

const markRunAsCode = (run: MammothElement) => Object.assign(run, { highlight: null, code: '' })

const isMono = (run: MammothElement) => monospaceFontPattern.test(run.font ?? '')
/** Detects inline code in our own exports, which may fill a whole paragraph. */
const hasCodeHighlight = ({ highlight }: MammothElement) => highlight === codeHighlight

export const toTextRuns = (value: string): MammothElement[] => [
  { type: 'run', highlight: null, children: [{ type: 'text', value }] },
]

export const runsOf = (part: MammothElement): MammothElement[] =>
  part.type === 'run' ? [part] : (part.children ?? []).flatMap(runsOf)

export function textOf(part: MammothElement): string {
  // A tab is an element without a value, so indentation by tabs would be lost without this case.
  return part.type === 'tab' ? '\t' : (part.value ?? '') + (part.children ?? []).map(textOf).join('')
}

function paragraphsOf(part: MammothElement): MammothElement[] {
  return part.type === 'paragraph' ? [part] : (part.children ?? []).flatMap(paragraphsOf)
}

/**
 * Classifies all siblings before changing them, since a blank line is code only if its neighbours
 * are. Other elements are searched recursively, which finds code in table cells and single runs.
 */
function markCode(part: MammothElement): void {
  const children = part.children ?? []
  const isCodeByIndex = children.map(isCode)
  const isBlank = (index: number) => {
    const child = children[index]
    return child?.type === 'paragraph' && !textOf(child).trim() && !containsImage(child)
  }
  for (const [index, child] of children.entries()) {
    let next = index
    while (isBlank(next)) next += 1
    // For code, blank, blank, code, index 1 sees code at 0 and 3 and is marked, so index 2 then
    // finds code at 1. Blank lines before the first or after the last code line lack a neighbour
    // and stay unmarked.
    const isBlankWithinCode = next > index && !!isCodeByIndex[index - 1] && !!isCodeByIndex[next]
    if (isBlankWithinCode) {
      isCodeByIndex[index] = true
      child.children = toTextRuns(blankLinePlaceholder)
    }
    if (isCodeByIndex[index]) {
      // The paragraph above was handled already, so successive blank lines pass its language down.
      child.code = isBlankWithinCode ? (children[index - 1]?.code ?? '') : readLanguage(child)
      for (const run of runsOf(child)) Object.assign(run, { highlight: null, styleId: null, styleName: null })
    } else if (child.type === 'run' && isMono(child) && textOf(child).trim()) {
      markRunAsCode(child)
    } else markCode(child)
  }
}

/** Paragraphs with images can't be code, which keeps only the text. */
const containsImage = (part: MammothElement): boolean => part.type === 'image' || !!part.children?.some(containsImage)

const readLanguage = ({ styleName }: MammothElement) => codeStylePattern.exec(styleName ?? '')?.[1] ?? ''

function isCode(paragraph: MammothElement | undefined): boolean {
  if (paragraph?.type !== 'paragraph' || paragraph.numbering || /heading|标题/i.test(paragraph.styleName ?? '')) {
    return false
  }
  // Blank runs are ignored, so a space in another font doesn't stop a line from being code.
  const runs = runsOf(paragraph).filter((run) => textOf(run).trim())
  if (runs.length === 0 || containsImage(paragraph)) return false
  // A code style is enough in any font. Without one, each run must be monospace, and a paragraph
  // whose runs all have the code highlight is left to `markCode`, which marks them as inline code.
  return codeStyleNames.test(paragraph.styleName ?? '') || (runs.every(isMono) && !runs.every(hasCodeHighlight))
}

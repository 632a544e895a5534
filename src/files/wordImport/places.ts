import { quoteStylePattern } from '../word/wordIr'
import { blankLine, footnotesOf, gap, lineOf, type MammothElement } from './code'
import { formulaMark, lineMark, lookMark, placeMark, ruleMark } from './marks'

/*
 * Restores the nesting of lists and quotes. In Word, all paragraphs are siblings: their indentation and style show what
 * they belong to. Each gets an element path for the converter, in which `:fresh` starts a new element.
 */

/** An open list item that the following paragraphs may belong to. */
interface Item {
  level: number
  list: string
  path: string
  quotes: number
  left: number
}

/** Maximum difference in indentation between a list item and its paragraphs, in twentieths of a point. */
const tolerance = 20
/** Indentation of a quote, and of each indentation step of a paragraph, in twentieths of a point. */
const quoteIndent = 480
/** Default link colours of Word and other programs. */
const linkColors = /^(?:0563c1|467886|0000ff|0000ee|000080)$/

/**
 * Assigns a style to each paragraph and returns the converter's style map. `isOurs`: the document was exported by this
 * application, so alignment and indentation were set by the user.
 */
export function placeParagraphs(document: MammothElement, isOurs: boolean): string[] {
  const names = new Map<string, string>()
  /** Sets a style name for the path, since rules of the style map can only match styles. */
  function follow(part: MammothElement, type: 'p' | 'r', path: string): void {
    const rule = `${type} ${path}`
    const name = names.get(rule) ?? `sorna-${names.size + 1}`
    names.set(rule, name)
    Object.assign(part, { styleId: null, styleName: name })
  }

  function placeAll(parent: MammothElement, isCell: boolean): void {
    let items: Item[] = []
    /** Indentation of text outside of lists. */
    let textLeft = 0
    let tableLeft = 0

    /** Returns the list item that a block with this indentation belongs to, and closes the items nested in it. */
    function endItems(left: number, quotes: number): Item | undefined {
      const at = items.findLastIndex(
        (item) => item.quotes <= quotes && Math.abs(left - leftWithin(item, quotes)) <= tolerance,
      )
      items = left === textLeft ? [] : items.slice(0, at + 1)
      return items.at(-1)
    }

    function placeTable(table: MammothElement): MammothElement {
      for (const row of table.children ?? []) for (const cell of row.children ?? []) placeAll(cell, true)
      const quotes = quotesOf(table)
      const around = endItems(tableLeft, quotes)
      tableLeft = 0
      const path = join(around?.path, ...quotesIn(quotes, around))
      if (!path) return table
      const holder: MammothElement = {
        type: 'paragraph',
        children: [Object.assign(table, { styleId: null, styleName: null })],
      }
      follow(holder, 'p', path)
      return holder
    }

    function placeItem(
      part: MammothElement,
      quotes: number,
      { level = 0, list, isOrdered, left }: Marks,
      looks: string,
    ): void {
      // Some documents use a separate list for each level.
      const isLeft = (item: Item) => leftWithin(item, quotes) < left - tolerance
      const isOuter = (item: Item) => item.level < level || (item.list !== list && isLeft(item))
      items = items.filter((item) => isOuter(item) && item.quotes <= quotes)
      const around = items.at(-1)
      const path = join(around?.path, ...quotesIn(quotes, around), isOrdered ? 'ol' : 'ul', `li${looks}`)
      items.push({ level, list, path, quotes, left })
      if (!hasContent(part)) part.children?.push(...lineOf(blankLine))
      follow(part, 'p', `${path}:fresh`)
    }

    function placeParagraph(part: MammothElement): void {
      const marks = takeMarks(part)
      const { left, isRule, lineHeight } = marks
      const quotes = quotesOf(part)
      const styles = [alignmentOf(part, isCell, isOurs), lineHeight && `line-height: ${lineHeight}`].filter(Boolean)
      const style = styles.length > 0 ? `[style='${styles.join('; ')}']` : ''
      function looksAt(start: number, around: Item | undefined): string {
        const steps = isOurs && !around ? start / quoteIndent - quotes : 0
        const indent = steps >= 1 && Number.isInteger(steps) ? `[data-indent='${steps}']` : ''
        return indent + style
      }
      placeRuns(part)
      const heading = /(?:^|^quote .*)heading ([1-6])$/i.exec(part.styleName ?? '')?.[1]
      if (heading || /^(?:heading|标题|title)/i.test(part.styleName ?? '')) {
        const start = Number(part.indent?.start) || 0
        const around = endItems(start, quotes)
        const path = join(around?.path, ...quotesIn(quotes, around), `h${heading}${looksAt(start, around)}:fresh`)
        if (heading && path !== `h${heading}:fresh`) follow(part, 'p', path)
        return
      }
      if (marks.level !== undefined) {
        placeItem(part, quotes, marks, isOurs ? style : '')
        return
      }
      if (isRule) part.children = []
      else if (!hasContent(part)) {
        if (quotes === 0) return
        part.children = lineOf(gap)
      }
      const around = endItems(left, quotes)
      if (!around) textLeft = left
      const own = isRule ? 'hr:fresh' : part.code === undefined ? `p${looksAt(left, around)}:fresh` : codeOf(part.code)
      const path = join(around?.path, ...quotesIn(quotes, around), own)
      if (path !== 'p:fresh') follow(part, 'p', path)
    }

    parent.children = (parent.children ?? []).flatMap((part) => {
      if (part.type === 'table') return [placeTable(part)]
      if (part.type === 'paragraph') placeParagraph(part)
      if (part.type !== 'bookmarkStart' || !part.name?.startsWith(placeMark)) return [part]
      tableLeft = Number(part.name.slice(placeMark.length))
      return []
    })
  }

  function placeRuns(part: MammothElement, isLink = false): void {
    for (const child of part.children ?? []) placeRuns(child, isLink || part.type === 'hyperlink')
    if (part.type !== 'run') return
    const mark = part.children?.find(({ name }) => name?.startsWith(lookMark))
    part.children = part.children?.filter((child) => child !== mark)
    const [color, fill, size] = (mark?.name ?? '').slice(lookMark.length).split(':')
    const isColored = color && !((isLink || part.children?.[0]?.type === 'hyperlink') && linkColors.test(color))
    const style = [isColored && `color: #${color}`, size && `font-size: ${size}px`].filter(Boolean).join('; ')
    const path = join(
      fill && `mark[data-color='#${fill}']`,
      style && `span[style='${style}']`,
      part.code !== undefined && 'code',
    )
    if (!path) return
    if (part.styleName === 'Strong') part.isBold = true
    follow(part, 'r', path)
  }

  placeAll(document, false)
  for (const paragraph of footnotesOf(document)) placeRuns(paragraph)
  return [...names].map(([rule, name]) => rule.replace(/^(\w) /, `$1[style-name='${name}'] => `))
}

const join = (...parts: readonly (string | false | undefined)[]) => parts.filter(Boolean).join(' > ')

function quotesOf({ styleName }: MammothElement): number {
  const [isQuote, count = 1] = quoteStylePattern.exec(styleName ?? '') ?? []
  return isQuote ? Number(count) : 0
}

/** The indentation that an item's text would have inside this number of quotes. */
const leftWithin = ({ left, quotes }: Item, wanted: number) => left + quoteIndent * (wanted - quotes)

function quotesIn(quotes: number, around: Item | undefined): string[] {
  return Array.from({ length: quotes - (around?.quotes ?? 0) }, () => 'blockquote')
}

const codeOf = (language: string) => `pre${language && `[data-language='${language}']`}:separator('\\n')`

/** Ignores left alignment, and justified text in other documents, since these are usually defaults. */
function alignmentOf({ alignment }: MammothElement, isCell: boolean, isOurs: boolean): string {
  const sides = { center: 'center', right: 'right', end: 'right', ...(isOurs && { both: 'justify' }) }
  const align = { ...sides, ...(isCell && { left: 'left', start: 'left' }) }[alignment ?? '']
  return align ? `text-align: ${align}` : ''
}

function hasContent(part: MammothElement): boolean {
  if (/^(?:image|checkbox|noteReference)$/.test(part.type) || part.value?.trim()) return true
  if (part.name?.startsWith(formulaMark)) return true
  return (part.children ?? []).some(hasContent)
}

interface Marks {
  /** The nesting level of a list item. */
  level?: number
  isOrdered?: boolean
  list: string
  left: number
  lineHeight?: string
  isRule: boolean
}

function takeMarks(part: MammothElement): Marks {
  const marks: string[] = []
  function take(from: MammothElement): void {
    from.children = from.children?.filter(({ name }) => {
      const isMark = name === ruleMark || name?.startsWith(placeMark) || name?.startsWith(lineMark)
      if (isMark) marks.push(name ?? '')
      return !isMark
    })
    from.children?.forEach(take)
  }
  take(part)
  const place = marks.find((name) => name.startsWith(placeMark))?.slice(placeMark.length)
  const [left = '', level, numFmt, list = ''] = place?.split(':') ?? []
  const { numbering, indent } = part
  return {
    ...(numbering && { level: Number(numbering.level), isOrdered: numbering.isOrdered }),
    ...(level && { level: Number(level), isOrdered: numFmt !== 'bullet' }),
    list,
    left: Number(indent?.start ?? left) || 0,
    lineHeight: marks.find((name) => name.startsWith(lineMark))?.slice(lineMark.length),
    isRule: (marks.includes(ruleMark) || /^horizontal line$/i.test(part.styleName ?? '')) && !hasContent(part),
  }
}

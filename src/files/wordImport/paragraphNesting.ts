import { quoteStylePattern } from '../word/wordIr'
import { formulaPrefix, indentPrefix, lineHeightPrefix, ruleName, runStylePrefix } from './bookmarks'
import { blankLinePlaceholder, footnotesOf, type MammothElement, separatorPlaceholder, toTextRuns } from './code'

/*
 * Restores the nesting of lists and quotes. In Word, all paragraphs are siblings: their indentation and style show what
 * they belong to. Each gets an element path for the converter, in which `:fresh` starts a new element.
 */

/** An open list item that the following paragraphs may belong to. */
interface OpenListItem {
  level: number
  listId: string
  path: string
  quotes: number
  indentation: number
}

/** Maximum difference in indentation between a list item and its paragraphs, in twentieths of a point. */
const tolerance = 20
/** Indentation of a quote, and of each indentation step of a paragraph, in twentieths of a point. */
const quoteIndent = 480
/** Default link colours of Word and other programs. */
const linkColors = /^(?:0563c1|467886|0000ff|0000ee|000080)$/

/** Returns the converter's style map. In our own exports, alignment and indentation were set by the user. */
export function assignParagraphStyles(document: MammothElement, isOwn: boolean): string[] {
  const styleNames = new Map<string, string>()
  /** Sets a style name for the path, since rules of the style map can only match styles. */
  function assignStyle(part: MammothElement, type: 'p' | 'r', path: string): void {
    const rule = `${type} ${path}`
    const name = styleNames.get(rule) ?? `sorna-${styleNames.size + 1}`
    styleNames.set(rule, name)
    Object.assign(part, { styleId: null, styleName: name })
  }

  function nestChildren(parent: MammothElement, isCell: boolean): void {
    let items: OpenListItem[] = []
    let textLeft = 0
    let tableLeft = 0

    /** Returns the list item that a block with this indentation belongs to, and closes the items nested in it. */
    function closeItems(indentation: number, quotes: number): OpenListItem | undefined {
      const index = items.findLastIndex(
        (item) => item.quotes <= quotes && Math.abs(indentation - indentWithin(item, quotes)) <= tolerance,
      )
      items = indentation === textLeft ? [] : items.slice(0, index + 1)
      return items.at(-1)
    }

    function nestTable(table: MammothElement): MammothElement {
      for (const row of table.children ?? []) for (const cell of row.children ?? []) nestChildren(cell, true)
      const quotes = quoteDepthOf(table)
      const parentItem = closeItems(tableLeft, quotes)
      tableLeft = 0
      const path = joinPath(parentItem?.path, ...createQuotePath(quotes, parentItem))
      if (!path) return table
      const wrapper: MammothElement = {
        type: 'paragraph',
        children: [Object.assign(table, { styleId: null, styleName: null })],
      }
      assignStyle(wrapper, 'p', path)
      return wrapper
    }

    function nestListItem(
      part: MammothElement,
      quotes: number,
      { level = 0, listId, isOrdered, indentation }: ParagraphBookmarks,
      attributes: string,
    ): void {
      // Some documents use a separate list for each level.
      const isLessIndented = (item: OpenListItem) => indentWithin(item, quotes) < indentation - tolerance
      const isOuter = (item: OpenListItem) => item.level < level || (item.listId !== listId && isLessIndented(item))
      items = items.filter((item) => isOuter(item) && item.quotes <= quotes)
      const parentItem = items.at(-1)
      const path = joinPath(
        parentItem?.path,
        ...createQuotePath(quotes, parentItem),
        isOrdered ? 'ol' : 'ul',
        `li${attributes}`,
      )
      items.push({ level, listId, path, quotes, indentation })
      if (!hasContent(part)) part.children?.push(...toTextRuns(blankLinePlaceholder))
      assignStyle(part, 'p', `${path}:fresh`)
    }

    function nestParagraph(part: MammothElement): void {
      const bookmarks = extractBookmarks(part)
      const { indentation: left, isRule, lineHeight } = bookmarks
      const quotes = quoteDepthOf(part)
      const styles = [alignmentOf(part, isCell, isOwn), lineHeight && `line-height: ${lineHeight}`].filter(Boolean)
      const style = styles.length > 0 ? `[style='${styles.join('; ')}']` : ''
      function attributesAt(indentation: number, parentItem: OpenListItem | undefined): string {
        const indentSteps = isOwn && !parentItem ? indentation / quoteIndent - quotes : 0
        const indent = indentSteps >= 1 && Number.isInteger(indentSteps) ? `[data-indent='${indentSteps}']` : ''
        return indent + style
      }
      styleRuns(part)
      const styleName = part.styleName ?? ''
      // Word stores the names of its own styles in English, whatever its language.
      const heading = /^title$/i.test(styleName) ? '1' : /(?:^|^quote .*)heading ([1-6])$/i.exec(styleName)?.[1]
      if (heading || /^(?:heading|标题|title)/i.test(styleName)) {
        const start = Number(part.indent?.start) || 0
        const parentItem = closeItems(start, quotes)
        const path = joinPath(
          parentItem?.path,
          ...createQuotePath(quotes, parentItem),
          `h${heading}${attributesAt(start, parentItem)}:fresh`,
        )
        if (heading) assignStyle(part, 'p', path)
        return
      }
      if (bookmarks.level !== undefined) {
        nestListItem(part, quotes, bookmarks, isOwn ? style : '')
        return
      }
      if (isRule) part.children = []
      else if (!hasContent(part)) {
        if (quotes === 0) return
        part.children = toTextRuns(separatorPlaceholder)
      }
      const parentItem = closeItems(left, quotes)
      if (!parentItem) textLeft = left
      const elementPath = isRule
        ? 'hr:fresh'
        : part.code === undefined
          ? `p${attributesAt(left, parentItem)}:fresh`
          : createCodePath(part.code)
      const path = joinPath(parentItem?.path, ...createQuotePath(quotes, parentItem), elementPath)
      if (path !== 'p:fresh') assignStyle(part, 'p', path)
    }

    parent.children = (parent.children ?? []).flatMap((part) => {
      if (part.type === 'table') return [nestTable(part)]
      if (part.type === 'paragraph') nestParagraph(part)
      if (part.type !== 'bookmarkStart' || !part.name?.startsWith(indentPrefix)) return [part]
      tableLeft = Number(part.name.slice(indentPrefix.length))
      return []
    })
  }

  function styleRuns(part: MammothElement, isLink = false): void {
    for (const child of part.children ?? []) styleRuns(child, isLink || part.type === 'hyperlink')
    if (part.type !== 'run') return
    const styleBookmark = part.children?.find(({ name }) => name?.startsWith(runStylePrefix))
    part.children = part.children?.filter((child) => child !== styleBookmark)
    const [color, background, size] = (styleBookmark?.name ?? '').slice(runStylePrefix.length).split(':')
    const customColor = color && !((isLink || part.children?.[0]?.type === 'hyperlink') && linkColors.test(color))
    const style = [customColor && `color: #${color}`, size && `font-size: ${size}px`].filter(Boolean).join('; ')
    const path = joinPath(
      background && `mark[data-color='#${background}']`,
      style && `span[style='${style}']`,
      part.code !== undefined && 'code',
    )
    if (!path) return
    if (part.styleName === 'Strong') part.isBold = true
    assignStyle(part, 'r', path)
  }

  nestChildren(document, false)
  for (const paragraph of footnotesOf(document)) styleRuns(paragraph)
  return [...styleNames].map(([rule, name]) => rule.replace(/^(\w) /, `$1[style-name='${name}'] => `))
}

const joinPath = (...parts: readonly (string | false | undefined)[]) => parts.filter(Boolean).join(' > ')

function quoteDepthOf({ styleName }: MammothElement): number {
  const [isQuote, count = 1] = quoteStylePattern.exec(styleName ?? '') ?? []
  return isQuote ? Number(count) : 0
}

/** The indentation that an item's text would have inside this number of quotes. */
const indentWithin = ({ indentation, quotes }: OpenListItem, targetDepth: number) =>
  indentation + quoteIndent * (targetDepth - quotes)

function createQuotePath(quotes: number, parentItem: OpenListItem | undefined): string[] {
  return Array.from({ length: quotes - (parentItem?.quotes ?? 0) }, () => 'blockquote')
}

const createCodePath = (language: string) => `pre${language && `[data-language='${language}']`}:separator('\\n')`

/** Ignores left alignment, and justified text in other documents, since these are usually defaults. */
function alignmentOf({ alignment }: MammothElement, isCell: boolean, isOwn: boolean): string {
  const sides = { center: 'center', right: 'right', end: 'right', ...(isOwn && { both: 'justify' }) }
  const align = { ...sides, ...(isCell && { left: 'left', start: 'left' }) }[alignment ?? '']
  return align ? `text-align: ${align}` : ''
}

function hasContent(part: MammothElement): boolean {
  if (/^(?:image|checkbox|noteReference)$/.test(part.type) || part.value?.trim()) return true
  if (part.name?.startsWith(formulaPrefix)) return true
  return (part.children ?? []).some(hasContent)
}

interface ParagraphBookmarks {
  level?: number
  isOrdered?: boolean
  listId: string
  indentation: number
  lineHeight?: string
  isRule: boolean
}

function extractBookmarks(part: MammothElement): ParagraphBookmarks {
  const bookmarks: string[] = []
  function extractFrom(element: MammothElement): void {
    element.children = element.children?.filter(({ name }) => {
      const isParagraphBookmark =
        name === ruleName || name?.startsWith(indentPrefix) || name?.startsWith(lineHeightPrefix)
      if (isParagraphBookmark) bookmarks.push(name ?? '')
      return !isParagraphBookmark
    })
    element.children?.forEach(extractFrom)
  }
  extractFrom(part)
  const indentBookmark = bookmarks.find((name) => name.startsWith(indentPrefix))?.slice(indentPrefix.length)
  const [left = '', level, numFmt, listId = ''] = indentBookmark?.split(':') ?? []
  const { numbering, indent } = part
  return {
    ...(numbering && { level: Number(numbering.level), isOrdered: numbering.isOrdered }),
    ...(level && { level: Number(level), isOrdered: numFmt !== 'bullet' }),
    listId,
    indentation: Number(indent?.start ?? left) || 0,
    lineHeight: bookmarks.find((name) => name.startsWith(lineHeightPrefix))?.slice(lineHeightPrefix.length),
    isRule: (bookmarks.includes(ruleName) || /^horizontal line$/i.test(part.styleName ?? '')) && !hasContent(part),
  }
}

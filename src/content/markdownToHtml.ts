/*
 * Converts Markdown to an HTML string, for display or as input for rich text. The constructor
 * first swaps note links and video lines for numbered placeholders and then parses, so all node
 * positions refer to the renderer's `source`, not to the text passed in. Rendering walks the
 * syntax tree from `blocks` through `block` to `inline` and `inlineNode`, and text between nodes
 * is escaped on the way. Block ids travel in the opposite direction: each step returns the id it
 * found next to its HTML, until a block, list item or quote takes it. Footnote numbers are
 * assigned during this walk, so its order matters.
 */
import type { SyntaxNode } from '@lezer/common'
import { trimBlanks } from './blanks'
import { calloutKindOf, calloutTitle } from './callouts'
import { escapeHtmlText } from './escapeHtml'
import { frontMatterAsCode, frontMatterLanguage } from './frontMatter'
import { escapeForeignTags } from './htmlTags'
import { cleanUrl, type ParsedMarkdown, parseNoteMarkdown, unescapeMarkdown } from './markdownParser'
import { findNoteLinkMarkup, noteLinkHtml, noteLinkRel, parseNoteLink } from './noteLink'
import { showFootnoteNumbers } from './passageFootnotes'
import { videoElementHtml, videoLinkLabel } from './schema/video'
import { findVideoLines, type VideoLine } from './videoLines'

/**
 * `page`: to display or export. The others are parsed as rich text, where callouts keep their markers. `document` also
 * keeps HTML comments, attribute lists and unused link definitions, as text; `importedDocument` drops the comments,
 * `sentDocument` all three.
 */
type MarkdownHtmlUse = 'page' | 'document' | 'importedDocument' | 'sentDocument'

/** Syntax nodes without output of their own. */
const markupTokens = new Set([
  'HeaderMark',
  'EmphasisMark',
  'CodeMark',
  'LinkMark',
  'ListMark',
  'QuoteMark',
  'LinkLabel',
  'LinkTitle',
  'CodeInfo',
  'TaskMarker',
  'TableDelimiter',
  'StrikethroughMark',
  'HighlightMark',
])

/** In larger tables, short rows aren't filled with empty cells. */
const maxCells = 1_000_000
const inlineTags: Record<string, string> = { Emphasis: 'em', StrongEmphasis: 'strong', Strikethrough: 's' }
const videoLink = new RegExp(`^\\[${videoLinkLabel}\\]\\(.*(?:\\n|$)`)
/** A block id with the white space before it, at the end of a text. */
const trailingMarker = /(?:^|(?<!\s)\s+)\^(blk_[\w-]{6,})\s*$/
/**
 * The capture group makes `split` keep the matched elements in its result, which
 * `splitAroundBlocks` relies on.
 */
const blockElement = /(<div (?:data-video-platform|data-math-block|data-sorna-block-embed)=[^>]*>.*?<\/div>)/
const attributeList = /^\s*\{:[^}]*\}\s*$/
/**
 * Captures the paragraph's attributes, the whole marker and the kind. For `<p>[!note]- T` these
 * are an empty text, `[!note]-` and `note`.
 */
const calloutPattern = /^<p([^>]*)>\s*(\[!([\w-]+)\][+-]?)[ \t]*/

/** The result isn't sanitized: HTML in the Markdown is included. */
export function markdownToHtml(markdown: string, use: MarkdownHtmlUse = 'page'): string {
  // Without this, `render` would return an empty paragraph for an empty text.
  if (!markdown) return ''
  try {
    return new MarkdownRenderer(markdown, use).render()
  } catch (error) {
    // The caller gets the whole Markdown as one escaped paragraph instead of an exception, so the
    // text stays readable.
    console.warn('[contentFormat] markdownToHtml failed:', error)
    return `<p>${escapeHtmlText(markdown)}</p>`
  }
}

/** Not sanitized. A single paragraph loses its tag. `numberOf` returns the displayed number of a footnote. */
export function footnoteToHtml(content: string, numberOf: (identifier: string) => number | undefined): string {
  const html = markdownToHtml(showFootnoteNumbers(content, numberOf))
  // The lookahead rejects a paragraph tag within the match. `<p>a</p>` becomes `a`, while
  // `<p>a</p><p>b</p>` is returned unchanged, as removing the outer tags would leave broken HTML.
  const [, line] = /^<p>((?:(?!<\/?p>)[\s\S])*)<\/p>$/.exec(html) ?? []
  return line ?? html
}

/**
 * HTML of a node, with a block id that the caller still has to assign.
 */
interface Rendered {
  html: string
  /** The id of a marker whose block isn't part of `html`. */
  blockId: string | null
  /** The marker is at the start of the text, so it belongs to the block above. */
  isMarkerFirst?: boolean
}

/**
 * Serves a single conversion: placeholders and footnote numbers accumulate in the instance.
 */
class MarkdownRenderer {
  /** Note links and videos, which the parsed text contains as numbered placeholders: nothing in them is Markdown. */
  private readonly placeholders: { html: string; source: string }[] = []
  /**
   * The text that node positions refer to. It contains placeholders and may contain characters the
   * parser inserted, so never slice the original Markdown with these positions.
   */
  private readonly source: string
  private readonly parsed: ParsedMarkdown
  private readonly hasFrontMatter: boolean
  /**
   * The keys are escaped identifiers, as `footnoteReference` and `footnoteDefinition` escape them
   * before they ask for a label.
   */
  private readonly footnoteNumbers = new Map<string, number>()

  constructor(
    markdown: string,
    private readonly use: MarkdownHtmlUse,
  ) {
    // NUL characters delimit the placeholders, so they must be gone from the input before any
    // placeholder is inserted. Otherwise a number between two of them in the text would be taken
    // for one.
    const written = markdown.replaceAll('\0', '').replaceAll('\r\n', '\n')
    const text = frontMatterAsCode(written)
    // Both texts have the same line breaks here, so a difference means that front matter was
    // turned into code.
    this.hasFrontMatter = text !== written
    const links = findNoteLinkMarkup(text).map((link) => ({ ...link, html: noteLinkHtml(link) }))
    const videos = findVideoLines(text).map((video) => ({ ...video, html: videoHtml(video) }))
    let source = ''
    let position = 0
    // Both lists have positions in `text`, and copying the text in between requires them in
    // ascending order.
    for (const { from, to, html } of [...links, ...videos].sort((a, b) => a.from - b.from)) {
      // Skips a match that starts within one already replaced, such as a note link inside a video
      // line. Its text is part of the other placeholder.
      if (from < position) continue
      // The number is the index that the next `push` fills, so the placeholder has to be written
      // before the entry is added.
      source += `${text.slice(position, from)}\0${this.placeholders.length}\0`
      this.placeholders.push({ html, source: text.slice(from, to) })
      position = to
    }
    this.parsed = parseNoteMarkdown(source + text.slice(position))
    this.source = this.parsed.source
  }

  private get isForReaders(): boolean {
    return this.use === 'page' || this.use === 'sentDocument'
  }

  /**
   * The pattern is anchored, so it removes a comment at the very start of the text and keeps what
   * follows it.
   */
  private withoutComment(text: string): string {
    return this.use === 'document' ? text : text.replace(/^<!--[\s\S]*?-->/, '')
  }

  render(): string {
    const { html } = this.blocks(childrenOf(this.parsed.tree.topNode))
    // If everything was hidden, for example in a text that is just a comment or a block marker,
    // the source is shown instead of nothing. An id that no block could take is dropped here.
    return html || `<p>${this.renderText(this.source)}</p>`
  }

  private textOf(node: { from: number; to: number }): string {
    return this.source.slice(node.from, node.to)
  }

  private restorePlaceholders(html: string): string {
    return html.replace(/\0(\d+)\0/g, (_, index: string) => this.placeholders[Number(index)]?.html ?? '')
  }

  /**
   * Escaping comes first. In the other order, the HTML of the placeholders would be escaped as
   * well.
   */
  private renderText(text: string): string {
    return this.restorePlaceholders(escapeHtmlText(text))
  }

  /** Restores the source of placeholders, for code, formulas and footnotes. */
  private restoreSource(text: string): string {
    return text.replace(/\0(\d+)\0/g, (_, index: string) => this.placeholders[Number(index)]?.source ?? '')
  }

  private attribute(text: string): string {
    return escapeAttribute(this.restoreSource(text))
  }

  /**
   * A marker alone on its line belongs to the block above. `container`: the paragraph whose marker belongs to the
   * surrounding block; the first in list items, the last in quotes.
   */
  private blocks(nodes: readonly SyntaxNode[], container?: 'first' | 'last'): Rendered {
    const blocks = nodes.filter((node) => !markupTokens.has(node.name))
    const pieces: string[] = []
    let outerBlockId: string | null = null
    // Hands the id to the surrounding block if there is no previous piece, or if it is a list or
    // already has an id. The first id handed over wins.
    function addIdToPrevious(blockId: string): void {
      const marked = withBlockId(pieces.at(-1), blockId)
      if (marked === null) outerBlockId ??= blockId
      else pieces[pieces.length - 1] = marked
    }
    for (const [index, node] of blocks.entries()) {
      if (this.isVideoLink(node, pieces.at(-1))) continue
      const { html, blockId, isMarkerFirst } = this.block(node)
      const isContainerParagraph =
        container !== undefined && isTextBlock(node) && index === (container === 'first' ? 0 : blocks.length - 1)
      // The marker has no text of its own block before it: either text follows it, or the block
      // consists of nothing else.
      const belongsToPrevious = blockId !== null && (isMarkerFirst || !html)
      // Exceptions for paragraphs that speak for their container. A marker that opens a list item
      // is the item's own. In a quote, a marker in the last paragraph is the quote's if a blank
      // line separates it from the block before: in `> - h`, `>`, `> ^blk_000010` the id goes to
      // the quote, not to the list.
      if (
        belongsToPrevious &&
        !(isContainerParagraph && (container === 'first' || this.hasBlankLineBetween(blocks[index - 1], node)))
      ) {
        // Must happen before the paragraph's own HTML is added, or the id would land on that
        // paragraph instead of the block above.
        addIdToPrevious(blockId)
        if (html) pieces.push(html)
        continue
      }
      // Here the order is reversed: the block is added first, so that `addIdToPrevious` finds it
      // as the last piece.
      if (html) pieces.push(html)
      if (isContainerParagraph) outerBlockId ??= blockId
      else if (blockId) addIdToPrevious(blockId)
    }
    return { html: pieces.join(''), blockId: outerBlockId }
  }

  private hasBlankLineBetween(previous: SyntaxNode | undefined, node: SyntaxNode): boolean {
    // Two line breaks give three parts, even with quote marks between them, as in a line break,
    // `>`, a line break and `> `.
    return previous !== undefined && this.source.slice(previous.to, node.from).split('\n').length > 2
  }

  /** Whether this is the link that `videoToMarkdownHtml` adds below a video. It would repeat the video. */
  private isVideoLink(node: SyntaxNode, previous: string | undefined): boolean {
    // The link must directly follow the video's output. Other attributes may precede
    // `data-video-platform`, as `withBlockId` inserts the id right after the tag name.
    return (
      node.name === 'Paragraph' &&
      videoLink.test(this.textOf(node)) &&
      /^<div [^>]*data-video-platform=/.test(previous ?? '')
    )
  }

  private block(node: SyntaxNode): Rendered {
    // The digit in the node name is the level: `ATXHeading2` becomes `h2`.
    const heading = /^(?:ATX|Setext)Heading(\d)$/.exec(node.name)
    if (heading) {
      const { html, blockId } = this.inline(node)
      return { html: `<h${heading[1]}>${trimBlanks(html)}</h${heading[1]}>`, blockId }
    }
    switch (node.name) {
      case 'Paragraph':
        // An attribute list for other programs, which the preview hides as well.
        if (this.isForReaders && attributeList.test(this.textOf(node))) return toRendered('')
        return this.paragraph(node)
      case 'Blockquote': {
        const { html, blockId } = this.blocks(childrenOf(node), 'last')
        return { html: this.callout(html) ?? `<blockquote>${html}</blockquote>`, blockId }
      }
      case 'BulletList':
      case 'OrderedList':
        // No id is passed up, as `list` has already put the ids on its items.
        return toRendered(this.list(node))
      case 'FencedCode':
      case 'CodeBlock':
        return toRendered(this.code(node))
      case 'HorizontalRule':
        return toRendered('<hr>')
      case 'HTMLBlock': {
        // Placeholders are restored before foreign tags are escaped, so this step sees the
        // complete HTML of the block.
        const source = escapeForeignTags(this.restorePlaceholders(this.withoutQuoteMarks(node)))
        const html = source.replace(trailingMarker, '')
        // An image that is alone on its line gets a paragraph, as with Markdown syntax.
        const isPicture = this.use !== 'page' && /^\s*(?:<img\b[^>]*>\s*)+$/i.test(html)
        return {
          html: isPicture ? `<p>${html.trim()}</p>` : html,
          blockId: trailingMarker.exec(source)?.[1] ?? null,
        }
      }
      case 'Table':
        return this.table(node)
      case 'MathBlock': {
        // The tail is what follows the closing `$$`. A marker there belongs to the formula, as
        // `withBlockId` changes the first element, even if the tail also has text that becomes a
        // paragraph.
        const tail = node.getChild('MathTail')
        const { html, blockId } = tail ? this.inline(tail) : toRendered('')
        return {
          html: this.displayMath(this.linesOf(node, 'MathText')) + (html.trim() && `<p>${html.trim()}</p>`),
          blockId,
        }
      }
      case 'LinkReference':
        // Definitions that links use are hidden. Unused ones may be ordinary text, such as `[1]: Anna`.
        if (this.isForReaders || this.parsed.usedDefinitions.has(node.from)) return toRendered('')
        return toRendered(`<p>${this.renderText(this.withoutQuoteMarks(node))}</p>`)
      case 'FootnoteDefinition':
        return toRendered(this.footnoteDefinition(node))
      default: {
        // Nodes without a case of their own are shown as escaped source. If nothing is left after
        // removing a comment, the block disappears.
        const text = this.withoutComment(this.withoutQuoteMarks(node))
        if (!text.trim()) return toRendered('')
        const blockId = trailingMarker.exec(text)?.[1] ?? null
        const marker = node.getChild('TaskMarker')
        // `inline` skips the `TaskMarker` node, so the brackets are put back as text here.
        if (marker && this.use !== 'page') {
          return { html: `<p>${this.renderText(this.textOf(marker))}${this.inline(node).html}</p>`, blockId }
        }
        return { html: `<p>${this.renderText(text.replace(trailingMarker, ''))}</p>`, blockId }
      }
    }
  }

  /** Rich text keeps a quote, with marker and title as its first paragraph. Returns null for ordinary quotes. */
  private callout(html: string): string | null {
    const [match, attributes = '', marker = '', kindName = ''] = calloutPattern.exec(html) ?? []
    const kind = match && calloutKindOf(kindName)
    if (!kind) return null
    // The first `</p>` ends the paragraph with the marker, as the pattern requires the HTML to
    // start with that paragraph.
    const end = html.indexOf('</p>')
    const text = html.slice(match.length, end)
    const line = /^[^\n]*?(?=\n|<br>)/.exec(text)?.[0] ?? text
    // The title normally ends at the first line break. If that would cut through an element, as in
    // `<em>a`, line break, `b</em>`, the whole paragraph becomes the title, so that no tag stays
    // open.
    const title = isBalanced(line) ? line : text
    const body = text.slice(title.length).replace(/^(?:<br>)?\n?/, '')
    // The attributes, such as a block id, go to the body if there is one and otherwise to the
    // title, so that an id never occurs twice. The 4 skips `</p>`.
    const rest = (body.trim() && `<p${attributes}>${body}</p>`) + html.slice(end + 4)
    const titleAttributes = body.trim() ? '' : attributes
    if (this.use !== 'page') {
      return `<blockquote><p${titleAttributes}>${`${marker} ${title}`.trim()}</p>${rest}</blockquote>`
    }
    // A callout without a title gets the default one of its kind.
    const titleHtml = `<p${titleAttributes} class="callout-title">${title.trim() || calloutTitle(kind)}</p>`
    return `<div class="callout" data-callout-type="${kind}">${titleHtml}${rest}</div>`
  }

  private paragraph(node: SyntaxNode): Rendered {
    const content = this.inline(node)
    const html = trimBlanks(content.html)
    // An empty result with an id tells `blocks` that the marker stood alone and belongs to the
    // block above. Without an id, for example after removing a comment, an empty paragraph
    // remains.
    if (!html) return { ...content, html: content.blockId ? '' : '<p></p>' }
    return { ...content, html: splitAroundBlocks(html) ?? `<p>${content.html}</p>` }
  }

  /** Splits lists that contain both tasks and other items. */
  private list(list: SyntaxNode): string {
    const items = list.getChildren('ListItem')
    // Reads 3 from `3.`. For bullets the result is NaN, which isn't used, as `ul` has no start
    // number.
    const firstNumber = Number.parseInt(this.textOf(items[0]?.getChild('ListMark') ?? list), 10)
    let html = ''
    // Each pass covers a run of items of the same kind. The item at `start` always matches its own
    // kind, so `end` advances and the loop terminates.
    for (let start = 0, end = 0; start < items.length; start = end) {
      const isTask = this.isTask(items[start])
      while (end < items.length && this.isTask(items[end]) === isTask) end += 1
      const sameKindItems = items.slice(start, end)
      if (isTask) {
        html += `<ul data-type="taskList">${sameKindItems.map((item) => this.taskItem(item)).join('')}</ul>`
        continue
      }
      const rendered = sameKindItems.map((item) => this.item('<li>', this.blocks(childrenOf(item), 'first'))).join('')
      // Counts the items of all earlier runs, tasks included. With `3. a`, `4. [x] b`, `5. c`, the
      // last run starts at index 2 and continues with 3 + 2 = 5.
      const number = firstNumber + start
      if (list.name === 'BulletList') html += `<ul>${rendered}</ul>`
      else html += `<ol${number === 1 ? '' : ` start="${number}"`}>${rendered}</ol>`
    }
    return html
  }

  private isTask(item: SyntaxNode | undefined): boolean {
    return !!item && this.taskMarker(item) !== null
  }

  private item(tag: string, { html, blockId }: Rendered): string {
    // Replaces the first `>`, the end of the opening tag, so `tag` must not have that character in
    // an attribute.
    const start = blockId ? tag.replace('>', ` data-block-id="${blockId}">`) : tag
    return `${start}${html}</li>`
  }

  /** Returns `[x]` or `[ ]`, also for tasks without text, or null if the item is no task. */
  private taskMarker(item: SyntaxNode): string | null {
    const marker = item.getChild('Task')?.getChild('TaskMarker')
    if (marker) return this.textOf(marker)
    const paragraph = item.getChild('Paragraph')
    return paragraph && /^\[[ xX]\]\s*$/.test(this.textOf(paragraph)) ? this.textOf(paragraph).trim() : null
  }

  private taskItem(item: SyntaxNode): string {
    const isChecked = /x/i.test(this.taskMarker(item) ?? '')
    const blocks = childrenOf(item).filter((node) => !markupTokens.has(node.name))
    const [first, ...others] = blocks
    const firstLine = first?.name === 'Task' ? this.inline(first) : toRendered('')
    // The first text block is left out: it is either the task line rendered above or a paragraph
    // with nothing but the brackets.
    const rest = this.blocks(first && isTextBlock(first) ? others : blocks)
    const text = trimBlanks(firstLine.html)
    // If there is only an HTML paragraph, the item gets no empty one above it.
    const hasHtmlParagraph = !text && /^\s*<p\b/.test(rest.html)
    const html = (hasHtmlParagraph ? '' : (splitAroundBlocks(text) ?? `<p>${text}</p>`)) + rest.html
    const tag = `<li data-type="taskItem" data-checked="${isChecked}">`
    // The marker on the task's own line takes precedence over one that found no block in the rest
    // of the item.
    return this.item(tag, { html, blockId: firstLine.blockId ?? rest.blockId })
  }

  private code(node: SyntaxNode): string {
    const info = node.getChild('CodeInfo')
    // Front matter can only be the block at position 0. Rich text gets a special language for it,
    // so that it differs from other code.
    const isFrontMatter = !this.isForReaders && this.hasFrontMatter && node.from === 0
    const language = isFrontMatter ? frontMatterLanguage : info ? escapeHtmlText(this.textOf(info).trim()) : ''
    const lines = node
      .getChildren('CodeText')
      .map((part) => this.textOf(part))
      .join('')
    // For a single blank line, the parser returns two line breaks.
    const text = lines === '\n' && this.textOf(node).split('\n').length === 3 ? '' : lines
    const start = language ? `<code class="language-${language}">` : '<code>'
    // Code shows a note link the way it was written, so its source is restored and then escaped
    // with the rest.
    return `<pre>${start}${escapeHtmlText(this.restoreSource(text))}</code></pre>`
  }

  private table(table: SyntaxNode): Rendered {
    let blockId: string | null = null
    // Collects the cells of a row and remembers the first block id found anywhere in the table.
    // The parser reads a line with a marker directly below the table as a further row. Its cell
    // becomes null and isn't counted, so the row is empty and gets filtered out, while the id goes
    // to the table.
    const readRow = (row: SyntaxNode) => {
      const cells: string[] = []
      let cell: string | null = null
      const children = childrenOf(row)
      for (const [index, child] of children.entries()) {
        if (child.name === 'TableCell') {
          const content = this.inline(child)
          blockId ??= content.blockId
          cell = content.blockId && !content.html ? null : content.html
          if (index === children.length - 1 && cell !== null) cells.push(cell)
        } else if (child.name === 'TableDelimiter') {
          // A delimiter ends a cell, except for the one that opens the row. Two in succession mean
          // an empty cell: `| 1 |  | x |` gives `1`, an empty text and `x`.
          if (index > 0) cells.push(cell ?? '')
          cell = null
        }
      }
      return cells
    }
    const header = table.getChild('TableHeader')
    const titles = header ? readRow(header) : []
    const aligns = this.columnAligns(table)
    const rows = table
      .getChildren('TableRow')
      .map(readRow)
      .filter((row) => row.length > 0)
    // Rows can be longer than the header. All get the same number of cells.
    const maxLength = rows.reduce((most, row) => Math.max(most, row.length), titles.length)
    // With 0, `withAllCells` leaves each row at its own length. This keeps a very long row from
    // multiplying the output for all the others.
    const columnCount = maxLength * rows.length < maxCells ? maxLength : 0

    function withAllCells(row: readonly string[]): string[] {
      return Array.from({ length: Math.max(columnCount, row.length) }, (_, index) => row[index] ?? '')
    }

    function rowHtml(cells: readonly string[], tag: string): string {
      // Columns beyond the delimiter row have no alignment, hence the fallback.
      return `<tr>${cells.map((cell, column) => `<${tag}${aligns[column] ?? ''}>${cell}</${tag}>`).join('')}</tr>`
    }

    const head = header ? `<thead>${rowHtml(withAllCells(titles), 'th')}</thead>` : ''
    const body = rows.length > 0 ? `<tbody>${rows.map((row) => rowHtml(withAllCells(row), 'td')).join('')}</tbody>` : ''
    return { html: `<table>${head}${body}</table>`, blockId }
  }

  /** Returns the `style` attribute for the cells of each column. */
  private columnAligns(table: SyntaxNode): string[] {
    // Single `|` characters have the same node name as the row of dashes, so the length tells them
    // apart.
    const row = table.getChildren('TableDelimiter').find((node) => node.to - node.from > 1)
    const columns = row
      ? this.textOf(row)
          .replace(/^\s*\||\|\s*$/g, '')
          .split('|')
      : []
    return columns.map((column) => {
      // Colons decide the alignment: `:-` is left, `-:` right and `:-:` centered. Without colons
      // the cell gets no attribute.
      const [, left, right] = /^\s*(:?)-+(:?)\s*$/.exec(column) ?? []
      const align = left && right ? 'center' : right ? 'right' : left ? 'left' : ''
      return align && ` style="text-align: ${align}"`
    })
  }

  /** Text of a block without the markers and indents of the lists and quotes around it. */
  private linesOf(node: SyntaxNode, part: 'MathText' | 'FootnoteText'): string {
    let text = ''
    let position = node.from
    for (const line of node.getChildren(part)) {
      // Keeps the line breaks between two parts but drops the markers and indents there. Breaks
      // before the first part are included, too, so the callers trim the result.
      text += '\n'.repeat(this.source.slice(position, line.from).split('\n').length - 1) + this.textOf(line)
      position = line.to
    }
    return text
  }

  private displayMath(text: string): string {
    const latex = text.trim()
    const source = `$$${escapeHtmlText(this.restoreSource(latex))}$$`
    return `<div data-math-block="true" data-latex="${this.attribute(latex)}">${source}</div>`
  }

  private footnoteDefinition(node: SyntaxNode): string {
    const id = escapeHtmlText(/^\[\^([^\]]+)\]/.exec(this.textOf(node))?.[1] ?? '')
    // The marker is removed from the text, and its id isn't used.
    const text = this.linesOf(node, 'FootnoteText').replace(trailingMarker, '').trim()
    const attributes = `data-footnote-def="${id}" data-footnote-identifier="${id}"`
    const source = this.restoreSource(text)
    // The content is converted by a renderer of its own, whose numbering starts empty. The
    // callback gives it the numbers assigned on this page so far, and undefined for other
    // footnotes.
    const contentHtml =
      this.use === 'page' ? footnoteToHtml(source, (id) => this.footnoteNumbers.get(id)) : escapeHtmlText(source)
    const label = this.footnoteLabel(id) + (this.use === 'page' ? '' : ':')
    return `<div ${attributes} data-footnote-content="${this.attribute(text)}">${label} ${contentHtml}</div>`
  }

  private footnoteReference(identifier: string): string {
    const id = escapeHtmlText(identifier)
    return `<sup data-footnote-ref="${id}" data-footnote-identifier="${id}">${this.footnoteLabel(id)}</sup>`
  }

  /** On pages the footnote's number, in order of appearance. */
  private footnoteLabel(id: string): string {
    if (this.use !== 'page') return `[^${id}]`
    // The number depends on the first appearance, not on the identifier: `[^b]` followed by `[^a]`
    // gives 1 and 2. Rendering nodes out of text order would change the numbers.
    if (!this.footnoteNumbers.has(id)) this.footnoteNumbers.set(id, this.footnoteNumbers.size + 1)
    return `[${this.footnoteNumbers.get(id)}]`
  }

  /** Source of a block without the markers and indents of the quotes and lists around it. */
  private withoutQuoteMarks(node: SyntaxNode): string {
    const marks = node.getChildren('QuoteMark')
    if (marks.length === 0) return this.textOf(node)
    let text = ''
    let position = node.from
    for (const mark of marks) {
      // Removes the indent before the quote mark. The lookbehind lets a match start only at the
      // beginning of a run of blanks, so long runs aren't scanned again from every position.
      text += this.source.slice(position, mark.from).replace(/(?<![ \t])[ \t]+$/, '')
      // One space after `>` belongs to the mark. Further ones are content, such as indentation.
      position = this.source[mark.to] === ' ' ? mark.to + 1 : mark.to
    }
    text += this.source.slice(position, node.to)
    const lineStart = this.source.lastIndexOf('\n', node.from - 1) + 1
    // Measures what precedes the block on its first line, after the last quote mark. In `> -
    // <div>` this is `- `, so up to two spaces are removed from each following line.
    const indent = /(?:> ?)?([^>]*)$/.exec(this.source.slice(lineStart, node.from))?.[1]?.length ?? 0
    return text.replace(new RegExp(`\\n {0,${indent}}`, 'g'), '\n')
  }

  private inline(node: SyntaxNode): Rendered {
    let html = ''
    let blockId: string | null = null
    let isMarkerFirst = false
    let position = node.from
    for (const child of childrenOf(node)) {
      // Text that isn't covered by a child node is copied here, and after the loop for the end, so
      // nothing between nodes gets lost.
      html += this.renderText(this.source.slice(position, child.from))
      if (child.name === 'BlockMarker') {
        // The white space before a marker goes with it, so a block with nothing else has empty
        // HTML, which `blocks` and `readRow` test for.
        html = html.replace(/(?<![ \t\n])[ \t\n]+$/, '')
        isMarkerFirst ||= blockId === null && html === ''
        // Drops the `^`. Further markers in the same block disappear from the output, too, but the
        // first id counts.
        blockId ??= this.textOf(child).slice(1)
      } else if (!markupTokens.has(child.name)) html += this.inlineNode(child)
      position = child.to
    }
    html += this.renderText(this.source.slice(position, node.to))
    // Limited to markers that text follows. A marker alone is recognized by its empty HTML.
    return { html, blockId, isMarkerFirst: isMarkerFirst && html.trim() !== '' }
  }

  private inlineNode(node: SyntaxNode): string {
    const text = this.textOf(node)
    const tag = inlineTags[node.name]
    if (tag) return `<${tag}>${this.inline(node).html}</${tag}>`
    switch (node.name) {
      case 'Highlight': {
        const { html } = this.inline(node)
        return `<mark>${html}</mark>`
      }
      case 'InlineCode':
        return `<code>${escapeHtmlText(this.restoreSource(this.cellText(node, codeSpanText(text))))}</code>`
      case 'Link':
        return this.link(node)
      case 'Image':
        return this.image(node)
      case 'Autolink':
      case 'URL': {
        const address = this.cellText(node, text.replace(/^<([\s\S]*)>$/, '$1'))
        // Links can't be nested in HTML, so a URL in a link's label is output as plain text.
        if (isInside(node, 'Link')) return this.renderText(unescapeMarkdown(address))
        return `<a href="${escapeAttribute(withScheme(address))}">${escapeHtmlText(address)}</a>`
      }
      case 'HardBreak':
        return '<br>'
      case 'HTMLTag':
        return escapeForeignTags(this.restorePlaceholders(text))
      case 'Entity':
        return text
      case 'Escape':
        // Drops the backslash. The character still needs escaping, as it may be `<` or `&`.
        return this.renderText(text.slice(1))
      case 'InlineMath': {
        const latex = this.cellText(node, text.slice(1, -1))
        const source = escapeHtmlText(this.restoreSource(latex))
        return `<span data-math-inline="true" data-latex="${this.attribute(latex)}">$${source}$</span>`
      }
      case 'DisplayMath':
        return this.displayMath(this.cellText(node, text.slice(2, -2)))
      case 'FootnoteReference':
        return this.footnoteReference(text.slice(2, -1))
      default:
        // Unknown nodes with children are rendered through them, so markup inside still works.
        // Those without children are shown as text, apart from comments, which `document` alone
        // keeps.
        return node.firstChild ? this.inline(node).html : this.renderText(this.withoutComment(text))
    }
  }

  /** In table cells, `|` is escaped with a backslash, even in code. */
  private cellText(node: SyntaxNode, text: string): string {
    return isInside(node, 'TableCell') ? text.replaceAll('\\|', '|') : text
  }

  private link(node: SyntaxNode): string {
    const [open, close] = node.getChildren('LinkMark')
    if (!open || !close) return this.renderText(this.textOf(node))
    let label = ''
    let position = open.to
    for (const child of childrenOf(node)) {
      // The URL, title and reference label also are children of the link, but lie outside its
      // brackets.
      if (child.from < open.to || child.to > close.from) continue
      label += this.renderText(this.source.slice(position, child.from))
      if (child.name === 'URL') label += this.renderText(unescapeMarkdown(this.textOf(child)))
      else if (!markupTokens.has(child.name)) label += this.inlineNode(child)
      position = child.to
    }
    label += this.renderText(this.source.slice(position, close.from))
    const definition = this.parsed.definitionOf(node)
    // A URL in the link itself takes precedence over a definition.
    const address = this.destination(node, close) ?? definition?.url
    // Brackets without a URL are ordinary text, but markup in them has been rendered. Whatever
    // follows the closing bracket is kept, such as `[b]` in `[a][b]`.
    if (address === undefined) return `[${label}]${this.renderText(this.source.slice(close.to, node.to))}`
    const title = this.title(definition?.node ?? node)
    const rel = parseNoteLink(address) ? ` rel="${noteLinkRel('alias')}"` : ''
    return `<a href="${escapeAttribute(address)}"${rel}${title}>${label}</a>${this.footnoteAfter(node)}`
  }

  /** `[text](url)[^1]`: the parser reads the footnote reference as a link label. */
  private footnoteAfter(node: SyntaxNode): string {
    const label = node.getChild('LinkLabel')
    const id = label && /^\[\^([\w-]+)\]$/.exec(this.textOf(label))?.[1]
    return id ? this.footnoteReference(id) : ''
  }

  private image(node: SyntaxNode): string {
    const [open, close] = node.getChildren('LinkMark')
    const definition = this.parsed.definitionOf(node)
    const address = close && (this.destination(node, close) ?? definition?.url)
    if (!open || !close || address === undefined) return this.renderText(this.textOf(node))
    // The label is used as plain text, as an attribute can't contain elements. Placeholders
    // therefore return to their source, not to HTML.
    const alt = labelHtml(this.restoreSource(this.source.slice(open.to, close.from)))
    const title = this.title(definition?.node ?? node)
    return `<img src="${escapeAttribute(address)}" alt="${alt}"${title}>${this.footnoteAfter(node)}`
  }

  private title(node: SyntaxNode): string {
    const title = node.getChild('LinkTitle')
    return title ? ` title="${labelHtml(this.textOf(title).slice(1, -1))}"` : ''
  }

  private destination(node: SyntaxNode, close: SyntaxNode): string | undefined {
    // A URL before the closing bracket is part of the label, not the target.
    const address = node.getChildren('URL').findLast(({ from }) => from >= close.to)
    return address && cleanUrl(this.textOf(address))
  }
}

const toRendered = (html: string): Rendered => ({ html, blockId: null })

function videoHtml({ src, originalUrl, name }: VideoLine): string {
  return videoElementHtml({ src, originalUrl, filename: name, kind: 'file', platform: 'file' })
}

/** Splits the text around block elements, which a paragraph can't contain. Returns null if there are none. */
function splitAroundBlocks(html: string): string | null {
  const parts = html.split(blockElement)
  if (parts.length === 1) return null
  // Odd indexes hold the block elements. Blank text around them is dropped, so no empty paragraphs
  // appear.
  return parts.map((part, index) => (index % 2 ? part : part.trim() && `<p>${part.trim()}</p>`)).join('')
}

function isBalanced(html: string): boolean {
  // Compares the number of opening and closing tags, without their order. `img` and `br` have no
  // closing tag and would distort the count.
  const opened = html.match(/<(?!img|br)[a-z]/gi)?.length ?? 0
  return opened === (html.match(/<\//g)?.length ?? 0)
}

function childrenOf(node: SyntaxNode): SyntaxNode[] {
  const children: SyntaxNode[] = []
  for (let child = node.firstChild; child; child = child.nextSibling) children.push(child)
  return children
}

function isInside(node: SyntaxNode, name: string): boolean {
  for (let parent = node.parent; parent; parent = parent.parent) if (parent.name === name) return true
  return false
}

/**
 * The blocks whose marker can belong to the surrounding list item or quote.
 */
const isTextBlock = (node: SyntaxNode) => node.name === 'Paragraph' || node.name === 'Task'

/** Converts the label of an image or title: plain text with backslash escapes and entities. */
const labelHtml = (source: string) =>
  source.replace(/\\([!-/:-@[-`{-~])|&#?\w+;|[&<>"']/g, (part, escaped?: string) =>
    part.length > 2 ? part : escapeHtmlText(escaped ?? part),
  )

/**
 * A double quote would end the attribute, and encoded line breaks keep multiline formulas and
 * footnotes on one line.
 */
const escapeAttribute = (value: string) => value.replaceAll('"', '&quot;').replaceAll('\n', '&#10;')

/** Browsers resolve URLs without a scheme relative to the page. */
function withScheme(address: string): string {
  if (/^[a-z][a-z0-9+-]*:/i.test(address)) return address
  return `${address.includes('@') ? 'mailto:' : 'https://'}${address}`
}

/** Removes the backticks, and the spaces that separate them from backticks in the code. */
function codeSpanText(source: string): string {
  const backtickCount = /^`+/.exec(source)?.[0].length ?? 0
  const text = source.slice(backtickCount, -backtickCount)
  // Spaces are removed in pairs, and only if a backtick touches one of them from inside. Code such
  // as ` a ` keeps its spaces.
  return /^ (?:`[\s\S]*|[\s\S]*`) $/.test(text) ? text.slice(1, -1) : text
}

/** Adds the id to the first element. Returns null if it is a list, or already has an id. */
function withBlockId(html: string | undefined, blockId: string): string | null {
  const [start, name, attributes] = /^<([a-z][a-z0-9]*)([^>]*)/i.exec(html ?? '') ?? []
  // Null tells the caller to pass the id on to the surrounding block. This also happens if there
  // is no HTML, or if it starts with text instead of a tag.
  if (!html || !start || /^[uo]l$/i.test(name ?? '') || attributes?.includes('data-block-id=')) return null
  return `<${name} data-block-id="${blockId}"${attributes}${html.slice(start.length)}`
}

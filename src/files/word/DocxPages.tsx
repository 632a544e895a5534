/*
 * Turns a parsed Word document into HTML with inline styles. Data flows from sections to blocks,
 * which are tables or paragraphs, and from paragraphs to runs, images and links; table cells come
 * back to `Paragraph` for their content. Run defaults of a paragraph travel down as `base` and are
 * merged with the properties of each run. Nothing here holds state, and lengths from the document
 * are multiplied by `--pt`, which an element around the pages must define.
 */
import { type CSSProperties, Fragment, memo } from 'react'
import {
  defaultMargins,
  defaultPageSize,
  findHighlight,
  highlightColors,
  monospaceFontPattern,
  type WordHyperlink,
  type WordImage,
  type WordInline,
  type WordIr,
  type WordParagraph,
  type WordRun,
  type WordRunProps,
  type WordTable,
  type WordTableCell,
} from './wordIr'

/**
 * In points, starting with level 1 at index 0.
 */
const headingSizes = [22, 18, 16, 14, 12, 11]
/**
 * In points. It is both the indentation step of a list level and the minimum width of the marker,
 * so text after a narrow marker lines up with the lines below it.
 */
const markerWidth = 22
/**
 * A zero-width space, which gives an empty paragraph or cell the height of a line.
 */
const emptyLine = '\u200b'
const linkColor = '#0563c1'
const textFonts = '"Times New Roman", SimSun, serif'
const codeFonts = 'Consolas, "Courier New", SimSun, monospace'

/** All lengths use the CSS variable `--pt`, so zooming doesn't render the document again. */
const pt = (points: number) => `calc(${points} * var(--pt))`

/**
 * Zero counts as not set, so the property is left out of the style.
 */
const optionalPt = (points: number | undefined) => (points ? pt(points) : undefined)

/** Renders each section as one page of any length. Pages are white in all themes. */
export const DocxPages = memo(function DocxPages({ document }: { document: WordIr }) {
  // `memo` compares by reference, so a changed document has to arrive as a new object. Sections
  // without a size or margins use the defaults.
  return document.sections.map(({ pageSize = defaultPageSize, margins = defaultMargins, body }, index) => (
    <article
      // biome-ignore lint/suspicious/noArrayIndexKey: a document that is shown doesn't change
      key={index}
      style={{
        boxSizing: 'border-box',
        width: pt(pageSize.w),
        minHeight: pt(pageSize.h),
        padding: [margins.top, margins.right, margins.bottom, margins.left].map(pt).join(' '),
        font: `${pt(12)}/1.5 ${textFonts}`,
      }}
      className="mx-auto bg-white text-black shadow-sm"
    >
      {body.map((block, index) =>
        block.type === 'table' ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: as above
          <Table key={index} table={block} />
        ) : (
          // biome-ignore lint/suspicious/noArrayIndexKey: as above
          <Paragraph key={index} paragraph={block} />
        ),
      )}
    </article>
  ))
})

function Paragraph({ paragraph }: { paragraph: WordParagraph }) {
  const { runs, headingLevel, list, defaultRun, isRule } = paragraph
  // A rule replaces the whole paragraph, including any runs.
  if (isRule) return <hr style={{ margin: `${pt(10)} 0`, borderTop: '1px solid #999' }} />
  const isEmpty = runs.length === 0
  // An empty list item shows no marker. An ordinary item without marker text keeps the blank box
  // for alignment, while a heading drops it.
  return (
    <p style={styleOfParagraph(paragraph)} {...(headingLevel && { role: 'heading', 'aria-level': headingLevel })}>
      {list && !isEmpty && (list.marker || !headingLevel) && (
        <span
          aria-hidden
          style={{ display: 'inline-block', minWidth: pt(markerWidth), paddingRight: 4, textIndent: 0 }}
          className="select-none"
        >
          {list.marker}
        </span>
      )}
      {isEmpty ? emptyLine : <Inlines items={runs} base={defaultRun} />}
    </p>
  )
}

function styleOfParagraph(paragraph: WordParagraph): CSSProperties {
  const { alignment = 'left', headingLevel, spacing = {}, shading, styleId = '' } = paragraph
  const { before, after, line, lineRule } = spacing
  const heading = headingLevel ? headingSizes[headingLevel - 1] : undefined
  // The left padding is taken out because a shaded paragraph needs it as a margin. Otherwise the
  // background would also cover the indentation.
  const { paddingLeft, ...indent } = indentOf(paragraph)
  // `line` means points for `exact` and `atLeast`, and a multiple of the font size otherwise: 18
  // with `exact` gives 18 points, 1.5 without a rule gives one and a half lines. A `before` or
  // `after` of 0 is respected; only undefined falls back to the default distance. The padding for
  // shading must follow the indentation, since it overrides it.
  return {
    textAlign: alignment,
    whiteSpace: 'pre-wrap',
    overflowWrap: 'anywhere',
    ...(heading && { fontSize: pt(heading), fontWeight: 700 }),
    ...indent,
    ...(!shading && { paddingLeft }),
    lineHeight: line && (lineRule === 'exact' || lineRule === 'atLeast' ? pt(line) : line),
    margin: `${before === undefined ? (heading ? '0.83em' : 0) : pt(before)} 0 ${after === undefined ? '0.5em' : pt(after)} ${(shading && paddingLeft) || 0}`,
    // A shaded paragraph is either a quote or code.
    ...(shading && {
      background: `#${shading}`,
      padding: '2px 6px',
      fontFamily: /^quote/i.test(styleId) ? undefined : codeFonts,
    }),
  }
}

/**
 * An explicit indentation takes precedence over the list level. Without one, an item with `ilvl` 1
 * gets 44 points of padding and a first line pulled back by 22, so its marker starts at 22 and its
 * text at 44.
 */
function indentOf({ indent, list, headingLevel }: WordParagraph): CSSProperties {
  if (indent) {
    // The marker needs a `left` of at least its own width, or it would stick out of the text area.
    const { left = 0, right, firstLine, hanging = 0 } = indent
    // The marker hangs to the left of the text, unless the first line has its own indentation.
    const hasHangingMarker = list && !headingLevel && !hanging && !firstLine && left >= markerWidth
    // `left` is where a hanging first line starts: with `left` 36 and `hanging` 18, the padding is
    // 54 and the first line moves back to 36.
    return {
      paddingLeft: optionalPt(left + hanging),
      paddingRight: optionalPt(right),
      textIndent: hasHangingMarker ? pt(-markerWidth) : optionalPt(hanging ? -hanging : firstLine),
    }
  }
  // Numbered headings are not indented.
  return list && !headingLevel ? { paddingLeft: pt((list.ilvl + 1) * markerWidth), textIndent: pt(-markerWidth) } : {}
}

function Inlines({ items, base }: { items: readonly WordInline[]; base?: WordRunProps }) {
  // Links render their content through this component again, with the same `base`.
  return items.map((item, index) => {
    const element =
      item.type === 'run' ? (
        <Run run={item} base={base} />
      ) : item.type === 'image' ? (
        <Picture image={item} />
      ) : (
        <Hyperlink link={item} base={base} />
      )
    // biome-ignore lint/suspicious/noArrayIndexKey: as above
    return <Fragment key={index}>{element}</Fragment>
  })
}

function Run({ run, base }: { run: WordRun; base?: WordRunProps }) {
  // Properties of the run win over the defaults, so `bold: false` switches off an inherited `bold:
  // true`.
  const { bold, italic, underline, strike, fontSize, fontFamily, color, highlight, shading, position } = {
    ...base,
    ...run.props,
  }
  const decorations = [underline && 'underline', strike && 'line-through'].filter(Boolean).join(' ')
  // An explicit 400 is needed for normal text within a bold heading, while undefined inherits the
  // weight. Raised or lowered text ignores its own font size and takes 0.7em. Quotes and
  // backslashes are removed from the font name because they would end or alter the quoted CSS
  // string. A highlight wins over shading, and one without a known colour is passed on as a CSS
  // colour.
  const style: CSSProperties = {
    fontWeight: bold === undefined ? undefined : bold ? 700 : 400,
    fontStyle: italic ? 'italic' : undefined,
    textDecoration: decorations || undefined,
    fontSize: position ? '0.7em' : optionalPt(fontSize),
    verticalAlign: position,
    fontFamily:
      fontFamily &&
      `"${fontFamily.replace(/["\\]/g, '')}", ${monospaceFontPattern.test(fontFamily) ? codeFonts : textFonts}`,
    color: color && color !== 'auto' ? `#${color}` : undefined,
    backgroundColor: highlight
      ? (highlightColors[findHighlight(highlight) ?? ''] ?? highlight)
      : shading && `#${shading}`,
  }
  // Text without any style of its own needs no extra element.
  return Object.values(style).some(Boolean) ? <span style={style}>{run.text}</span> : run.text
}

function Hyperlink({ link, base }: { link: WordHyperlink; base?: WordRunProps }) {
  const { href, runs } = link
  const runProps = runs.map((item) => (item.type === 'run' ? item.props : undefined))
  // One coloured run is enough to turn off the default link colour for the whole link. Underlining
  // works the same way.
  const hasColor = runProps.some((props) => props?.color && props.color !== 'auto')
  const isUnderlined = runProps.some((props) => props?.underline)
  const style = { color: hasColor ? undefined : linkColor, textDecoration: isUnderlined ? undefined : 'underline' }
  const text = <Inlines items={runs} base={base} />
  // Other targets, such as a bookmark or a `javascript:` address, keep the look of a link but
  // can't be clicked.
  if (!/^(?:https?|mailto):/i.test(href)) return <span style={style}>{text}</span>
  return (
    <a href={href} target="_blank" rel="noopener noreferrer" style={style}>
      {text}
    </a>
  )
}

/**
 * The width decides if there is one, and the height follows from the proportions. `heightPt` sets
 * the height only when the width is missing.
 */
function Picture({ image: { src, alt = '', widthPt, heightPt } }: { image: WordImage }) {
  return (
    <img
      src={src}
      alt={alt}
      loading="lazy"
      draggable={false}
      style={{
        width: optionalPt(widthPt),
        height: widthPt ? 'auto' : optionalPt(heightPt),
        // Keeps the proportions if the page is too narrow.
        aspectRatio: widthPt && heightPt ? `${widthPt} / ${heightPt}` : undefined,
      }}
      className="inline max-w-full align-bottom"
    />
  )
}

function Table({ table: { colWidths, rows } }: { table: WordTable }) {
  // Columns of 100 and 150 points make a fixed table of 250 points, whose columns don't grow with
  // their content. Without widths the browser lays out the table by its content.
  const width = colWidths?.reduce((total, next) => total + next, 0)
  return (
    <table
      style={{
        borderCollapse: 'collapse',
        margin: '6px 0 10px',
        ...(width && { tableLayout: 'fixed', width: pt(width) }),
      }}
    >
      {colWidths && (
        <colgroup>
          {colWidths.map((column, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: as above
            <col key={index} style={{ width: pt(column) }} />
          ))}
        </colgroup>
      )}
      <tbody>
        {rows.map(({ cells, height }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: as above
          <tr key={index} style={{ height: optionalPt(height) }}>
            {cells.map((cell, column) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: as above
              <Cell key={column} cell={cell} />
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  )
}

function Cell({ cell: { gridSpan, rowSpan, shading, borders, body } }: { cell: WordTableCell }) {
  // If a cell has a `borders` object, a side without a colour gets no line. Cells without the
  // object get a thin grey frame.
  const getBorderStyle = (color: string | undefined) => (color ? `1px solid #${color}` : 'none')
  const borderStyles = borders
    ? {
        borderTop: getBorderStyle(borders.top),
        borderRight: getBorderStyle(borders.right),
        borderBottom: getBorderStyle(borders.bottom),
        borderLeft: getBorderStyle(borders.left),
      }
    : { border: '1px solid #ccc' }
  // Paragraphs without their own line spacing inherit the 1.4 set here instead of the 1.5 of the
  // page.
  return (
    <td
      colSpan={gridSpan}
      rowSpan={rowSpan}
      style={{ ...borderStyles, padding: `${pt(3)} ${pt(6)}`, lineHeight: 1.4, background: shading && `#${shading}` }}
      className="align-top"
    >
      {body.length === 0
        ? emptyLine
        : body.map((paragraph, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: as above
            <Paragraph key={index} paragraph={paragraph} />
          ))}
    </td>
  )
}

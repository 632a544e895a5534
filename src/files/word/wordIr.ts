/**
 * Intermediate representation of a Word document, used for the preview of `.docx` files and for exporting notes.
 * Lengths are in points. Colours are six hexadecimal digits without "#". A line feed in the text of a run is a line
 * break.
 */
export interface WordIr {
  meta: WordDocMeta
  /** At least one. */
  sections: WordSection[]
  /** Object URLs of the images. Revoke them when the document is no longer shown. */
  resources?: { blobUrls: string[] }
}

export interface WordDocMeta {
  title?: string
  author?: string
  /** ISO 8601 */
  created?: string
  modified?: string
}

interface WordSection {
  pageSize?: { w: number; h: number }
  margins?: { top: number; right: number; bottom: number; left: number }
  body: WordBlock[]
}

export type WordBlock = WordParagraph | WordTable

export interface WordParagraph {
  type: 'paragraph'
  runs: WordInline[]
  styleId?: string
  /** 1 to 6 */
  headingLevel?: number
  alignment?: WordAlignment
  indent?: WordIndent
  spacing?: WordSpacing
  list?: WordListInfo
  shading?: string
  /** Number of enclosing quotes. */
  quotes?: number
  /** Set for a line of code: its language, or '' if unknown. */
  code?: string
  isRule?: boolean
  defaultRun?: WordRunProps
}

export type WordAlignment = 'left' | 'center' | 'right' | 'justify'
export type WordIndent = Partial<Record<'left' | 'right' | 'firstLine' | 'hanging', number>>

export interface WordSpacing {
  before?: number
  after?: number
  /** A multiple of the line height if `lineRule` is "auto" or missing, otherwise a height in points. */
  line?: number
  lineRule?: 'auto' | 'exact' | 'atLeast'
}

export interface WordListInfo {
  /** Items with the same id belong to the same list. */
  numId: number
  /** Nesting level: 0 (outermost) to 8. */
  ilvl: number
  /** The label before the paragraph, such as "3.", "b)" or "•". */
  marker: string
  /** "bullet", "decimal", "lowerletter" … */
  numFmt: string
  /** The first number of the list, if not 1. */
  start?: number
}

export type WordInline = WordRun | WordHyperlink | WordImage

export interface WordRun {
  type: 'run'
  text: string
  props?: WordRunProps
  /** The text of the footnote that this run refers to. References to the same footnote share one array. */
  footnote?: WordParagraph[]
}

/** Missing properties are inherited; false overrides an inherited value. */
export interface WordRunProps {
  bold?: boolean
  italic?: boolean
  underline?: boolean
  strike?: boolean
  fontSize?: number
  /** A colour, or "auto". */
  color?: string
  /** One of `highlightColors`, in any case. */
  highlight?: string
  /** Background colour, for colours that `highlight` doesn't support. */
  shading?: string
  fontFamily?: string
  /** Superscript or subscript. */
  position?: 'super' | 'sub'
}

export interface WordHyperlink {
  type: 'hyperlink'
  /** The URL. Empty or "#" with a bookmark for links within the document. */
  href: string
  runs: (WordRun | WordImage)[]
}

export interface WordImage {
  type: 'image'
  /** An object URL or a data URL. */
  src: string
  widthPt?: number
  heightPt?: number
  alt?: string
  /** Height of the part below the baseline. */
  depthPt?: number
  /** The user hasn't set a size. */
  isUnsized?: boolean
}

export interface WordTable {
  type: 'table'
  colWidths?: number[]
  /** The widths were set by the user. */
  isFixed?: boolean
  /** Horizontal cell margin, if not the default. */
  cellMargin?: number
  indent?: number
  quotes?: number
  rows: WordTableRow[]
}

interface WordTableRow {
  type: 'row'
  /** A header row, which is repeated on every page. */
  isHead?: boolean
  height?: number
  /** As in HTML, a cell that spans several rows is listed only in the first. */
  cells: WordTableCell[]
}

export interface WordTableCell {
  type: 'cell'
  gridSpan: number
  rowSpan: number
  shading?: string
  /** The border colour of each side that has a border. */
  borders?: WordCellBorders
  body: WordParagraph[]
}

export type WordCellBorders = Partial<Record<'top' | 'right' | 'bottom' | 'left', string>>

/** The author of exported files. Word keeps it, so an import can recognize our own files. */
export const defaultAuthor = 'Sorna Note'
export const defaultPageSize = { w: 595, h: 842 }
export const defaultMargins = { top: 72, right: 72, bottom: 72, left: 72 }
export const maxLevel = 8
/** The marker of items that start with their own symbol, such as a checkbox. */
export const emptyMarker = ' '
/** The style of a small gap after tables and between shaded blocks, which Word would otherwise merge. */
export const gapStyle = 'Gap'

/** The style of empty lines typed by the user, to distinguish them from lines used only for spacing. */
export const blankStyle = 'Blank line'

/** Style names of quotes, including nested ones and headings or code inside: "Quote 2 heading 1". */
export const quoteStylePattern =
  /^(?:intense )?quot(?:e|ations)(?: ([2-9]))?(?: table| blank line| (?:heading|code) \S+)?$/i
/** Style names of code blocks, with the language: "Code python". */
export const codeStylePattern = /^(?:quote (?:[2-9] )?)?code ([\w+#.-]{1,30})$/i

export const codeHighlight = 'lightGray'

export const monospaceFontPattern =
  /^(?:consolas|courier|menlo|monaco|lucida console|andale mono|cascadia|jetbrains|fira code|source code|sf mono|.*\bmono\b)/i

export const highlightColors: Record<string, string> = {
  yellow: '#ffff00',
  green: '#00ff00',
  cyan: '#00ffff',
  magenta: '#ff00ff',
  blue: '#0000ff',
  red: '#ff0000',
  darkBlue: '#000080',
  darkCyan: '#008080',
  darkGreen: '#008000',
  darkMagenta: '#800080',
  darkRed: '#800000',
  darkYellow: '#808000',
  darkGray: '#808080',
  lightGray: '#c0c0c0',
  black: '#000000',
  white: '#ffffff',
  none: 'transparent',
}

/** Returns the name in Word's spelling, or undefined if it isn't a highlight colour. */
export function findHighlight(name: string | undefined): string | undefined {
  const lowerCaseName = name?.trim().toLowerCase()
  return Object.keys(highlightColors).find((known) => known.toLowerCase() === lowerCaseName)
}

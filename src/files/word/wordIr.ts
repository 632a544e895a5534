/**
 * A Word document as blocks: what is read from a `.docx` file to be shown, and what a note becomes on its way into one.
 * Lengths are points. Colours are six hexadecimal digits without "#". In run text a line feed is a line break.
 */
export interface WordIr {
  meta: WordDocMeta
  /** At least one. */
  sections: WordSection[]
  /** Object addresses of the pictures. Whoever shows the document releases them when it goes. */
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
  /** Missing: `usualPage`. */
  pageSize?: { w: number; h: number }
  margins?: { top: number; right: number; bottom: number; left: number }
  body: WordBlock[]
}

export type WordBlock = WordParagraph | WordTable

export interface WordParagraph {
  type: 'paragraph'
  runs: WordInline[]
  /** As the file names it. */
  styleId?: string
  /** 1 to 6 */
  headingLevel?: number
  alignment?: WordAlignment
  indent?: WordIndent
  spacing?: WordSpacing
  list?: WordListInfo
  /** Its background. */
  shading?: string
  /** How many quotes it stands in. */
  quotes?: number
  /** It is a line of code in this language, '' in one that isn't known. */
  code?: string
  /** Nothing but a line across the page. */
  isRule?: boolean
  /** Holds under every run, which may say otherwise. */
  defaultRun?: WordRunProps
}

export type WordAlignment = 'left' | 'center' | 'right' | 'justify'
export type WordIndent = Partial<Record<'left' | 'right' | 'firstLine' | 'hanging', number>>

export interface WordSpacing {
  before?: number
  after?: number
  /** With "auto", or no rule, a multiple of the line; else a height. */
  line?: number
  lineRule?: 'auto' | 'exact' | 'atLeast'
}

export interface WordListInfo {
  /** Items of one number belong to one list, and count on. */
  numId: number
  /** 0 to 8, the outermost first. */
  ilvl: number
  /** As shown before the paragraph: "3.", "b)", "•". */
  marker: string
  /** "bullet", "decimal", "lowerletter" … */
  numFmt: string
  /** The number of its list's first item, if that isn't 1. */
  start?: number
}

export type WordInline = WordRun | WordHyperlink | WordImage

export interface WordRun {
  type: 'run'
  text: string
  props?: WordRunProps
  /** What the footnote says whose number this is. The same list for each number of one footnote. */
  footnote?: WordParagraph[]
}

/** What is missing isn't set at this level; false overrides. */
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
  /** Its background, in any colour. */
  shading?: string
  fontFamily?: string
  /** Small letters, above or below the line. */
  position?: 'super' | 'sub'
}

export interface WordHyperlink {
  type: 'hyperlink'
  /** Empty, or "#" and a bookmark, when it leads to no other place. */
  href: string
  runs: (WordRun | WordImage)[]
}

export interface WordImage {
  type: 'image'
  /** An object address, or the data itself. */
  src: string
  widthPt?: number
  heightPt?: number
  alt?: string
  /** How far it reaches below the line. */
  depthPt?: number
  /** Nobody has chosen its size: it is as large as it can be. */
  isUnsized?: boolean
}

export interface WordTable {
  type: 'table'
  /** Of the grid's columns, from the left. */
  colWidths?: number[]
  /** Somebody has chosen these widths. */
  isFixed?: boolean
  /** Left and right of a cell's text, in points, where it isn't the usual one. */
  cellMargin?: number
  /** How far from the edge of the text it begins, in points. */
  indent?: number
  /** How many quotes it stands in. */
  quotes?: number
  rows: WordTableRow[]
}

interface WordTableRow {
  type: 'row'
  /** Names the columns, on every page that the table reaches. */
  isHead?: boolean
  /** At least, in points. */
  height?: number
  /** As in HTML, a cell stands only in the first of the rows that it covers. */
  cells: WordTableCell[]
}

export interface WordTableCell {
  type: 'cell'
  gridSpan: number
  rowSpan: number
  shading?: string
  /** The colour of each side that has a line. */
  borders?: WordCellBorders
  body: WordParagraph[]
}

export type WordCellBorders = Partial<Record<'top' | 'right' | 'bottom' | 'left', string>>

/** Of every note that leaves as a Word file. Word keeps it, whoever goes on writing there. */
export const usualAuthor = 'Sorna Note'
export const usualPage = { w: 595, h: 842 }
export const usualMargins = { top: 72, right: 72, bottom: 72, left: 72 }
export const maxLevel = 8
/** Before an item that begins with a sign of its own. */
export const noBullet = ' '
/** The style of a low, empty line: below tables, and between two shaded blocks, of which Word would make one. */
export const gapStyle = 'Gap'

/** The style of an empty line that somebody has left: documents have many that only keep things apart. */
export const blankStyle = 'Blank line'

/** How the style of quotes is called, also of those within quotes, and of what else they hold: "Quote 2 heading 1". */
export const quoteStylePattern =
  /^(?:intense )?quot(?:e|ations)(?: ([2-9]))?(?: table| blank line| (?:heading|code) \S+)?$/i
/** How the style of code is called, which names the language: "Code python". */
export const codeStylePattern = /^(?:quote (?:[2-9] )?)?code ([\w+#.-]{1,30})$/i

/** Behind code within a text. */
export const codeHighlight = 'lightGray'

/** Fonts that set code. */
export const monospaceFontPattern =
  /^(?:consolas|courier|menlo|monaco|lucida console|andale mono|cascadia|jetbrains|fira code|source code|sf mono|.*\bmono\b)/i

/** The only highlights that Word has, by the names that it writes. */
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

/** The name as Word writes it. */
export function findHighlight(name: string | undefined): string | undefined {
  const wanted = name?.trim().toLowerCase()
  return Object.keys(highlightColors).find((known) => known.toLowerCase() === wanted)
}

/*
 * Measures a stored text with regular expressions and returns plain numbers, from which the
 * editor's runtime mode is chosen. The normalized format selects the counter: Markdown has its own
 * patterns, while HTML and the remaining formats share one loop over names, each with its lookup
 * table. The counts are estimates, so a tag within an HTML comment counts too. No state is kept
 * between calls.
 */
import { type ContentFormat, normalizeContentFormat } from '../formats'

/** Size and content of a stored text. Measured with regular expressions, since parsing long texts is slow. */
export interface ContentProfile {
  contentFormat: ContentFormat | (string & {})
  bytes: number
  characters: number
  /** Without block ids and default attributes, which don't slow down an editor. */
  writtenCharacters: number
  lines: number
  longestLine: number
  /**
   * Lines in Markdown, opening tags in HTML, and "type" values, marks included, in rich text.
   */
  approximateNodes: number
  topLevelBlocks: number
  imageCount: number
  attachmentCount: number
  embedCount: number
  tableCount: number
  codeBlockCount: number
  /** A count has reached `maxCount` and stopped. */
  countsCapped: boolean
}

/**
 * The highest node limit is 20,000, so a count that stops here still leads to the same mode, even
 * when isFarBeyondMode halves it.
 */
const maxCount = 100_000
/** Shorter texts are below all limits for `writtenCharacters`: nothing is subtracted. */
const minLengthToMeasure = 500_000
const defaultAttributePattern = /"(?:blockId":"[^"\\]*"|\w+":(?:null|0|false|""))\s*,?/g

export function profileContent(content: string | null | undefined, contentFormat?: string | null): ContentProfile {
  const text = content ?? ''
  const format = normalizeContentFormat(contentFormat)
  return {
    contentFormat: format,
    bytes: countBytes(text),
    characters: text.length,
    writtenCharacters: text.length - (format === 'tiptap-json' ? defaultAttributesLength(text) : 0),
    ...measureLines(text),
    ...(format === 'markdown' ? countMarkdown(text) : format === 'html' ? countHtml(text) : countRichText(text)),
  }
}

function defaultAttributesLength(text: string): number {
  let count = 0
  if (text.length >= minLengthToMeasure)
    for (const [attribute] of text.matchAll(defaultAttributePattern)) count += attribute.length
  return count
}

/**
 * Searches for line breaks instead of splitting, which would allocate a string for each line.
 * 'ab\nc' gives 2 lines with a longest of 2, and an empty text gives one line of length 0.
 */
function measureLines(text: string): { lines: number; longestLine: number } {
  let lines = 1
  let longestLine = 0
  let start = 0
  for (let end = text.indexOf('\n'); end !== -1; end = text.indexOf('\n', start)) {
    longestLine = Math.max(longestLine, end - start)
    lines += 1
    start = end + 1
  }
  // No break follows the last line, so the loop hasn't measured it.
  return { lines, longestLine: Math.max(longestLine, text.length - start) }
}

/** Size in UTF-8, without encoding the text. Each half of a surrogate pair counts two bytes. */
function countBytes(text: string): number {
  // Starts with one byte per UTF-16 unit and adds the rest: 'é' adds 1, '€' adds 2, and the two
  // halves of a surrogate pair add 1 each, which makes 4.
  let bytes = text.length
  for (let at = 0; at < text.length; at += 1) {
    const code = text.charCodeAt(at)
    if (code > 0x7f) bytes += code > 0x7ff && (code < 0xd800 || code > 0xdfff) ? 2 : 1
  }
  return bytes
}

type Counts = Omit<
  ContentProfile,
  'contentFormat' | 'bytes' | 'characters' | 'writtenCharacters' | 'lines' | 'longestLine'
>

type CountName = Exclude<keyof Counts, 'approximateNodes' | 'countsCapped'>

/**
 * Inverts the lists, so that one lookup gives all counts to raise for a name. For rich text,
 * 'video' leads to topLevelBlocks and embedCount.
 */
function mapNamesToCounts(entries: readonly [CountName, string][]): Map<string, CountName[]> {
  const table = new Map<string, CountName[]>()
  for (const [count, names] of entries) {
    for (const name of names.split(' ')) table.set(name, [...(table.get(name) ?? []), count])
  }
  return table
}

const richTextCounts = mapNamesToCounts([
  [
    'topLevelBlocks',
    'paragraph heading blockquote bulletList orderedList taskList codeBlock horizontalRule table image video attachment blockEmbed mermaid',
  ],
  ['imageCount', 'image resizableImage'],
  ['attachmentCount', 'attachment file fileAttachment'],
  ['embedCount', 'video iframe youtube blockEmbed mermaid mathBlock diagram'],
  ['tableCount', 'table'],
  ['codeBlockCount', 'codeBlock'],
])

const htmlCounts = mapNamesToCounts([
  ['topLevelBlocks', 'p h1 h2 h3 h4 h5 h6 blockquote ul ol pre table figure'],
  ['imageCount', 'img picture'],
  ['embedCount', 'iframe video audio object embed'],
  ['tableCount', 'table'],
  ['codeBlockCount', 'pre code'],
])

const countRichText = (text: string) => countByName(text, /"type"\s*:\s*"([^"]+)"/g, richTextCounts)

/**
 * The pattern needs the g flag, without which matchAll throws, and its first group must capture
 * the name. The name is looked up as written, for camel case such as codeBlock, and then in lower
 * case, for HTML tags in capitals.
 */
function countByName(
  text: string,
  pattern: RegExp,
  table: Map<string, readonly CountName[]>,
  inspect?: (name: string, at: number, counts: Counts) => void,
): Counts {
  const counts = emptyCounts()
  for (const match of text.matchAll(pattern)) {
    const name = match[1] as string
    counts.approximateNodes += 1
    for (const count of table.get(name) ?? table.get(name.toLowerCase()) ?? []) counts[count] += 1
    inspect?.(name, match.index, counts)
    if (counts.approximateNodes < maxCount) continue
    counts.countsCapped = true
    break
  }
  return counts
}

function emptyCounts(): Counts {
  return {
    approximateNodes: 0,
    topLevelBlocks: 0,
    imageCount: 0,
    attachmentCount: 0,
    embedCount: 0,
    tableCount: 0,
    codeBlockCount: 0,
    countsCapped: false,
  }
}

function countHtml(text: string): Counts {
  return countByName(text, /<([a-z][\w-]*)/gi, htmlCounts, (name, at, counts) => {
    // No tag stands for an attachment, so links are judged by the 256 characters from their
    // opening bracket on. The bound keeps the cost low for each link.
    if (name.toLowerCase() === 'a' && /api\/attachments\/|download/i.test(text.slice(at, at + 256))) {
      counts.attachmentCount += 1
    }
  })
}

function countMarkdown(text: string): Counts {
  const counts = emptyCounts()
  function count(pattern: RegExp): number {
    let found = 0
    for (const _ of text.matchAll(pattern)) {
      if (++found < maxCount) continue
      counts.countsCapped = true
      break
    }
    return found
  }
  counts.approximateNodes = measureLines(text).lines
  // Each pattern has a bounded length: a text may contain a hundred thousand unclosed brackets.
  counts.imageCount = count(/!\[[^[\]]*\]\([^)\n]/g)
  // An image stored as an attachment also matches here, so it raises both counts.
  counts.attachmentCount = count(/\[[^[\]]+\]\([^)\n]{0,300}?(?:api\/attachments\/|attachment:)/gi)
  counts.embedCount = count(/<(?:iframe|video|audio|object|embed)\b/gi)
  // Opening and closing fences both match, hence the division. Rounding up includes a block that
  // is still open: 3 fences give 2 blocks.
  counts.codeBlockCount = Math.ceil(count(/^[^\S\n]*```/gm) / 2)
  // A table has at least a header and a separator row. Longer tables weigh more: 3 rows give 1, 10
  // rows give 5.
  counts.tableCount = Math.floor(count(/^[^\S\n]*\|.*\|[^\S\n]*$/gm) / 2)
  counts.topLevelBlocks = count(/^[^\S\n]*\S.*$/gm)
  return counts
}

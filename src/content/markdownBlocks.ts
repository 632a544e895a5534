/*
 * Splits Markdown texts into blocks at their anchors, and expresses the difference between two
 * such texts as a list of operations. Parsing is strict: it accepts only texts that `joinBlocks`
 * can rebuild exactly. `computeMarkdownBlockPatch` parses both texts, plans the operations and
 * tries them with `applyMarkdownBlockPatch` before returning them. All operations except
 * insertions carry the hash of the block they expect, so a patch for an outdated block fails
 * instead of overwriting it. The heading scanner is independent of this and also works without
 * anchors.
 */
import { stripBlockMarkers } from './blockMarkers'
import { closesFence, type Fence, openingFence } from './codeRanges'

/* Saves single blocks of Markdown notes in which every block has an anchor (`^blk_…`). Shared by client and server. */

export type MarkdownBlockPatchOperation =
  | { type: 'replace'; blockId: string; expectedHash: string; content: string }
  | { type: 'delete'; blockId: string; expectedHash: string }
  | { type: 'insert'; blockId: string; targetBlockId: string; position: 'before' | 'after'; content: string }
  | { type: 'move'; blockId: string; expectedHash: string; targetBlockId: string; position: 'before' | 'after' }

type MarkdownBlockErrorCode =
  | 'INVALID_MARKDOWN_DOCUMENT'
  | 'BLOCK_ID_CONFLICT'
  | 'INVALID_MARKDOWN_PATCH'
  | 'BLOCK_HASH_CONFLICT'
  | 'BLOCK_NOT_FOUND'
  | 'UNSAFE_MARKDOWN_BOUNDARY'

/**
 * These two limits count UTF-16 code units, not bytes.
 */
const maxMarkdownLength = 20_000_000
const maxBlockLength = 1_000_000
const maxPatchOperations = 100
/**
 * An anchor ends a line after blanks (first group) or stands at the start of its own line (second
 * group). The lookbehind lets a match start only at the first of several blanks, so that long runs
 * of blanks aren't scanned again from each position.
 */
const anchorPattern = /(?<![ \t])[ \t]+\^(blk_[A-Za-z0-9_-]{6,})[ \t]*$|^\^(blk_[A-Za-z0-9_-]{6,})[ \t]*$/gm
/**
 * Without the `m` flag, `$` is the end of the text, so only the last anchor of a block matches.
 * The line break before an anchor on its own line is removed with it.
 */
const trailingAnchor = /(?:(?<![ \t])[ \t]+|(?:^|\n))\^blk_[A-Za-z0-9_-]{6,}[ \t]*$/
const encoder = new TextEncoder()

/**
 * The code is also the message, so that it survives where only the message is kept.
 */
export class MarkdownBlockError extends Error {
  constructor(readonly code: MarkdownBlockErrorCode) {
    super(code)
    this.name = 'MarkdownBlockError'
  }
}

/** 64-bit FNV-1a, computed in two 32-bit halves. */
export function hashMarkdownBlock(text: string): string {
  let high = 0xcbf29ce4
  let low = 0x84222325
  for (const byte of encoder.encode(text.replaceAll('\r\n', '\n'))) {
    // `^` gives a signed number. `>>> 0` makes it unsigned again, else the product below could be
    // negative.
    low = (low ^ byte) >>> 0
    // The prime is 2^40 + 0x1b3: a product by 0x1b3, plus the low half shifted into the high one.
    const product = low * 0x1b3
    // Needs the old `low`, so it must run before the next line. The product stays below 2^41 and
    // is therefore exact. Its part above 32 bits is the carry.
    high = (Math.imul(high, 0x1b3) + Math.floor(product / 0x1_0000_0000) + (low << 8)) >>> 0
    low = product >>> 0
  }
  return high.toString(16).padStart(8, '0') + low.toString(16).padStart(8, '0')
}

interface MarkdownBlock {
  blockId: string
  /** Exact text of the block, including its anchor. */
  raw: string
  /** `raw` without the anchor and trailing blanks. */
  content: string
  /**
   * Hash of `content`, not of `raw`: moving the anchor to its own line or adding blanks at line
   * ends doesn't change it.
   */
  contentHash: string
}

interface MarkdownBlockDocument {
  blocks: MarkdownBlock[]
  trailingNewline: boolean
}

/**
 * Walks from anchor to anchor: each block reaches from `cursor` to the end of the next anchor.
 * Returns null if any text is left over or the blocks aren't separated as expected.
 */
export function parseMarkdownBlocks(text: string): MarkdownBlockDocument | null {
  if (typeof text !== 'string' || text.length > maxMarkdownLength || text.includes('\r')) return null
  const blocks: MarkdownBlock[] = []
  const seen = new Set<string>()
  let cursor = 0
  for (const anchor of text.matchAll(anchorPattern)) {
    const blockId = (anchor[1] ?? anchor[2]) as string
    if (seen.has(blockId)) return null
    seen.add(blockId)
    // There is exactly one blank line between two blocks, and none before the first.
    if (blocks.length > 0) {
      if (!text.startsWith('\n\n', cursor)) return null
      cursor += 2
    }
    // Rejects an indented first line, and also a second blank line: after two line breaks were
    // skipped, a third one is found here.
    if (cursor >= anchor.index + anchor[0].length || /\s/.test(text.charAt(cursor))) return null
    const end = anchor.index + anchor[0].length
    const raw = text.slice(cursor, end)
    const content = raw
      .replace(trailingAnchor, '')
      .replace(/(?<![ \t])[ \t]+$/gm, '')
      .trimEnd()
    if (!isWholeBlock(content)) return null
    blocks.push({ blockId, raw, content, contentHash: hashMarkdownBlock(content) })
    cursor = end
  }
  // Text behind the last anchor would belong to no block. Only one final line break is allowed.
  const rest = text.slice(cursor)
  if (blocks.length === 0 || (rest !== '' && rest !== '\n')) return null
  return { blocks, trailingNewline: rest === '\n' }
}

function isWholeBlock(content: string): boolean {
  if (!content.trim() || content.length > maxBlockLength || content.includes('\0')) return false
  // The anchor of the block is already removed. Another one, such as in the middle of a line,
  // would make its identity ambiguous.
  if (/\^blk_[A-Za-z0-9_-]{6,}/.test(content)) return false
  const lines = content.split('\n')
  const fence = openingFence(lines[0] as string)
  // If the first line opens a fence, the last must close it. Otherwise, an anchor inside the code
  // has split the code block.
  return !fence || (lines.length > 1 && closesFence(lines.at(-1) as string, fence))
}

/** Applies all operations or none: throws a `MarkdownBlockError` if one doesn't match the text. */
export function applyMarkdownBlockPatch(
  text: string,
  operations: readonly MarkdownBlockPatchOperation[],
): { content: string } {
  const parsed = parseMarkdownBlocks(text)
  if (!parsed) throw new MarkdownBlockError('INVALID_MARKDOWN_DOCUMENT')
  const blocks = [...parsed.blocks]
  const indexOf = (blockId: string) => blocks.findIndex((block) => block.blockId === blockId)
  // Each operation sees the result of those before it, so hashes and targets refer to that state
  // and not to `text`.
  for (const operation of operations) {
    const index = indexOf(operation.blockId)
    if (operation.type === 'insert') {
      if (index !== -1) throw new MarkdownBlockError('BLOCK_ID_CONFLICT')
      const target = indexOf(operation.targetBlockId)
      const block = parseSingleMarkdownBlock(operation.content, operation.blockId)
      if (target === -1 || !block) throw new MarkdownBlockError('INVALID_MARKDOWN_PATCH')
      blocks.splice(operation.position === 'after' ? target + 1 : target, 0, block)
      continue
    }
    // For an unknown block, the index is -1 and `current` is undefined, which also ends in a hash
    // conflict.
    const current = blocks[index]
    if (current?.contentHash !== operation.expectedHash) throw new MarkdownBlockError('BLOCK_HASH_CONFLICT')
    if (operation.type === 'replace') {
      const block = parseSingleMarkdownBlock(operation.content, operation.blockId)
      if (!block) throw new MarkdownBlockError('INVALID_MARKDOWN_PATCH')
      blocks[index] = block
    } else if (operation.type === 'delete') blocks.splice(index, 1)
    else {
      // Removes the block before looking up the target, whose index may shift. To move a behind c
      // in a, b, c: without a, c has index 1, so a is inserted at 2.
      blocks.splice(index, 1)
      const target = indexOf(operation.targetBlockId)
      if (target === -1) throw new MarkdownBlockError('BLOCK_NOT_FOUND')
      blocks.splice(operation.position === 'after' ? target + 1 : target, 0, current)
    }
  }
  // A text without blocks couldn't be parsed again for the next patch.
  if (blocks.length === 0) throw new MarkdownBlockError('UNSAFE_MARKDOWN_BOUNDARY')
  return { content: joinBlocks(blocks, parsed.trailingNewline) }
}

function joinBlocks(blocks: readonly MarkdownBlock[], trailingNewline: boolean): string {
  return blocks.map(({ raw }) => raw).join('\n\n') + (trailingNewline ? '\n' : '')
}

/**
 * Accepts exactly one block with the expected anchor. A final line break is rejected, since
 * `joinBlocks` adds the separators itself.
 */
function parseSingleMarkdownBlock(content: string, blockId: string): MarkdownBlock | null {
  const parsed = parseMarkdownBlocks(content)
  const block = parsed?.blocks[0]
  return parsed?.blocks.length === 1 && !parsed.trailingNewline && block?.blockId === blockId ? block : null
}

/** Returns the operations that turn `oldText` into `newText`, or null if only a full save is safe. */
export function computeMarkdownBlockPatch(
  oldText: string,
  newText: string,
): { operations: MarkdownBlockPatchOperation[] } | null {
  if (!oldText || !newText || oldText === newText) return null
  const before = parseMarkdownBlocks(oldText)
  const after = before && parseMarkdownBlocks(newText)
  // No operation can add or remove the final line break of the text.
  if (!before || !after || before.trailingNewline !== after.trailingNewline) return null
  const operations = planOperations(before.blocks, after.blocks)
  if (!operations || operations.length === 0) return null
  try {
    if (applyMarkdownBlockPatch(oldText, operations).content !== newText) return null
  } catch {
    // Saving the full text is always correct.
    return null
  }
  return { operations }
}

/** Order: replacements, deletions, insertions, moves. Returns null beyond `maxPatchOperations`. */
function planOperations(
  before: readonly MarkdownBlock[],
  after: readonly MarkdownBlock[],
): MarkdownBlockPatchOperation[] | null {
  const operations: MarkdownBlockPatchOperation[] = []
  const oldIds = new Set(before.map(({ blockId }) => blockId))
  const newBlocks = new Map(after.map((block) => [block.blockId, block]))
  const exceedsLimit = () => operations.length > maxPatchOperations
  for (const { blockId, raw, contentHash } of before) {
    const content = newBlocks.get(blockId)?.raw
    // Compares `raw`, so a moved anchor or changed blanks also lead to a replacement, although the
    // hash is the same.
    if (content === undefined || content === raw) continue
    operations.push({ type: 'replace', blockId, expectedHash: contentHash, content })
    if (exceedsLimit()) return null
  }
  for (const { blockId, contentHash } of before) {
    if (newBlocks.has(blockId)) continue
    operations.push({ type: 'delete', blockId, expectedHash: contentHash })
    if (exceedsLimit()) return null
  }
  // The block order after the deletions. The steps below change it just as applying the operations
  // will, so that each target exists at its turn.
  const order = before.filter(({ blockId }) => newBlocks.has(blockId)).map(({ blockId }) => blockId)
  const firstKept = after.find(({ blockId }) => oldIds.has(blockId))?.blockId
  let previous: string | undefined
  for (const { blockId, raw } of after) {
    if (!oldIds.has(blockId)) {
      const targetBlockId = previous ?? firstKept
      // No old block is kept, so there is nothing to insert beside.
      if (targetBlockId === undefined) return null
      const position = previous === undefined ? 'before' : 'after'
      operations.push({ type: 'insert', blockId, targetBlockId, position, content: raw })
      if (exceedsLimit()) return null
      order.splice(order.indexOf(targetBlockId) + (position === 'after' ? 1 : 0), 0, blockId)
    }
    previous = blockId
  }
  // Before each step, `order` matches `after` up to `index`. The hash comes from `after`, because
  // replaced blocks already have their new content when they are moved. Only moves towards the
  // start are used: a, b, c becomes b, c, a by moving b and then c before a.
  for (const [index, { blockId, contentHash }] of after.entries()) {
    const current = order[index]
    if (current === blockId) continue
    const from = order.indexOf(blockId, index)
    if (current === undefined || from === -1) return null
    operations.push({ type: 'move', blockId, expectedHash: contentHash, targetBlockId: current, position: 'before' })
    if (exceedsLimit()) return null
    // The inner `splice` runs first. It removes at a position behind `index`, so `index` stays
    // valid.
    order.splice(index, 0, ...order.splice(from, 1))
  }
  return operations
}

interface MarkdownHeading {
  id: string
  level: number
  text: string
  /** Offset of the line in UTF-16 code units. */
  pos: number
}

/** Lists headings that start with `#`, except in fenced code. */
export function scanMarkdownHeadings(text: string, minimumLevel = 1): MarkdownHeading[] {
  const headings: MarkdownHeading[] = []
  let fence: Fence | null = null
  // Matches lines without their line breaks and skips empty ones, so `match.index` is the offset
  // of the line with both LF and CRLF.
  for (const match of text.matchAll(/[^\r\n]+/g)) {
    const line = match[0]
    if (fence) {
      if (closesFence(line, fence)) fence = null
      continue
    }
    fence = openingFence(line)
    const heading = fence ? null : /^[ \t]{0,3}(#{1,6})(?:[ \t]+(.*))?$/.exec(line)
    if (!heading?.[1] || heading[1].length < minimumLevel) continue
    // Markers go first, so that closing `#` characters before an anchor are at the end and can be
    // removed. They need a blank before them: `## C#` keeps its text "C#".
    const content = stripBlockMarkers(heading[2] ?? '')
      .replace(/(?:^|(?<![ \t])[ \t]+)#{1,6}[ \t]*$/, '')
      .trim()
    // The offset makes the id unique within the text, but it changes when text before the heading
    // gets longer or shorter.
    if (content) headings.push({ id: `h-${match.index}`, level: heading[1].length, text: content, pos: match.index })
  }
  return headings
}

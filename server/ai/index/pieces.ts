/*
 * Cuts the text of a note into pieces and identifies each by a hash of the title and its text.
 * Overlong lines are divided first, then lines are gathered until one of them marks an end or the
 * size would exceed the maximum.
 */
import { createHash } from 'node:crypto'
import { estimateTokens } from '@/ai/text/tokens'
import { sliceText } from '@/lib/sliceText'

export interface Piece {
  text: string
  hash: string
}

const minTokens = 120
const maxTokens = 450

/** Splits at line ends that depend only on the text around them, so that an edit only changes the nearby pieces. */
export function splitIntoPieces(title: string, text: string): Piece[] {
  const pieces: Piece[] = []
  let lines: string[] = []
  let size = 0
  function endPiece(): void {
    const piece = lines.join('\n').trim()
    if (piece) pieces.push({ text: piece, hash: hashOf(title, piece) })
    lines = []
    size = 0
  }
  for (const line of text.split('\n').flatMap(splitLongLine)) {
    const tokens = estimateTokens(line)
    if (size > 0 && size + tokens > maxTokens) endPiece()
    lines.push(line)
    size += tokens
    if (size >= minTokens && isBoundary(line)) endPiece()
  }
  endPiece()
  // A note without text is found by its title.
  if (pieces.length === 0 && title.trim()) pieces.push({ text: '', hash: hashOf(title, '') })
  return pieces
}

function splitLongLine(line: string): string[] {
  if (line.length < maxTokens || estimateTokens(line) <= maxTokens) return [line]
  const parts = line.match(/.{1,600}?(?:[.!?;]\s|[。！？；]|$)|.{1,600}/gsu) ?? []
  // With the `u` flag, the 600 counts code points, so 600 emoji have a length of 1200 and are cut
  // again at 900.
  return parts.flatMap((part) =>
    part.length <= 900 ? part : [sliceText(part, 0, 900), sliceText(part, 900, part.length)],
  )
}

/**
 * Blank lines always count, others by a checksum of their characters: 'c' (99) does, 'a' (97)
 * doesn't.
 */
function isBoundary(line: string): boolean {
  if (!line.trim()) return true
  let sum = 0
  for (let index = 0; index < line.length; index += 1) sum = (sum * 31 + line.charCodeAt(index)) >>> 0
  return sum % 3 === 0
}

function hashOf(title: string, text: string): string {
  return createHash('sha256').update(`${title}\n${text}`).digest('base64url').slice(0, 22)
}

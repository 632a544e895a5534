/*
 * Runs the finder and both strippers over short texts, where markers inside fenced code must stay.
 */
import { expect, test } from 'vitest'
import { findBlockMarkers, stripBlockMarkers, stripBlockMarkerTokens } from './blockMarkers'

/**
 * The last group has 12 digits, the maximum, so the `7` appended in a test below makes the id
 * invalid.
 */
const id = 'blk_0A1b2c3d-1111-4222-8333-444455556666'

test('finds markers at line ends and on lines of their own, outside fenced code', () => {
  // Three backticks don't close a fence opened with four, so the marker after them is still code.
  const text = `title ^${id} \n  ^${id}\n\`\`\`\`\nx ^${id}\n\`\`\`\n^${id}\n\`\`\`\`\nglued^${id}`
  const found = findBlockMarkers(text)
  expect(found.map(({ kind, from, to }) => [kind, text.slice(from, to)])).toEqual([
    ['inline', ` ^${id} `],
    ['line', `  ^${id}\n`],
    ['inline', `^${id}`],
  ])
  expect(found[0]?.blockId).toBe(id)
  expect(stripBlockMarkers(text)).toBe(`title\n\`\`\`\`\nx ^${id}\n\`\`\`\n^${id}\n\`\`\`\`\nglued`)
})

test('ignores ids in another format', () => {
  for (const text of [`x ^blk_abcdef`, `x ^${id}7`, `x ^${id} y`]) expect(stripBlockMarkers(text)).toBe(text)
})

test('removes marker tokens anywhere in a line, and keeps all lines', () => {
  // Markers between words shrink to one space. At either end of a line they leave nothing.
  const cases: [string, string][] = [
    [`a ^${id} b`, 'a b'],
    [`a ^${id}\t^${id}  b ^${id} `, 'a b'],
    [`^${id} b\n  ^${id}\nc`, 'b\n\nc'],
    [`glued^${id}`, `glued^${id}`],
    [`~~~\n^${id}\n~~~\n^${id}`, `~~~\n^${id}\n~~~\n`],
  ]
  for (const [text, stripped] of cases) expect(stripBlockMarkerTokens(text)).toBe(stripped)
})

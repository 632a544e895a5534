/*
 * Builds a rich text note of 5,000 blocks twice, differing in one word, and times the patch
 * planner on the two texts. Parsing both texts is the bare measure, taken in the same round as the
 * planner, so a slow moment of the machine tends to touch both. The middle of 40 rounds counts.
 */
import { computeBlockPatch } from '../src/content/richTextPatch'
import type { BenchRow } from './run'

const blocks = 5000
const rounds = 40

/** Finding out what to send when one word of a long note has changed, beside only parsing the note before and after. */
export async function rows(): Promise<BenchRow[]> {
  const stored = longNote('word')
  const written = longNote('other')
  const ours: number[] = []
  const bare: number[] = []
  for (let round = 0; round < rounds; round += 1) {
    ours.push(timeOf(() => computeBlockPatch(stored, written)))
    bare.push(timeOf(() => [JSON.parse(stored), JSON.parse(written)]))
  }
  const name = `Planning a patch for one word among ${blocks.toLocaleString('en')} blocks, beside parsing both texts`
  return [{ name, ours: middle(ours), bare: middle(bare), goal: 2, unit: 'ms' }]
}

/** With a table, whose notes take the planner longest. */
function longNote(word: string): string {
  // Only block 2500 depends on the given word. Every block id comes from its position, so both
  // versions carry the same ids and differ in nothing else.
  const content = Array.from({ length: blocks }, (_, index) => {
    const text = `Paragraph ${index} has some words about the weather, and one more: ${index === blocks / 2 ? word : 'it'}`
    // Block 9 is a table with one cell instead of a paragraph, so the note still has 5,000 blocks
    // at the top level.
    return index === 9
      ? table(paragraph('cell', 'blk_000cell'))
      : paragraph(text, `blk_${String(index).padStart(9, '0')}`)
  })
  return JSON.stringify({ type: 'doc', content })
}

const paragraph = (text: string, blockId: string) => ({
  type: 'paragraph',
  attrs: { textAlign: null, indent: 0, lineHeight: null, blockId },
  content: [{ type: 'text', text }],
})

const table = (child: object) => ({
  type: 'table',
  attrs: { blockId: 'blk_000table', tableAligns: null, colgroup: null },
  content: [{ type: 'tableRow', attrs: { height: null }, content: [{ type: 'tableCell', content: [child] }] }],
})

function timeOf(work: () => unknown): number {
  const start = performance.now()
  work()
  return performance.now() - start
}

const middle = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)] as number

/*
 * Checks the imports and exports of maps against each other and against independent readers:
 * `unzipSync` for the archive and `DOMParser` for the image. Trees are compared as short outlines,
 * in which a leaf is its text and a branch an object with one key. The last test writes a large
 * tree as Markdown and expects the import to return the same texts and notes.
 */
import { unzipSync } from 'fflate'
import { beforeAll, expect, it } from 'vitest'
import { startI18n } from '@/i18n'
import type { MindMapNode } from './document'
import { countDescendants } from './editor/tree'
import { mindMapToMarkdown } from './export/markdown'
import { buildMindMapSvg } from './export/svg'
import { buildXmind } from './export/xmind'
import { parseMarkdownMindmap } from './import/markdown'
import { parseMermaidMindmap } from './import/mermaid'
import { sanitizeMindMapTree } from './import/sanitize'
import './texts'

// The importers translate their error messages, so the texts are loaded before any test runs.
beforeAll(() => startI18n())

/**
 * The text is also the id, so texts within one tree should differ.
 */
const node = (text: string, ...children: MindMapNode[]): MindMapNode => ({ id: text, text, children })
const outline = ({ text, children }: MindMapNode): unknown =>
  children.length > 0 ? { [text]: children.map(outline) } : text

// In the second case, `# B` ranks above the root `A` but still becomes its child, as a map has
// only one root. In the third, `four` and `five` are on the level of the root `one` and end up
// below it for the same reason.
it.each([
  ['# Title\n## A\n- a1\n- a2\n## B\nP', { Title: [{ A: ['a1', 'a2'] }, { B: ['P'] }] }],
  ['before\n## A\n# B\n## C', { A: ['before', { B: ['C'] }] }],
  ['- one\n  - two\n    - three\n- four\r\n1. five', { one: [{ two: ['three'] }, 'four', 'five'] }],
])('makes a tree of the outline %j', (text, tree) => {
  expect(outline(parseMarkdownMindmap(text).document.root)).toEqual(tree)
})

it('imports a diagram, and reports invalid ones', () => {
  const text = '```mermaid\nmindmap\n  root((Central))\n    (A)\n      [a1]\n    {{B}}\n```'
  expect(outline(parseMermaidMindmap(text).root)).toEqual({ Central: [{ A: ['a1'] }, 'B'] })
  expect(() => parseMermaidMindmap('flowchart\nroot')).toThrow()
  expect(() => parseMarkdownMindmap('no heading')).toThrow()
  const words = (text: string) => JSON.stringify(outline(parseMarkdownMindmap(text).document.root))
  // The line above a list acts as its heading.
  expect(words('Party\n\n- cake\n- balloons')).toBe(words('# Party\n## cake\n## balloons'))
  // Text before the first heading becomes the first child of the root.
  expect(words('Before\n\n# Trip\n- Hotel')).toBe(words('# Trip\n## Before\n## Hotel'))
  // Three spaces of indentation count as one list level, so `eggs` belongs to `Buy`.
  expect(words('# Plan\n1. Buy\n   - eggs\n2. Cook')).toBe(words('# Plan\n## Buy\n### eggs\n## Cook'))
  // The indentation climbs from 4 to 12 spaces and falls back every nine lines. No node may get
  // lost on the way.
  const long = Array.from({ length: 150 }, (_, index) => `${' '.repeat(4 + (index % 9))}${index}`).join('\n')
  const { root } = sanitizeMindMapTree(parseMermaidMindmap(`mindmap\n  root\n${long}`))
  expect(countDescendants(root)).toBe(150)
  const shapes = 'mindmap\n  Plants\n    a))Roots((\n    ::icon(fa fa-book)\n    )roots in water('
  expect(outline(parseMermaidMindmap(shapes).root)).toEqual({ Plants: ['Roots', 'roots in water'] })
  const signs = 'mindmap\n  root(("Day: 1"))\n    ["9:00 (draft)"]\n    Plan (draft)\n    a[Text]'
  expect(outline(parseMermaidMindmap(signs).root)).toEqual({ 'Day: 1': ['9:00 (draft)', 'Plan (draft)', 'Text'] })
  expect(() => sanitizeMindMapTree({ root: node(' ') })).toThrow()
})

it('creates a valid image for any text', () => {
  const { svgContent, width, height } = buildMindMapSvg({ root: node('Central', node('A')) })
  // The width is 130 + 50 + 80 for root, gap and child, plus 40 of padding on each side. The
  // height is 36 + 80.
  expect([width, height]).toEqual([340, 116])
  expect(svgContent).toContain('viewBox="-40 -40 340 116"')
  expect(svgContent).toContain('d="M130,18 C155,18 155,18 180,18"')
  // A control character and an unpaired surrogate would each make the image invalid, so both must
  // be gone from the parsed text.
  const odd = buildMindMapSvg({ root: node('\u0001<b> & "c"\ud800'), appearance: { nodeStyle: 'minimal' } })
  const parsed = new DOMParser().parseFromString(odd.svgContent, 'image/svg+xml')
  expect(parsed.querySelector('text')?.textContent).toBe('<b> & "c"')
  // Some programs show "transparent" as black.
  expect(odd.svgContent).not.toContain('transparent')
})

it.each(['card', 'minimal'] as const)('shows long text completely in an image (%s)', (nodeStyle) => {
  // 40 wide characters, and 99 narrower ones after trimming.
  const [long, last] = ['计划'.repeat(20), 'Word '.repeat(20).trim()]
  const root = node('Root', { ...node(long, node(last)), width: 100 })
  const { svgContent, width } = buildMindMapSvg({ root, appearance: { nodeStyle } })
  const boxes = [...new DOMParser().parseFromString(svgContent, 'image/svg+xml').querySelectorAll('rect')]
  // The first box is the root, which isn't checked.
  const [, first, second] = boxes.map((box) => [Number(box.getAttribute('x')), Number(box.getAttribute('width'))])
  const [[x, room], [nextX, nextRoom]] = [first, second] as [[number, number], [number, number]]
  // Each of the 40 characters takes the full font size of 13, and 24 is the text padding of both
  // sides. The custom width of 100 must not win.
  expect(room).toBeGreaterThanOrEqual(40 * 13 + 24)
  // The next column has to start after the widened box, at the usual gap of 50.
  expect(nextX).toBe(x + room + 50)
  expect(nextRoom).toBeGreaterThan(99 * 6)
  expect(width).toBe(nextX + nextRoom + 80)
})

it('writes valid files', () => {
  // The leaf sits below a collapsed node and must still be exported.
  const root = node('root', { ...node('中文', node('leaf')), collapsed: true, note: 'why' })
  const files = unzipSync(buildXmind({ root }, 'Plans'))
  expect(Object.keys(files)).toEqual(['content.json', 'metadata.json', 'manifest.json'])
  const [sheet] = JSON.parse(new TextDecoder().decode(files['content.json']))
  expect(sheet).toMatchObject({ title: 'Plans', rootTopic: { children: { attached: [{ title: '中文' }] } } })
  expect(mindMapToMarkdown({ root })).toBe('# root\n## 中文\n  > why\n### leaf')
})

it('imports its own Markdown completely, and counts omitted lines', () => {
  let made = 0
  // Depth 8 gives 2^9 - 1 = 511 nodes. The levels reach beyond the headings, so list items are
  // covered too.
  const grow = (depth: number): MindMapNode => {
    made += 1
    const text = `${made} ${'long '.repeat(60)}end`
    const children = depth > 0 ? [grow(depth - 1), grow(depth - 1)] : []
    // This is level 6 of the tree, the first one written as list items. The indented second line
    // checks that notes keep their inner spaces.
    return { ...node(text, ...children), ...(depth === 2 && { note: 'why\n  and how' }) }
  }
  const root = grow(8)
  const simple = ({ text, note, children }: MindMapNode): unknown => [text, note, children.map(simple)]
  const { document, omittedLines } = parseMarkdownMindmap(mindMapToMarkdown({ root }))
  expect([made, omittedLines, simple(document.root)]).toEqual([511, 0, simple(root)])
  // The heading and 5010 items make 5011 nodes, 11 more than the limit of 5000.
  expect(parseMarkdownMindmap(`# Long\n${'- x\n'.repeat(5010)}`).omittedLines).toBe(11)
})

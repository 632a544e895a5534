import { syntaxTree } from '@codemirror/language'
import type { EditorView } from '@codemirror/view'
import { stripBlockMarkers } from '@/content/blockMarkers'
import { scanMarkdownHeadings } from '@/content/markdownBlocks'
import type { DocumentHeading } from '@/editor/saveContract'

/** Headings of levels 1 to 3, including underlined ones, in the part of the text that the editor has parsed. */
export function collectMarkdownOutline({ state }: Pick<EditorView, 'state'>): DocumentHeading[] {
  const headings: DocumentHeading[] = []
  syntaxTree(state).iterate({
    enter({ name, from }) {
      const level = Number(/^(?:ATX|Setext)Heading([1-6])$/.exec(name)?.[1])
      if (level <= 3) {
        const text = state.doc
          .lineAt(from)
          .text.replace(/^[ \t]{0,3}#{1,6}(?:[ \t]+|$)/, '')
          .replace(/(?:^|(?<![ \t])[ \t]+)#{1,6}[ \t]*$/, '')
          .trim()
        if (text) headings.push({ id: `h-${from}`, level, text, pos: from })
      }
      // Headings are never inside of these blocks.
      return !level && name !== 'Paragraph' && name !== 'FencedCode' && name !== 'Table'
    },
  })
  return headings
}

/** Adds deeper levels and headings in the unparsed part of the text. Block markers are removed. */
export function mergeMarkdownHeadings(editorHeadings: readonly DocumentHeading[], text: string): DocumentHeading[] {
  const headings = new Map<string, DocumentHeading>()
  function add(heading: DocumentHeading): void {
    const key = `${heading.pos}:${heading.level}`
    if (heading.text && !headings.has(key)) headings.set(key, heading)
  }
  for (const heading of editorHeadings) add({ ...heading, text: stripBlockMarkers(heading.text).trim() })
  for (const heading of scanMarkdownHeadings(text)) add(heading)
  return [...headings.values()].sort((a, b) => a.pos - b.pos)
}

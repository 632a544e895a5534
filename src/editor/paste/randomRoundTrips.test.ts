/*
 * Checks with seeded random notes that conversions keep the visible content. Each road takes a
 * document as JSON and returns one, so a single test can run them all by name. Separate tests
 * cover pages without our marker, notes that begin as Markdown, and a model's edit of one word.
 * Both sides of a comparison go through `visibleContentOf`, and the seed in the failure message
 * tells which note broke.
 */
import type { Slice } from '@tiptap/pm/model'
import { Transform } from '@tiptap/pm/transform'
import { expect, it } from 'vitest'
import { readNoteForAssistant } from '@/ai/text/passage'
import { markdownToTiptapJSON, tiptapJsonToMarkdown } from '@/content/contentFormat'
import type { RichTextDocument, RichTextNode } from '@/content/formats'
import { getInlineImageSchema } from '@/content/headlessExtensions'
import { randomMarkdown, randomRichText, visibleContentOf } from '@/content/testNotes'
import { noteToExportMarkdown } from '@/export/noteText'
import { stormSeeds } from '@/offline/testBench'
import { openEditor } from '../testEditor'

/*
 * Converts random notes in every supported way and back. Text, formatting, links, images and checkboxes must be
 * unchanged. `STORMS=500 npx vitest run randomRoundTrips` uses new random notes, and prints their seeds.
 */

const schema = getInlineImageSchema()
const seeds = stormSeeds(25)

/** Replaces a text with a model's answer. */
function answered(document: RichTextDocument, change = (text: string) => text): RichTextDocument {
  const note = schema.nodeFromJSON(document)
  const { selectedText, toSlice } = readNoteForAssistant(note, 0, note.content.size)
  const answer = toSlice(change(selectedText), 'instead')
  // The answer replaces the entire note, so whatever was lost in reading or parsing is missing
  // from the result and fails the comparison.
  return new Transform(note).replaceRange(0, note.content.size, answer as Slice).doc.toJSON()
}

/** Copies from one editor into another. `isOurs`: false removes our marker, so that it is pasted like any web page. */
function copied(document: RichTextDocument, isOurs: boolean): RichTextDocument {
  const source = openEditor(document).editor
  const { view } = source
  const { dom, text } = view.serializeForClipboard(view.state.doc.slice(0, view.state.doc.content.size))
  // ProseMirror writes `data-pm-slice` into copied HTML and reads it on paste to restore the exact
  // slice. Without it, the HTML is parsed like foreign content.
  const html = isOurs ? dom.innerHTML : dom.innerHTML.replace(/ data-pm-slice="[^"]*"/, '')
  const { editor } = openEditor({ type: 'doc', content: [{ type: 'paragraph' }] })
  const data: Record<string, string> = { 'text/html': html, 'text/plain': text }
  // The event has only what is given here: no files, and an empty string for other types, as a
  // real clipboard answers.
  const clipboardData = { files: [], getData: (type: string) => data[type] ?? '' }
  editor.view.pasteHTML(html, { clipboardData, preventDefault() {} } as unknown as ClipboardEvent)
  const pasted = editor.getJSON() as RichTextDocument
  source.destroy()
  editor.destroy()
  return pasted
}

const roads: Record<string, (document: RichTextDocument) => RichTextDocument> = {
  'to Markdown and back': (document) => markdownToTiptapJSON(tiptapJsonToMarkdown(document), schema),
  'into a file and back': (document) => {
    // The export takes a note in its stored form, so the document is passed as a JSON string.
    const { markdown } = noteToExportMarkdown({ content: JSON.stringify(document) }, null)
    return markdownToTiptapJSON(markdown, schema)
  },
  'by a model that gives it back': (document) => answered(document),
  'by copy and paste': (document) => copied(document, true),
}

it.each(Object.keys(roads))('nothing is lost or changed: %s', (road) => {
  for (const seed of seeds) {
    // The trip through the schema fills in default attributes, so that a road that adds them
    // doesn't count as a change.
    const document = schema.nodeFromJSON(randomRichText(seed)).toJSON()
    expect(visibleContentOf(roads[road]?.(document) as RichTextDocument), `seed ${seed}`).toEqual(
      visibleContentOf(document),
    )
  }
})

it('content copied from a web page is unchanged', () => {
  // A single line could be detected as code.
  const edge = Array(3).fill({ type: 'paragraph', content: [{ type: 'text', text: 'edge' }] })
  for (const seed of seeds) {
    const { content = [] } = randomRichText(seed)
    // Avoids text that a paste changes on purpose: line breaks, Markdown marks, and `-->`, which is unsafe in a title.
    const written = JSON.stringify({ type: 'doc', content: [...edge, ...content, ...edge] })
      .replaceAll('{"type":"hardBreak"}', '{"type":"text","text":" "}')
      .replace(/~~x~~|==c==|-->/g, '~')
    const document = schema.nodeFromJSON(JSON.parse(written)).toJSON()
    expect(visibleContentOf(copied(document, false)), `seed ${seed}`).toEqual(visibleContentOf(document))
  }
})

it('Markdown is unchanged after a conversion to rich text and back', () => {
  for (const seed of seeds) {
    // The first conversion is the reference. Two rich texts are compared, not two Markdown
    // strings, because the same formatting can be written in several ways.
    const document = markdownToTiptapJSON(randomMarkdown(seed), schema)
    const again = markdownToTiptapJSON(tiptapJsonToMarkdown(document), schema)
    expect(visibleContentOf(again), `seed ${seed}`).toEqual(visibleContentOf(document))
  }
})

it('if a model changes one word, nothing else changes', () => {
  for (const seed of seeds) {
    const random = randomRichText(seed)
    const lines: RichTextNode[] = []
    // Collects the nodes whose first child has text, and looks deeper only in the others.
    const look = (node: RichTextNode) => (node.content?.[0]?.text ? lines.push(node) : node.content?.forEach(look))
    look(random)
    // Spreads the choice over the seeds: seed 7 with 3 lines takes index 1. Without lines, the
    // index is NaN, `line` is undefined, and the note is compared without an edit.
    const line = lines[seed % lines.length]?.content?.[0]
    // Changes `random` in place, so it must happen before `document` is built from it.
    if (line) line.text = `Birne ${line.text}`
    const document = schema.nodeFromJSON(random).toJSON()
    // `replace` with a string changes only the first match, here as in the model's answer below.
    const expected = visibleContentOf(JSON.parse(JSON.stringify(document).replace('Birne', 'Apfel')))
    expect(visibleContentOf(answered(document, (text) => text.replace('Birne', 'Apfel'))), `seed ${seed}`).toEqual(
      expected,
    )
  }
})

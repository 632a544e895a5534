import { expect, it } from 'vitest'
import { markdownToTiptapJSON, tiptapJsonToMarkdown } from '@/content/contentFormat'
import type { RichTextDocument } from '@/content/formats'
import { getInlineImageSchema } from '@/content/headlessExtensions'
import { randomMarkdown, randomRichText, seenIn } from '@/content/randomTexts'
import { noteToExportMarkdown } from '@/export/noteText'
import { stormSeeds } from '@/offline/testBench'

/*
 * Notes by chance on each road that a text can take. A reader sees the same words, looks, links, pictures and ticks
 * afterwards. `STORMS=500 npx vitest run everyRoad` takes new ones, and prints their seeds.
 */

const schema = getInlineImageSchema()
const seeds = stormSeeds(40)

const roads: Record<string, (document: RichTextDocument) => RichTextDocument> = {
  'to Markdown and back': (document) => markdownToTiptapJSON(tiptapJsonToMarkdown(document), schema),
  'into a file and back': (document) => {
    const { markdown } = noteToExportMarkdown({ content: JSON.stringify(document) }, null)
    return markdownToTiptapJSON(markdown, schema)
  },
}

it.each(Object.keys(roads))('nothing is lost or changed %s', (road) => {
  for (const seed of seeds) {
    const document = schema.nodeFromJSON(randomRichText(seed)).toJSON()
    expect(seenIn(roads[road]?.(document) as RichTextDocument), `seed ${seed}`).toEqual(seenIn(document))
  }
})

it('Markdown says the same after it was rich text', () => {
  for (const seed of seeds) {
    const document = markdownToTiptapJSON(randomMarkdown(seed), schema)
    const again = markdownToTiptapJSON(tiptapJsonToMarkdown(document), schema)
    expect(seenIn(again), `seed ${seed}`).toEqual(seenIn(document))
  }
})

/*
 * Adds a Markdown block node for front matter, which can only begin on the very first line of the
 * text.
 */
import { tags } from '@lezer/highlight'
import type { MarkdownExtension } from '@lezer/markdown'
import { isFrontMatterKeyLine, isFrontMatterLine } from '@/content/frontMatter'

/** Supports front matter between two lines of dashes, which standard Markdown would read as a heading. */
export const frontMatter: MarkdownExtension = {
  defineNodes: [{ name: 'FrontMatter', block: true, style: tags.processingInstruction }],
  parseBlock: [
    {
      name: 'FrontMatter',
      before: 'HorizontalRule',
      parse(context, line) {
        // Requiring a key line next leaves other dashes at the start to the rule parser.
        if (context.lineStart !== 0 || !isFence(line.text) || !isFrontMatterKeyLine(context.peekLine())) return false
        // The condition does the work: nextLine advances the same line object.
        while (context.nextLine() && isFrontMatterLine(line.text)) {}
        if (isFence(line.text)) context.nextLine()
        context.addElement(context.elt('FrontMatter', 0, context.prevLineEnd()))
        return true
      },
    },
  ],
}

const isFence = (line: string) => /^---[ \t]*$/.test(line)

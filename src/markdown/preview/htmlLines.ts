import type { Html, Paragraph, Root } from 'mdast'
import { visit } from 'unist-util-visit'

const parents = ['root', 'blockquote', 'listItem', 'footnoteDefinition']
const attributes = `(?:[^<>"']|"[^"]*"|'[^']*')*`
const inlineElement = `<(?:img\\b${attributes}>|(a|b|em|i|kbd|mark|span|strong|sub|sup|u)\\b${attributes}>(?:(?!</?\\1[\\s>])[^])*</\\1>)`
const onlyInlineHtml = new RegExp(`^(?:\\s*${inlineElement})+\\s*$`, 'i')

/** Wraps lines of only inline HTML, such as images with a size, in paragraphs: they would otherwise share one row. */
export function remarkHtmlLines(): (tree: Root) => void {
  return (tree) =>
    visit(tree, 'html', (node: Html, index, parent) => {
      if (!parent || index === undefined || !parents.includes(parent.type) || !onlyInlineHtml.test(node.value)) return
      const paragraph: Paragraph = { type: 'paragraph', children: [node], position: node.position }
      parent.children[index] = paragraph
      return index + 1
    })
}

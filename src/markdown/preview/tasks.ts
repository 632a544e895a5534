import '@/editor/texts'
import type { ListItem, Root } from 'mdast'
import remarkGfm from 'remark-gfm'
import remarkParse from 'remark-parse'
import { unified } from 'unified'
import { visit } from 'unist-util-visit'
import { prepareMarkdown } from './prepareMarkdown'

export interface MarkdownTask {
  /** Where the item begins. */
  pos: number
  /** The character between the brackets. */
  mark: number
}

const parser = unified().use(remarkParse).use(remarkGfm)

/** The tasks of a text, counted as the preview draws them. */
export function findMarkdownTasks(source: string): MarkdownTask[] {
  const { text } = prepareMarkdown(source)
  const tasks: MarkdownTask[] = []
  visit(parser.parse(text) as Root, 'listItem', (item: ListItem) => {
    const pos = item.position?.start.offset
    const body = item.children[0]?.position?.start.offset
    if (typeof item.checked !== 'boolean' || pos === undefined || body === undefined) return
    const bracket = text.lastIndexOf('[', body - 1)
    if (bracket >= pos) tasks.push({ pos, mark: bracket + 1 })
  })
  return tasks
}

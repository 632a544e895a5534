import type { ListItem, Root } from 'mdast'
import remarkGfm from 'remark-gfm'
import remarkParse from 'remark-parse'
import { unified } from 'unified'
import { visit } from 'unist-util-visit'
import { prepareMarkdown } from './prepareMarkdown'
import { isDense, minSegmentedLength } from './segments'

interface MarkdownTask {
  pos: number
  /** The character between the brackets. */
  checkPos: number
}

const parser = unified().use(remarkParse).use(remarkGfm)
const marker = String.raw`(?:[-+*]|\d{1,9}[.)])(?=[ \t])`
const taskLine = new RegExp(`^([ \\t]*(?:(?:>|${marker})[ \\t]*)*?)(${marker}[ \\t]+\\[)[ xX]\\]`, 'gm')

/** The tasks of a text. Preview and source identify tasks by their index in this list. */
export function findMarkdownTasks(source: string): MarkdownTask[] {
  if (source.length >= minSegmentedLength || isDense(source)) return findTaskLines(source)
  const { text } = prepareMarkdown(source)
  const tasks: MarkdownTask[] = []
  visit(parser.parse(text) as Root, 'listItem', (item: ListItem) => {
    const pos = item.position?.start.offset
    const contentStart = item.children[0]?.position?.start.offset
    if (typeof item.checked !== 'boolean' || pos === undefined || contentStart === undefined) return
    const bracket = text.lastIndexOf('[', contentStart - 1)
    if (bracket >= pos) tasks.push({ pos, checkPos: bracket + 1 })
  })
  return tasks
}

/** Finds tasks by lines, including those in code. Used for long texts, because parsing them takes seconds. */
function findTaskLines(source: string): MarkdownTask[] {
  return Array.from(source.matchAll(taskLine), ({ index, 1: before = '', 2: opening = '' }) => {
    const pos = index + before.length
    return { pos, checkPos: pos + opening.length }
  })
}

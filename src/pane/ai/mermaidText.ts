import { removeReasoningBlocks } from '@/ai/text/answers'

/** A node with an optional id and a name in brackets. Ids are ASCII: "会议(草稿)" is a name as a whole. */
const nodeWithBrackets = /^(\s*[\w-]*)(\(\(|\(|\[|\{\{)(.+?)(\)\)|\)|\]|\}\})\s*$/

/** Extracts the Mermaid source from a model's answer. Returns '' if there is none. */
export function cleanMermaid(answer: string): string {
  const text = removeReasoningBlocks(answer)
  const mindMap = /^[ \t]*mindmap\b[\s\S]*/m.exec(text)?.[0]
  const source = mindMap ?? /^[ \t]*flowchart\s+TD[\s\S]*/m.exec(text)?.[0] ?? ''
  const [diagramSource = ''] = source.split(/^\s*```/m)
  if (!mindMap) return diagramSource.trim()
  // Drops lines with icons and classes.
  const lines = diagramSource.trim().split('\n')
  return lines
    .filter((line) => !/^\s*::/.test(line))
    .map(cleanNode)
    .join('\n')
}

/** Quotes node names, since brackets in them would end the name or start another shape. */
function cleanNode(line: string, index: number): string {
  const [, start, open, name, close] = nodeWithBrackets.exec(line) ?? []
  if (name !== undefined) return `${start}${open}${quoteName(name)}${close}`
  const [indentation = ''] = /^\s*/.exec(line) ?? []
  const nodeText = line.slice(indentation.length).trim()
  const text = index === 0 ? nodeText : quoteName(nodeText)
  return indentation + (text.startsWith('"') || text !== nodeText ? `[${text}]` : text)
}

function quoteName(name: string): string {
  const text = name.trim().replace(/^"(.*)"$/, '$1')
  return /[()[\]{}:|"]/.test(text) ? `"${text.replaceAll('"', "'")}"` : text
}

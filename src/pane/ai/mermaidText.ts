import { removeReasoningBlocks } from '@/ai/text/answers'

/** A node with an optional id and a name in brackets. Ids are ASCII: "会议(草稿)" has none and is a name as a whole. */
const shaped = /^(\s*[\w-]*)(\(\(|\(|\[|\{\{)(.+?)(\)\)|\)|\]|\}\})\s*$/

/** Extracts the Mermaid source from a model's answer. Returns '' if there is none. */
export function cleanMermaid(answer: string): string {
  const text = removeReasoningBlocks(answer)
  const map = /^[ \t]*mindmap\b[\s\S]*/m.exec(text)?.[0]
  const source = map ?? /^[ \t]*flowchart\s+TD[\s\S]*/m.exec(text)?.[0] ?? ''
  const [bare = ''] = source.split(/^\s*```/m)
  if (!map) return bare.trim()
  // Drops lines with icons and classes.
  const lines = bare.trim().split('\n')
  return lines
    .filter((line) => !/^\s*::/.test(line))
    .map(cleanNode)
    .join('\n')
}

/** Quotes node names, since brackets in them would end the name or start another shape. */
function cleanNode(line: string, index: number): string {
  const [, start, open, name, close] = shaped.exec(line) ?? []
  if (name !== undefined) return `${start}${open}${quoted(name)}${close}`
  const [indentation = ''] = /^\s*/.exec(line) ?? []
  const bare = line.slice(indentation.length).trim()
  const text = index === 0 ? bare : quoted(bare)
  return indentation + (text.startsWith('"') || text !== bare ? `[${text}]` : text)
}

function quoted(name: string): string {
  const text = name.trim().replace(/^"(.*)"$/, '$1')
  return /[()[\]{}:|"]/.test(text) ? `"${text.replaceAll('"', "'")}"` : text
}

import { removeReasoningBlocks } from '@/ai/text/answers'

/** The source of the diagram alone, whatever the model said around it. Empty: there is none. */
export function cleanMermaid(answer: string): string {
  const text = removeReasoningBlocks(answer)
  const map = /^[ \t]*mindmap\b[\s\S]*/m.exec(text)?.[0]
  const source = map ?? /^[ \t]*flowchart\s+TD[\s\S]*/m.exec(text)?.[0] ?? ''
  const [bare = ''] = source.split(/^\s*```/m)
  return map ? bare.trim().split('\n').map(cleanNode).join('\n') : bare.trim()
}

const shaped = /^(\s*[^\s()[\]{}]*)(\(\(|\(|\[|\{\{)(.+?)(\)\)|\)|\]|\}\})\s*$/

/** Marks inside a name would end it, or begin another shape. */
function cleanNode(line: string): string {
  const [, start, open, name, close] = shaped.exec(line) ?? []
  if (name !== undefined) return `${start}${open}${withoutMarks(name)}${close}`
  const [indentation = ''] = /^\s*/.exec(line) ?? []
  return indentation + withoutMarks(line.slice(indentation.length))
}

const withoutMarks = (name: string) =>
  name
    .replace(/[()[\]{}:|"]/g, ' ')
    .replace(/ {2,}/g, ' ')
    .trim()

import { normalizeFormulaDelimiters } from '@/content/bracketFormulas'

const reasoningTags = 'think|reasoning|思考|推理'
const answerLabel = '(?:最终答案|最终标题|标题|答案|Final|Answer|Result)\\s*[:：]'
const closedBlock = new RegExp(`<\\s*(${reasoningTags})(?:\\s[^>]*)?>[\\s\\S]*?<\\s*/\\s*\\1\\s*>`, 'gi')
const unclosedBlock = new RegExp(`<\\s*(?:${reasoningTags})(?:\\s[^>]*)?>[\\s\\S]*?(?=${answerLabel}|$)`, 'gi')
const strayEndTag = new RegExp(`<\\s*/\\s*(?:${reasoningTags})\\s*>`, 'gi')
/** The name must be the language of the fence; ordinary code may start with the same word. */
const fencedBlock = new RegExp(`\`\`\`[ \\t]*(?:${reasoningTags})(?=\\s)[\\s\\S]*?\`\`\``, 'gi')
const reasoningSection = new RegExp(
  `(?:^|\\n\\s*)(?:思考过程|推理过程|分析过程)\\s*[:：][\\s\\S]*?(?=(?:\\n\\s*)?${answerLabel})`,
  'gi',
)

const leadingBlocks = new RegExp(`^(?:\\s*(?:${closedBlock.source}|${fencedBlock.source}))+`, 'i')

const reasoningLines = [
  /^(?:思考|推理|分析)过程/,
  /^首先[，,].*(?:用户|我需要|我们需要|要求)/,
  /^用户(?:要求|想要|希望|需要)/,
  /^我(?:需要|会|应该|将|先|可以)/,
  /^我们(?:需要|可以|应该|先)/,
  /^接下来[，,]/,
  /^根据(?:用户|提供的|以上)/,
  /标题长度在\s*20\s*字以内/,
  /只返回标题文本/,
  /不要加引号或其他标点/,
]

const answerLabelAtLineStart = new RegExp(`(?:^|\\n)\\s*${answerLabel}\\s*`, 'gi')

/**
 * Removes reasoning at the beginning of an answer and empty lines at both ends. Further down, the same tags are part of
 * the text. Formulas are converted to the syntax of notes. Use this for texts that are shown or inserted.
 */
export function removeReasoningBlocks(reply: string | null | undefined): string {
  const text = normalizeLines(reply)
    .replace(leadingBlocks, '')
    .replace(/^(?:[ \t]*\n)+/, '')
    .replace(/\s+$/, '')
  return normalizeFormulaDelimiters(text)
}

const normalizeLines = (reply: string | null | undefined) => (reply ?? '').replace(/^\ufeff/, '').replace(/\r\n/g, '\n')

/** For short answers such as titles and tags: also removes lines about the task itself. */
export function stripReasoning(reply: string | null | undefined): string {
  return removeAllBlocks(reply)
    .replace(reasoningSection, '\n')
    .split('\n')
    .filter((line) => !isReasoningLine(line))
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** Whether a line is about the task instead of being part of the answer. */
function isReasoningLine(line: string): boolean {
  const text = line.trim()
  return reasoningLines.some((rule) => rule.test(text))
}

function removeAllBlocks(reply: string | null | undefined): string {
  return normalizeLines(reply)
    .replace(closedBlock, '')
    .replace(unclosedBlock, '')
    .replace(strayEndTag, '')
    .replace(fencedBlock, '')
}

/** The text after the last "Answer:", or the whole text. Only for short plain answers, because formatting is lost. */
export function extractFinalAnswer(reply: string | null | undefined): string {
  const text = stripReasoning(reply)
  const final = text.split(answerLabelAtLineStart).at(-1)
  return stripReasoning(final)
    .replace(/^[ \t]*[-*•][ \t]*/gm, '')
    .trim()
}

/** Reads a title as one plain line. Some models add bold marks, heading marks or quotes. */
export function parseTitle(reply: string | null | undefined): string {
  const plain = stripReasoning(reply)
    .replace(/^[ \t]*#{1,6}[ \t]+/gm, '')
    .replace(/\*{2,3}(?=\S)(.+?)\*{2,3}/g, '$1')
    .replace(/^[ \t]*\*(?=\S)([^*\n]+)\*[ \t]*$/gm, '$1')
  const [line = ''] = extractFinalAnswer(plain).split('\n')
  return line.replace(/^["'“”‘’「」《]+|["'“”‘’「」》]+$/g, '').trim()
}

export function parseTagList(reply: string | null | undefined, max = 8): string[] {
  const text = stripReasoning(reply)
  const pieces =
    readJsonList(text) ?? text.split(/[,，、\n;；\-*•]+/).filter((piece) => !isReasoningLine(cleanTag(piece)))
  const tags = pieces.map(cleanTag).filter((tag) => tag.length >= 1 && tag.length <= 20)
  return [...new Set(tags)].slice(0, max)
}

function readJsonList(text: string): string[] | null {
  const start = text.indexOf('[')
  const end = text.indexOf(']', start)
  if (start === -1 || end === -1) return null
  try {
    const list: unknown = JSON.parse(text.slice(start, end + 1))
    return Array.isArray(list) ? list.filter((item) => typeof item === 'string') : null
  } catch {
    return null
  }
}

/** Removes list numbers, "#" and quotation marks from a tag. "2.0" isn't a list number. */
const cleanTag = (piece: string) => piece.replace(/^(?:\s|#|["']|\d+[.、)](?!\d))+|["']?\s*$/g, '')

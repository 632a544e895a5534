import { type TextIn, t } from '@/i18n'
import {
  DEFAULT_CHUNK_TOKENS,
  estimateTokens,
  extractMarkdownHeadings,
  extractMarkdownListItems,
  normalizeWhitespace,
  splitParagraphs,
  takeLeadingParagraphs,
  truncateToTokenBudget,
} from './tokens'
import '../texts'

/*
 * Prompts created by the client. Send them with `api.aiChat`, and apply `removeReasoningBlocks` to the answer. Dialogs that
 * wait for an answer use `useAiGeneration`; `rebaseTextChanges` applies an answer to a text that was changed since.
 */

/** The actions of the writing assistant. `ask` answers a question about the note. */
export type AssistAction =
  | 'continue'
  | 'rewrite'
  | 'polish'
  | 'shorten'
  | 'expand'
  | 'fix_grammar'
  | 'translate_zh'
  | 'translate_en'
  | 'summarize'
  | 'explain'
  | 'format_markdown'
  | 'format_code'
  | 'custom'
  | 'title'
  | 'tags'
  | 'mermaid_mindmap'
  | 'ask'

interface AssistPromptRequest {
  action: AssistAction
  title?: string
  /** The text of the whole note, plain or Markdown. */
  contentText: string
  selectedText?: string
  /** At least 300; smaller values are increased. */
  maxInputTokens: number
  question?: string
}

interface TextChunk {
  index: number
  text: string
  tokens: number
}

interface AssistPromptPlan {
  promptText: string
  /** How the text was reduced: not at all, shortened, split into chunks, or to the paragraphs matching the question. */
  strategy: 'direct' | 'trimmed' | 'chunked' | 'rag'
  truncated: boolean
  notice?: string
  /** Only for "chunked". */
  chunks?: TextChunk[]
}

export const wholeTextActions: ReadonlySet<AssistAction> = new Set([
  'rewrite',
  'polish',
  'shorten',
  'expand',
  'fix_grammar',
  'format_markdown',
  'format_code',
])

const stopWords = new Set(
  (
    '这个 那个 以及 还有 然后 如果 因为 所以 但是 可以 需要 进行 一个 用户 ' +
    'the and for with this that from have your note'
  ).split(' '),
)

/** Creates a prompt that fits into one request for a note of any length. */
export function buildAssistPrompt(request: AssistPromptRequest): AssistPromptPlan {
  const { action, title, question } = request
  const content = normalizeWhitespace(request.contentText)
  const selection = normalizeWhitespace(request.selectedText)
  const budget = Math.max(300, request.maxInputTokens)
  const input = selection || content
  const fits = estimateTokens(input) <= budget
  const direct = (promptText: string): AssistPromptPlan => ({ promptText, strategy: 'direct', truncated: false })
  if (!input) return direct('')
  if (action === 'title' || action === 'tags') {
    const digest = buildTitleTagDigest(title, content, budget)
    return fits ? direct(digest) : createShortenedPlan(digest, 'trimmed', 'digested')
  }
  if (action === 'ask' && question) {
    const passages = pickRelevantParagraphs(content, question, budget)
    return fits ? direct(passages) : createShortenedPlan(passages, 'rag', 'related')
  }
  if (fits) return direct(input)
  if (action === 'summarize') {
    const chunks = chunkText(input, { maxTokensPerChunk: Math.min(budget, DEFAULT_CHUNK_TOKENS) })
    return {
      promptText: buildTitleTagDigest(title, input, budget),
      strategy: 'chunked',
      truncated: true,
      chunks,
      notice: t('aiPrompts.readInParts', { length: chunks.length }),
    }
  }
  const beginning = truncateToTokenBudget(input, budget)
  if (!selection && wholeTextActions.has(action)) {
    const chunks = chunkText(input, { maxTokensPerChunk: budget })
    return { ...createShortenedPlan(beginning, 'chunked', 'selectFirst'), chunks }
  }
  return createShortenedPlan(beginning, 'trimmed', 'beginning')
}

function createShortenedPlan(
  promptText: string,
  strategy: AssistPromptPlan['strategy'],
  notice: TextIn<'aiPrompts'>,
): AssistPromptPlan {
  return { promptText, strategy, truncated: true, notice: t(`aiPrompts.${notice}`) }
}

function buildTitleTagDigest(title: string | undefined, text: string, budget: number): string {
  const content = normalizeWhitespace(text)
  const opening = takeLeadingParagraphs(content, Math.floor(budget / 2))
  const formatList = (items: readonly string[]) => items.map((item) => `- ${item}`).join('\n')
  const sections = [
    ['当前标题：', title ?? ''],
    ['首段/开头：\n', opening],
    ['主要小标题：\n', formatList(extractMarkdownHeadings(content))],
    ['列表/要点样例：\n', formatList(extractMarkdownListItems(content))],
    ['关键词：', topKeywords(content).join('、')],
  ] as const
  const digest = sections.flatMap(([label, value]) => (value ? label + value : [])).join('\n\n')
  return truncateToTokenBudget(digest, budget)
}

/** The paragraphs that contain words of the question, in text order, or the beginning of the text. */
export function pickRelevantParagraphs(text: string, question: string, budget: number): string {
  const terms = new Set(findTerms(question))
  const scored = splitParagraphs(normalizeWhitespace(text)).map((paragraph, index) => {
    const lower = paragraph.toLowerCase()
    let score = /^#{1,4}\s/.test(paragraph) ? 2 : 0
    for (const term of terms) if (lower.includes(term)) score += term.length
    return { paragraph, index, score }
  })
  const best = scored
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score || a.index - b.index)
    .slice(0, 8)
    .sort((a, b) => a.index - b.index)
  if (best.length === 0) return takeLeadingParagraphs(text, budget)
  return truncateToTokenBudget(best.map(({ paragraph }) => paragraph).join('\n\n---\n\n'), budget)
}

function topKeywords(text: string, max = 12): string[] {
  const counts = new Map<string, number>()
  for (const term of findTerms(text)) if (!stopWords.has(term)) counts.set(term, (counts.get(term) ?? 0) + 1)
  return [...counts]
    .sort(([, a], [, b]) => b - a)
    .slice(0, max)
    .map(([term]) => term)
}

function findTerms(text: string): string[] {
  return (text.match(/[\u4e00-\u9fff]{2,6}|(?:(?!\p{Script=Han})[\p{L}\p{M}\p{N}_-]){3,}/gu) ?? [])
    .filter((term) => !/^[\d_-]/.test(term))
    .map((term) => term.toLowerCase())
}

interface ChunkOptions {
  maxTokensPerChunk?: number
  /** Also splits before headings, so that sections stay together. */
  preserveMarkdownStructure?: boolean
}

/** Splits a text at empty lines. Only paragraphs above the limit are split themselves. */
export function chunkText(
  text: string,
  { maxTokensPerChunk = DEFAULT_CHUNK_TOKENS, preserveMarkdownStructure = true }: ChunkOptions = {},
): TextChunk[] {
  const content = normalizeWhitespace(text)
  const sections = preserveMarkdownStructure ? content.split(/^(?=#{1,3}\s)/m) : [content]
  const chunks: TextChunk[] = []
  let paragraphs: string[] = []
  let tokenCount = 0
  function finishChunk(): void {
    const joined = paragraphs.join('\n\n').trim()
    if (joined) chunks.push({ index: chunks.length, text: joined, tokens: estimateTokens(joined) })
    paragraphs = []
    tokenCount = 0
  }
  for (const piece of sections.flatMap(splitParagraphs)) {
    let rest = piece
    let tokens = estimateTokens(rest)
    if (tokenCount + tokens > maxTokensPerChunk) finishChunk()
    while (tokens > maxTokensPerChunk) {
      const part = truncateToTokenBudget(rest, maxTokensPerChunk)
      paragraphs = [part]
      finishChunk()
      rest = rest.slice(part.length).trim()
      tokens = estimateTokens(rest)
    }
    if (!rest) continue
    paragraphs.push(rest)
    tokenCount += tokens
  }
  finishChunk()
  return chunks
}

import type { ContentFormat, Flag } from '@/api/records'
import type { NoteFields } from './notes/notes'
import { invalid, isUuid } from './refusal'

/** What clients send, read field by field: a wrong type is refused, an unknown field passed over. */
export type Input = Record<string, unknown>

export function inputOf(body: unknown): Input {
  return typeof body === 'object' && body !== null && !Array.isArray(body) ? (body as Input) : {}
}

export function textOf(input: Input, name: string): string | undefined {
  const value = input[name]
  if (value === undefined || value === null) return undefined
  if (typeof value !== 'string') throw invalid(`The field "${name}" must be a text.`, `字段“${name}”必须是文本`)
  return value
}

export function requiredText(input: Input, name: string, longest: number): string {
  const value = textOf(input, name)?.trim()
  if (!value) throw invalid('Please enter a name.', '请输入名称')
  if (value.length > longest) throw invalid('This name is too long.', '名称过长')
  return value
}

export function idOf(input: Input, name: string): string | undefined {
  const value = textOf(input, name)
  if (value && !isUuid(value)) throw invalid(`The field "${name}" is not an id.`, `字段“${name}”不是有效的标识`)
  return value || undefined
}

export function listOf(input: Input, name: string): Input[] {
  const value = input[name]
  if (!Array.isArray(value)) throw invalid(`The field "${name}" must be a list.`, `字段“${name}”必须是列表`)
  return value.map(inputOf)
}

export function numberOf(input: Input, name: string): number | undefined {
  const value = input[name]
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}

function flagOf(input: Input, name: string): Flag | undefined {
  const value = input[name]
  if (value === undefined || value === null) return undefined
  return value === 1 || value === true || value === '1' ? 1 : 0
}

const formats: readonly ContentFormat[] = ['tiptap-json', 'markdown', 'html']

export function noteFieldsOf(input: Input): NoteFields & { version?: number } {
  const contentFormat = textOf(input, 'contentFormat') as ContentFormat | undefined
  if (contentFormat && !formats.includes(contentFormat)) throw invalid('Unknown note format.', '未知的笔记格式')
  return {
    title: textOf(input, 'title'),
    content: textOf(input, 'content'),
    contentText: textOf(input, 'contentText'),
    contentFormat,
    notebookId: idOf(input, 'notebookId'),
    isPinned: flagOf(input, 'isPinned'),
    isFavorite: flagOf(input, 'isFavorite'),
    isLocked: flagOf(input, 'isLocked'),
    isArchived: flagOf(input, 'isArchived'),
    isTrashed: flagOf(input, 'isTrashed'),
    sortOrder: numberOf(input, 'sortOrder'),
    createdAt: timeOf(input, 'createdAt'),
    updatedAt: timeOf(input, 'updatedAt'),
    version: numberOf(input, 'version'),
  }
}

/** Imports bring times of their own, in whatever zone; what can't be read is left out. */
function timeOf(input: Input, name: string): string | undefined {
  const value = textOf(input, name)
  if (!value) return undefined
  const time = Date.parse(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/.test(value) ? `${value.replace(' ', 'T')}Z` : value)
  return Number.isNaN(time) ? undefined : new Date(time).toISOString().slice(0, 19).replace('T', ' ')
}

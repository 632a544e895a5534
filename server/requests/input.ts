import type { Flag } from '@/api/records'
import { clamp } from '@/lib/clamp'
import { sliceText } from '@/lib/sliceText'
import { invalid, isUuid } from '../refusal'

/**
 * What clients send, read field by field: `const title = textOf(inputOf(request.body), 'title')`. A wrong type is
 * refused, an unknown field passed over, null as good as missing.
 */
export type Input = Record<string, unknown>

/** Lists show them by the thousand. */
export const maxNameLength = 1000
/** Of what is no text of its own: names, addresses, codes, short notes. */
const maxFieldLength = 20_000
/** Whatever is counted has fewer, and dates and databases know what to do with it. */
const maxAsked = 1_000_000
/** Above what pages send, such as all notes of a space: a longer list is refused before anybody looks into it. */
const maxListed = 50_000
/** For what people write at length, and for what has a rule of its own: as long as the request may be. */
export const anyLength = Number.POSITIVE_INFINITY

export function inputOf(body: unknown): Input {
  if (body === undefined || body === null) return {}
  if (typeof body === 'object' && !Array.isArray(body)) return body as Input
  throw invalid('The request must be an object with named fields.', '请求内容必须是带字段名的对象')
}

export function textOf(input: Input, name: string, longest = maxFieldLength): string | undefined {
  const value = input[name]
  if (value === undefined || value === null) return undefined
  if (typeof value !== 'string') throw invalid(`The field "${name}" must be a text.`, `字段“${name}”必须是文本`)
  if (value.length > longest) throw invalid(`The field "${name}" is too long.`, `字段“${name}”过长`)
  return value
}

/** For a title or a name that comes with more, such as a note's text: that is stored, however long the name is. */
export const shortName = (name: string) => sliceText(name, 0, maxNameLength)

export function requiredText(input: Input, name: string, longest: number): string {
  const value = textOf(input, name, anyLength)?.trim()
  if (!value) throw invalid('Please enter a name.', '请输入名称')
  if (value.length > longest) throw invalid('This name is too long.', '名称过长')
  return value
}

/** Exactly as it was typed, since passwords may hold spaces. */
export function typedText(input: Input, name: string): string {
  const value = textOf(input, name, 1000)
  if (value === undefined) throw invalid(`The field "${name}" is missing.`, `缺少字段“${name}”`)
  return value
}

export function idOf(input: Input, name: string): string | undefined {
  const value = textOf(input, name)
  if (value && !isUuid(value)) throw invalid(`The field "${name}" is not an id.`, `字段“${name}”不是有效的标识`)
  return value || undefined
}

/** Of objects. */
export function listOf(input: Input, name: string, most?: number): Input[] {
  const values = valuesOf(input, name, most)
  if (!values) throw noList(name)
  return values.map(inputOf)
}

/** Of texts, such as ids: whatever is named twice counts once, or one long thing would be looked into 20,000 times. */
export function textsOf(input: Input, name: string, most?: number): string[] | undefined {
  const texts = pathOf(input, name, most)
  return texts && [...new Set(texts)]
}

/** The same where each has its place, as folders below one another. */
export function pathOf(input: Input, name: string, most?: number): string[] | undefined {
  return valuesOf(input, name, most)?.map((value) => {
    if (typeof value !== 'string' || value.length > maxFieldLength) throw noList(name)
    return value
  })
}

/** Of anything: whoever takes it looks at each value. */
export function valuesOf(input: Input, name: string, most = maxListed): unknown[] | undefined {
  const value = input[name]
  if (value === undefined || value === null) return undefined
  if (!Array.isArray(value)) throw noList(name)
  if (value.length > most) throw invalid(`The list "${name}" is too long.`, `列表“${name}”过长`)
  return value
}

const noList = (name: string) => invalid(`The field "${name}" must be a list.`, `字段“${name}”必须是列表`)

/** A text is no number, but passed over: forms send empty ones. */
export function numberOf(input: Input, name: string): number | undefined {
  const value = input[name]
  if (typeof value === 'object' && value !== null) {
    throw invalid(`The field "${name}" must be a number.`, `字段“${name}”必须是数字`)
  }
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}

/** Within bounds, whatever comes; `usual` for what is no number. Texts count, too. */
export function wholeNumberOf(input: Input, name: string, min: number, max: number, usual: number): number {
  const value = input[name]
  const number = typeof value === 'string' && value.trim() ? Number(value) : (numberOf(input, name) ?? Number.NaN)
  return Number.isFinite(number) ? clamp(Math.trunc(number), min, max) : usual
}

/** How many somebody asks for in an address, from 1 to `most`. */
export function countOf(asked: string | number | undefined, usual: number, most = maxAsked): number {
  return clamp(Math.trunc(Number(asked)) || usual, 1, most)
}

/** How many to pass over, or how long to wait: from 0. */
export function amountOf(asked: string | undefined, usual: number): number {
  const amount = Math.trunc(Number(asked || Number.NaN))
  return amount >= 0 ? Math.min(amount, maxAsked) : usual
}

export function flagOf(input: Input, name: string): Flag | undefined {
  const value = input[name]
  if (value === undefined || value === null) return undefined
  return value === 1 || value === true || value === '1' ? 1 : 0
}

export function colorOf(input: Input): string | undefined {
  const color = textOf(input, 'color')
  if (color !== undefined && !/^#[0-9a-f]{3,8}$/i.test(color)) throw invalid('This is not a colour.', '颜色格式不正确')
  return color
}

import type { Flag } from '@/api/records'
import { clamp } from '@/lib/clamp'
import { sliceText } from '@/lib/sliceText'
import { invalid, isUuid } from '../httpError'

/**
 * A request body with unvalidated fields. Read each with a function of this file: `textOf(input, 'title')`. Wrong types
 * throw 400, unknown fields are ignored, null counts as missing.
 */
export type Input = Record<string, unknown>

/** Characters. Names are short because lists contain thousands of them. */
export const maxNameLength = 1000
/** Characters of a field, unless the caller sets another limit. */
const maxFieldLength = 20_000
/** Upper bound for counts and durations in queries, which dates and SQL can handle. */
const maxCount = 1_000_000
/** Entries of a list. Pages send fewer, even for all notes of a space. */
const maxListLength = 50_000
/** For long texts, and for fields that the caller checks itself. Only the size of the request limits them. */
export const anyLength = Number.POSITIVE_INFINITY

export function inputOf(body: unknown): Input {
  if (body === undefined || body === null) return {}
  if (typeof body === 'object' && !Array.isArray(body)) return body as Input
  throw invalid('The request must be an object with named fields.', '请求内容必须是带字段名的对象')
}

export function textOf(input: Input, name: string, maxLength = maxFieldLength): string | undefined {
  const value = input[name]
  if (value === undefined || value === null) return undefined
  if (typeof value !== 'string') throw invalid(`The field "${name}" must be a text.`, `字段“${name}”必须是文本`)
  if (value.length > maxLength) throw invalid(`The field "${name}" is too long.`, `字段“${name}”过长`)
  return value
}

/** Truncates a name. For requests that shouldn't fail because of it, such as a note with a very long title. */
export const shortName = (name: string) => sliceText(name, 0, maxNameLength)

export function requiredText(input: Input, name: string, maxLength: number): string {
  const value = textOf(input, name, anyLength)?.trim()
  if (!value) throw invalid('Please enter a name.', '请输入名称')
  if (value.length > maxLength) throw invalid('This name is too long.', '名称过长')
  return value
}

/** A required field that isn't trimmed, since passwords may contain spaces. */
export function untrimmedText(input: Input, name: string): string {
  const value = textOf(input, name, 1000)
  if (value === undefined) throw invalid(`The field "${name}" is missing.`, `缺少字段“${name}”`)
  return value
}

export function idOf(input: Input, name: string): string | undefined {
  const value = textOf(input, name)
  if (value && !isUuid(value)) throw invalid(`The field "${name}" is not an id.`, `字段“${name}”不是有效的标识`)
  return value || undefined
}

export function listOf(input: Input, name: string, max?: number): Input[] {
  const values = valuesOf(input, name, max)
  if (!values) throw noList(name)
  return values.map(inputOf)
}

/** A list of texts, such as ids, without duplicates: repeating one id would multiply the work. */
export function textsOf(input: Input, name: string, max?: number): string[] | undefined {
  const texts = textListOf(input, name, max)
  return texts && [...new Set(texts)]
}

/** A list of texts that keeps duplicates, such as a path of folder names. */
export function textListOf(input: Input, name: string, max?: number): string[] | undefined {
  return valuesOf(input, name, max)?.map((value) => {
    if (typeof value !== 'string' || value.length > maxFieldLength) throw noList(name)
    return value
  })
}

/** A list whose values the caller must validate. */
export function valuesOf(input: Input, name: string, max = maxListLength): unknown[] | undefined {
  const value = input[name]
  if (value === undefined || value === null) return undefined
  if (!Array.isArray(value)) throw noList(name)
  if (value.length > max) throw invalid(`The list "${name}" is too long.`, `列表“${name}”过长`)
  return value
}

const noList = (name: string) => invalid(`The field "${name}" must be a list.`, `字段“${name}”必须是列表`)

/** undefined for strings, since forms send '' for an empty field. */
export function numberOf(input: Input, name: string): number | undefined {
  const value = input[name]
  if (typeof value === 'object' && value !== null) {
    throw invalid(`The field "${name}" must be a number.`, `字段“${name}”必须是数字`)
  }
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}

/** A number or numeric text, truncated and clamped to the bounds. `fallback` for other values. */
export function wholeNumberOf(input: Input, name: string, min: number, max: number, fallback: number): number {
  const value = input[name]
  const number = typeof value === 'string' && value.trim() ? Number(value) : (numberOf(input, name) ?? Number.NaN)
  return Number.isFinite(number) ? clamp(Math.trunc(number), min, max) : fallback
}

/** A count in a query string, clamped to 1 … `max`. */
export function countOf(value: string | number | undefined, fallback: number, max = maxCount): number {
  return clamp(Math.trunc(Number(value)) || fallback, 1, max)
}

/** An offset or duration in a query string, from 0. */
export function amountOf(value: string | undefined, fallback: number): number {
  const amount = Math.trunc(Number(value || Number.NaN))
  return amount >= 0 ? Math.min(amount, maxCount) : fallback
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

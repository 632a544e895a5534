import { shortName } from '../requests/input'

/* Reads JSON of other programs, in which any field may be missing or have the wrong type. */

export type Json = Record<string, unknown>

export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : typeof value === 'number' ? String(value) : ''
}

/** For short values such as names, numbers and paths. Longer ones are cut. */
export const shortTextOf = (value: unknown) => shortName(textOf(value))

export function listOf(value: unknown): Json[] {
  return Array.isArray(value) ? value.filter((entry): entry is Json => entry !== null && typeof entry === 'object') : []
}

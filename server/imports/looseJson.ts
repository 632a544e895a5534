import { shortName } from '../requests/input'

/* What other programs have written: a field may hold anything, and none is missed. */

export type Json = Record<string, unknown>

export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : typeof value === 'number' ? String(value) : ''
}

/** Of what is no text to read: a name, a number, a path. */
export const nameIn = (value: unknown) => shortName(textOf(value))

export function listOf(value: unknown): Json[] {
  return Array.isArray(value) ? value.filter((entry): entry is Json => entry !== null && typeof entry === 'object') : []
}

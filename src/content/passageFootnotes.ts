import { findCodeRanges } from './codeRanges'

/* Renumbers the footnotes of a passage, which is text inserted into a note, since both may start at 1. */

export interface FootnoteUse {
  defined: Set<string>
  referred: Set<string>
}

/**
 * Returns new numbers for footnotes of the passage that conflict with the note. Definitions that a reference in the note
 * is waiting for keep theirs.
 */
export function findConflictingNumbers(passage: FootnoteUse, note: FootnoteUse): Map<string, string> {
  const taken = new Set([passage, note].flatMap(({ defined, referred }) => [...defined, ...referred]))
  const conflicting = [...passage.defined].filter(
    (identifier) => note.defined.has(identifier) || (note.referred.has(identifier) && passage.referred.has(identifier)),
  )
  return new Map(conflicting.map((identifier) => [identifier, nextNumber(taken)]))
}

/** Returns the first free number, and adds it to `taken`. */
export function nextNumber(taken: Set<string>): string {
  let number = 1
  while (taken.has(String(number))) number += 1
  taken.add(String(number))
  return String(number)
}

const footnote = /(?:^([ \t>]*)|)\[\^([^\]\s]+)\](:)?/gm

/** Renumbers the footnotes of a Markdown passage for insertion into a note. */
export function renumberPassage(passage: string, readNote: () => string): string {
  const own = readUse(passage)
  if (own.defined.size === 0) return passage
  return renameInMarkdown(passage, findConflictingNumbers(own, readUse(readNote())))
}

export function renameInMarkdown(text: string, names: ReadonlyMap<string, string>): string {
  return replaceFootnotes(text, (identifier) => {
    const name = names.get(identifier) ?? names.get(identifier.toLowerCase())
    return name ? `[^${name}]` : undefined
  })
}

/** Replaces references inside a footnote with their displayed numbers. */
export function showFootnoteNumbers(content: string, numberOf: (identifier: string) => number | undefined): string {
  return replaceFootnotes(content, (identifier) => {
    const number = numberOf(identifier)
    return number ? `\\[${number}]` : undefined
  })
}

function replaceFootnotes(text: string, write: (identifier: string) => string | undefined): string {
  if (!text.includes('[^')) return text
  const code = findCodeRanges(text)
  return text.replace(footnote, (whole, _start, identifier: string, _colon, index: number) => {
    const isCode = code.some(({ from, to }) => from <= index && index < to)
    const written = isCode ? undefined : write(identifier)
    return written === undefined ? whole : whole.replace(`[^${identifier}]`, () => written)
  })
}

function readUse(text: string): FootnoteUse {
  const use: FootnoteUse = { defined: new Set(), referred: new Set() }
  if (!text.includes('[^')) return use
  const code = findCodeRanges(text)
  for (const { 1: start, 2: identifier = '', 3: colon, index } of text.matchAll(footnote)) {
    if (code.some(({ from, to }) => from <= index && index < to)) continue
    const isDefinition = start !== undefined && colon !== undefined
    use[isDefinition ? 'defined' : 'referred'].add(identifier.toLowerCase())
  }
  return use
}

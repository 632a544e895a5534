import { findCodeRanges } from './codeRanges'

/* Footnotes of a passage that comes into a note: both may number theirs from 1. */

export interface FootnoteUse {
  defined: Set<string>
  referred: Set<string>
}

/** New numbers for those of the passage that would take over one of the note. Notes for references that lack theirs keep them. */
export function findClashes(passage: FootnoteUse, note: FootnoteUse): Map<string, string> {
  const taken = new Set([passage, note].flatMap(({ defined, referred }) => [...defined, ...referred]))
  const clashing = [...passage.defined].filter(
    (identifier) => note.defined.has(identifier) || (note.referred.has(identifier) && passage.referred.has(identifier)),
  )
  return new Map(clashing.map((identifier) => [identifier, nextNumber(taken)]))
}

/** The first that is free, and taken from now on. */
export function nextNumber(taken: Set<string>): string {
  let number = 1
  while (taken.has(String(number))) number += 1
  taken.add(String(number))
  return String(number)
}

const footnote = /(?:^([ \t>]*)|)\[\^([^\]\s]+)\](:)?/gm

/** A Markdown passage whose footnotes are numbered on from those of the note. */
export function numberPassage(passage: string, readNote: () => string): string {
  const own = readUse(passage)
  if (own.defined.size === 0) return passage
  return renameInMarkdown(passage, findClashes(own, readUse(readNote())))
}

/** The same text with other numbers for its footnotes. */
export function renameInMarkdown(text: string, names: ReadonlyMap<string, string>): string {
  return replaceFootnotes(text, (identifier) => {
    const name = names.get(identifier) ?? names.get(identifier.toLowerCase())
    return name ? `[^${name}]` : undefined
  })
}

/** What a footnote says, with the numbers that readers see of those that it refers to. */
export function showNumbers(content: string, numberOf: (identifier: string) => number | undefined): string {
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

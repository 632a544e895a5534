/*
 * Scans Markdown for `[^id]` marks outside code and rewrites those that get a new name.
 * `renumberPassage` collects the identifiers of passage and note, has a free number picked for
 * each clash, and hands the map to the replacement that `renameInMarkdown` and
 * `showFootnoteNumbers` share. Reading and replacing use one pattern, so both find the same marks.
 */
import { findCodeRanges } from './codeRanges'

/* Renumbers the footnotes of a passage, which is text inserted into a note, since both may start at 1. */

export interface FootnoteIds {
  defined: Set<string>
  referenced: Set<string>
}

/** Returns new numbers by old ones. Definitions that a reference in the note is waiting for keep theirs. */
export function findConflictingNumbers(passage: FootnoteIds, note: FootnoteIds): Map<string, string> {
  // Holds the numbers of both texts, since a new number must not meet one that the passage keeps.
  const usedNumbers = new Set([passage, note].flatMap(({ defined, referenced }) => [...defined, ...referenced]))
  const conflicting = [...passage.defined].filter(
    (identifier) =>
      note.defined.has(identifier) || (note.referenced.has(identifier) && passage.referenced.has(identifier)),
  )
  return new Map(conflicting.map((identifier) => [identifier, takeNextNumber(usedNumbers)]))
}

/** Returns the first free number, and adds it to `usedNumbers`. */
export function takeNextNumber(usedNumbers: Set<string>): string {
  let number = 1
  while (usedNumbers.has(String(number))) number += 1
  usedNumbers.add(String(number))
  return String(number)
}

/**
 * The first group is undefined away from a line start, and a string, maybe empty, at one. Together
 * with the colon this tells a definition, even an indented or quoted one, from a reference before
 * a colon.
 */
const footnote = /(?:^([ \t>]*)|)\[\^([^\]\s]+)\](:)?/gm

export function renumberPassage(passage: string, readNote: () => string): string {
  const identifiers = readIdentifiers(passage)
  // Without definitions nothing can clash, so the note isn't even read.
  if (identifiers.defined.size === 0) return passage
  return renameInMarkdown(passage, findConflictingNumbers(identifiers, readIdentifiers(readNote())))
}

export function renameInMarkdown(text: string, names: ReadonlyMap<string, string>): string {
  return replaceFootnotes(text, (identifier) => {
    // Identifiers are collected in lower case, so a mark written `[^Ab]` is found by its second
    // lookup.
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

function replaceFootnotes(text: string, replace: (identifier: string) => string | undefined): string {
  if (!text.includes('[^')) return text
  const code = findCodeRanges(text)
  return text.replace(footnote, (whole, _start, identifier: string, _colon, index: number) => {
    const isCode = code.some(({ from, to }) => from <= index && index < to)
    const replacement = isCode ? undefined : replace(identifier)
    // As a function's result the replacement is taken literally, so a `$` in it has no special
    // meaning.
    return replacement === undefined ? whole : whole.replace(`[^${identifier}]`, () => replacement)
  })
}

function readIdentifiers(text: string): FootnoteIds {
  const identifiers: FootnoteIds = { defined: new Set(), referenced: new Set() }
  if (!text.includes('[^')) return identifiers
  const code = findCodeRanges(text)
  for (const { 1: start, 2: identifier = '', 3: colon, index } of text.matchAll(footnote)) {
    if (code.some(({ from, to }) => from <= index && index < to)) continue
    const isDefinition = start !== undefined && colon !== undefined
    identifiers[isDefinition ? 'defined' : 'referenced'].add(identifier.toLowerCase())
  }
  return identifiers
}

/*
 * Turns the bytes of a text file into Markdown through a table of converters keyed by kind; a kind
 * without one yields undefined. HTML passes unchanged, separated values become a table, and JSON
 * becomes a fenced block, as does a table without a header row.
 */
import { decodeText } from '@/lib/decodeText'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { parseCsv } from '@/lib/parseCsv'

/* Converts text files to Markdown, in the worker thread of `documentText.ts`. */

const converters: Readonly<Record<string, (text: string) => string>> = {
  html: (text) => text,
  csv: (text) => toMarkdownTable(text, ','),
  tsv: (text) => toMarkdownTable(text, '\t'),
  txt: normalizeText,
  md: normalizeText,
  json: (text) => toCodeBlock(normalizeText(text), 'json'),
}

export const readPlain = (kind: string, bytes: Uint8Array) => converters[kind]?.(decodeText(bytes))

/** Converts plain text to Markdown paragraphs. Escapes Markdown symbols at the beginning of lines. */
export function paragraphs(text: string): string {
  return normalizeText(text)
    .split('\n')
    .map((line) => line.trim().replace(/^(?=[#>+*-](?:\s|$))/, '\\'))
    .join('\n\n')
    .replace(/\n{3,}/g, '\n\n')
}

function normalizeText(text: string): string {
  return normalizeLineEndings(text.replace(/^\ufeff/, ''))
}

function toCodeBlock(text: string, language: string): string {
  // The fence must be longer than each run of backticks in the text, which would otherwise end the
  // block early. A run of 4 gives a fence of 5; without runs of 3 or more, it has 3.
  const longest = (text.match(/`{3,}/g) ?? []).reduce((most, run) => Math.max(most, run.length), 2)
  const fence = '`'.repeat(longest + 1)
  return `${fence}${language}\n${text.trim()}\n${fence}`
}

function toMarkdownTable(text: string, separator: string): string {
  const [header, ...rows] = parseCsv(text, separator) ?? []
  if (!header) return toCodeBlock(normalizeText(text), '')
  const width = rows.reduce((most, row) => Math.max(most, row.length), header.length)
  function toTableRow(row: readonly string[]): string {
    return `| ${Array.from({ length: width }, (_, index) => escapeCell(row[index] ?? '')).join(' | ')} |`
  }
  return [toTableRow(header), `|${' --- |'.repeat(width)}`, ...rows.map(toTableRow)].join('\n')
}

/**
 * Escapes in a single pass, so that the added backslashes aren't escaped again: a|b becomes a\|b.
 * Line breaks would end the table row.
 */
const escapeCell = (text: string) => text.trim().replace(/[\\|]/g, '\\$&').replace(/\r?\n/g, '<br>')

import { decodeText } from '@/lib/decodeText'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { parseCsv } from '@/lib/parseCsv'

/* Converts text files to Markdown, in the worker thread of `documentText.ts`. */

const plainReaders: Readonly<Record<string, (text: string) => string>> = {
  html: (text) => text,
  csv: (text) => tableOf(text, ','),
  tsv: (text) => tableOf(text, '\t'),
  txt: linesOf,
  md: linesOf,
  json: (text) => fenced(linesOf(text), 'json'),
}

export const readPlain = (kind: string, bytes: Uint8Array) => plainReaders[kind]?.(decodeText(bytes))

/** Converts plain text to Markdown paragraphs. Escapes Markdown symbols at the beginning of lines. */
export function paragraphs(text: string): string {
  return linesOf(text)
    .split('\n')
    .map((line) => line.trim().replace(/^(?=[#>+*-](?:\s|$))/, '\\'))
    .join('\n\n')
    .replace(/\n{3,}/g, '\n\n')
}

function linesOf(text: string): string {
  return normalizeLineEndings(text.replace(/^\ufeff/, ''))
}

function fenced(text: string, language: string): string {
  const longest = (text.match(/`{3,}/g) ?? []).reduce((most, run) => Math.max(most, run.length), 2)
  const fence = '`'.repeat(longest + 1)
  return `${fence}${language}\n${text.trim()}\n${fence}`
}

function tableOf(text: string, separator: string): string {
  const [header, ...rows] = parseCsv(text, separator) ?? []
  if (!header) return fenced(linesOf(text), '')
  const width = rows.reduce((most, row) => Math.max(most, row.length), header.length)
  function line(row: readonly string[]): string {
    return `| ${Array.from({ length: width }, (_, index) => cell(row[index] ?? '')).join(' | ')} |`
  }
  return [line(header), `|${' --- |'.repeat(width)}`, ...rows.map(line)].join('\n')
}

const cell = (text: string) => text.trim().replace(/[\\|]/g, '\\$&').replace(/\r?\n/g, '<br>')

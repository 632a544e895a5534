/*
 * Turns the bytes of a document into Markdown, with a reader chosen by the extension of its name.
 * Word and PDF files go through a work queue to another thread, which answers with HTML for .docx
 * and with plain text for .doc and .pdf. The other formats are decoded here, then converted,
 * fenced or laid out as a table. Both exported functions take this path, and a Refusal tells an
 * unknown kind from a failed reading.
 */
import { extname } from 'node:path'
import { decodeText } from '@/lib/decodeText'
import { readTable } from '@/lib/readTable'
import { withLineFeeds } from '@/lib/withLineFeeds'
import { convertText } from './contentWorker'
import { Refusal } from './refusal'
import { createWorkQueue } from './workQueue'

/* What documents say: for search, for notes made of them, and for models. */

type Kind = 'docx' | 'doc' | 'pdf'

/** Whoever made the file may have wanted to harm: nothing of it is read on the server's own thread. */
const read = createWorkQueue<{ kind: Kind; bytes: Uint8Array }>(new URL('./documentTextStart.mjs', import.meta.url))

const readers: Readonly<Record<string, (bytes: Uint8Array) => Promise<string>>> = {
  '.docx': async (bytes) =>
    (await convertText({ text: await readAs('docx', bytes), from: 'html', to: 'markdown' })).content,
  '.doc': async (bytes) => paragraphs(await readAs('doc', bytes)),
  '.pdf': async (bytes) => paragraphs(await readAs('pdf', bytes)),
  '.html': async (bytes) => (await convertText({ text: decodeText(bytes), from: 'html', to: 'markdown' })).content,
  '.csv': async (bytes) => tableOf(decodeText(bytes), ','),
  '.tsv': async (bytes) => tableOf(decodeText(bytes), '\t'),
  '.txt': async (bytes) => linesOf(decodeText(bytes)),
  '.md': async (bytes) => linesOf(decodeText(bytes)),
  '.json': async (bytes) => fenced(linesOf(decodeText(bytes)), 'json'),
}

/**
 * Looked up once, so each value must itself be a key of `readers`.
 */
const sameAs: Readonly<Record<string, string>> = { '.htm': '.html', '.markdown': '.md' }
export const documentExtensions: readonly string[] = [...Object.keys(readers), ...Object.keys(sameAs)]

/** What a document says, without its pictures. */
export async function documentWords(bytes: Uint8Array, filename: string): Promise<string> {
  // Drops pictures embedded as data; one that points to an address stays.
  return (await documentMarkdown(bytes, filename)).replace(/!\[[^\]]*\]\(data:[^)]*\)/g, '')
}

/** A document as Markdown. Pictures of Word files stand in it as data. */
export async function documentMarkdown(bytes: Uint8Array, filename: string): Promise<string> {
  const reader = readerFor(filename)
  if (!reader) {
    throw new Refusal(415, 'UNKNOWN_DOCUMENT', {
      en: 'Documents of this kind cannot be read.',
      zh: '不支持读取此类文档',
    })
  }
  try {
    // Awaited inside the `try`, since a rejected promise returned as it is would pass the `catch`
    // by.
    return (await reader(bytes)).trim()
  } catch {
    throw new Refusal(422, 'UNREADABLE_DOCUMENT', {
      en: 'This document is damaged, protected or too large to be read.',
      zh: '文档已损坏、受保护或过大，无法读取',
    })
  }
}

function readerFor(filename: string): ((bytes: Uint8Array) => Promise<string>) | undefined {
  // "Notes.HTM" gives ".htm", then the reader of ".html"; a name without extension finds none.
  const extension = extname(filename).toLowerCase()
  return readers[sameAs[extension] ?? extension]
}

const readAs = async (kind: Kind, bytes: Uint8Array) => (await read({ kind, bytes })) as string

const linesOf = (text: string) => withLineFeeds(text.replace(/^\ufeff/, ''))

/** Text that knows nothing of Markdown: what looks like a mark at a line's beginning is none. */
function paragraphs(text: string): string {
  // The backslash is set where a space or the line's end follows the mark: "- milk" becomes "\-
  // milk", while "-5" stays. Each line becomes a paragraph of its own.
  return linesOf(text)
    .split('\n')
    .map((line) => line.trim().replace(/^(?=[#>+*-](?:\s|$))/, '\\'))
    .join('\n\n')
    .replace(/\n{3,}/g, '\n\n')
}

function fenced(text: string, language: string): string {
  // Starting at 2 gives the usual three backticks. A run of four in the text gives a fence of
  // five, which the text can't close.
  const longest = (text.match(/`{3,}/g) ?? []).reduce((most, run) => Math.max(most, run.length), 2)
  const fence = '`'.repeat(longest + 1)
  return `${fence}${language}\n${text.trim()}\n${fence}`
}

function tableOf(text: string, separator: string): string {
  const [header, ...rows] = readTable(text, separator) ?? []
  if (!header) return fenced(linesOf(text), '')
  // The longest row decides: a header of two cells above a row of three gives three columns, and
  // shorter rows are filled with empty cells.
  const width = Math.max(header.length, ...rows.map((row) => row.length))
  function line(row: readonly string[]): string {
    return `| ${Array.from({ length: width }, (_, index) => cell(row[index] ?? '')).join(' | ')} |`
  }
  return [line(header), `|${' --- |'.repeat(width)}`, ...rows.map(line)].join('\n')
}

/**
 * A bare "|" would begin a new cell and a line break would end the row, so both are replaced.
 */
const cell = (text: string) => text.trim().replace(/[\\|]/g, '\\$&').replace(/\r?\n/g, '<br>')

import { extname } from 'node:path'
import { HttpError } from '../httpError'
import { convertText } from '../scheduling/contentWorker'
import { createWorkQueue } from '../scheduling/workQueue'

/* Reads documents for search, new notes and AI models. In a worker thread, since documents may be malicious. */

type Kind = 'docx' | 'doc' | 'pdf' | 'html' | 'csv' | 'tsv' | 'txt' | 'md' | 'json'

/** Milliseconds. A thousand pages take a few seconds. Other documents wait meanwhile. */
const readTimeout = 20_000
const readInWorker = createWorkQueue<{ kind: Kind; path: string }>(
  new URL('./documentTextStart.mjs', import.meta.url),
  readTimeout,
)

const kinds: Readonly<Record<string, Kind>> = {
  '.docx': 'docx',
  '.doc': 'doc',
  '.pdf': 'pdf',
  '.html': 'html',
  '.htm': 'html',
  '.csv': 'csv',
  '.tsv': 'tsv',
  '.txt': 'txt',
  '.md': 'md',
  '.markdown': 'md',
  '.json': 'json',
}

export const documentExtensions: readonly string[] = Object.keys(kinds)

/** The document as Markdown without pictures. */
export async function readDocumentText(path: string, filename: string): Promise<string> {
  return (await readDocumentMarkdown(path, filename)).replace(/!\[[^\]]*\]\(data:[^)]*\)/g, '')
}

/** The document as Markdown. Pictures of Word files are included as data URLs. */
export async function readDocumentMarkdown(path: string, filename: string): Promise<string> {
  const kind = kinds[extname(filename).toLowerCase()]
  if (!kind) {
    throw new HttpError(415, 'UNKNOWN_DOCUMENT', {
      en: 'This type of document is not supported.',
      zh: '不支持读取此类文档',
    })
  }
  try {
    const text = (await readInWorker({ kind, path })) as string
    const isHtml = kind === 'docx' || kind === 'html'
    return (isHtml ? (await convertText({ text, from: 'html', to: 'markdown' })).content : text).trim()
  } catch {
    throw new HttpError(422, 'UNREADABLE_DOCUMENT', {
      en: 'This document is damaged, protected or too large to be read.',
      zh: '文档已损坏、受保护或过大，无法读取',
    })
  }
}

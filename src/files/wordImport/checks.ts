import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { formatWordImportSize, WORD_IMPORT_LIMITS } from '../word/docxArchive'
import { isDocxName } from '../word/docxFile'
import { type DocxImportError, importError } from './importError'
import './texts'

const minContentLength = 10

/** Checks the name and size of a file before it is read. Returns null if they are valid. */
export function checkWordImportFile(file: Pick<File, 'name' | 'size'>): DocxImportError | null {
  if (!isDocxName(file.name)) return importError('DOCX_INVALID', 'unsupported')
  const limit = WORD_IMPORT_LIMITS.maxFileBytes
  if (file.size <= limit) return null
  return importError('DOCX_INVALID', 'tooLarge', {
    size: formatWordImportSize(file.size),
    limit: formatWordImportSize(limit),
  })
}

type ComparedNote = Pick<Note, 'id' | 'content' | 'contentText' | 'contentFormat' | 'version'>

/** Compares a saved note with what was sent. Returns a description of the difference, or null. */
export function verifySavedWordImport(
  sent: Omit<ComparedNote, 'content'>,
  saved: ComparedNote,
  urls: readonly string[],
): string | null {
  if (saved.id !== sent.id) return t('wordImport.checks.id')
  if (saved.contentFormat !== sent.contentFormat) return t('wordImport.checks.format')
  if (!isAtLeast(saved.version, sent.version)) return t('wordImport.checks.version')
  if ((saved.content ?? '').length < minContentLength) return t('wordImport.checks.short')
  if (removeWhitespace(saved.contentText) !== removeWhitespace(sent.contentText)) return t('wordImport.checks.text')
  // Collects all URLs in one pass, since a long text may have hundreds of images.
  const referencedUrls = new Set(saved.content.match(/\/api\/attachments\/[0-9a-f-]{36}/gi))
  const missing = urls.find((url) => !referencedUrls.has(url) && !saved.content.includes(url))
  return missing === undefined ? null : t('wordImport.checks.picture', { url: missing })
}

const removeWhitespace = (text: string | undefined) => (text ?? '').replace(/\s+/g, '')

/** Compares the reloaded note with the saved one. Returns a description of the difference, or null. */
export function verifyReloadedWordImport(saved: ComparedNote, reloaded: ComparedNote): string | null {
  if (reloaded.id !== saved.id) return t('wordImport.checks.id')
  if (reloaded.contentFormat !== saved.contentFormat) return t('wordImport.checks.format')
  if (reloaded.content !== saved.content) return t('wordImport.checks.reloadedContent')
  if (reloaded.contentText !== saved.contentText) return t('wordImport.checks.reloadedText')
  return isAtLeast(reloaded.version, saved.version) ? null : t('wordImport.checks.reloadedVersion')
}

const isAtLeast = (version: unknown, minimum: number) => Number.isFinite(version) && (version as number) >= minimum

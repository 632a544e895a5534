/*
 * Creates the errors of a Word import, which pair a code for the program with a message for the
 * user. `importError` builds one from a translation key, and `toImportError` wraps whatever else
 * was thrown, so that callers deal with a single type.
 */
import { type TextIn, t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import './texts'

type WordImportCode =
  | 'DOCX_INVALID'
  | 'DOCX_UNSAFE'
  | 'DOCX_EMPTY'
  | 'DOCX_PARSE_FAILED'
  | 'DOCX_HTML_TOO_LARGE'
  | 'DOCX_TEXT_TOO_LARGE'
  | 'DOCX_CONTENT_TOO_LARGE'
  | 'DOCX_CONVERT_FAILED'
  | 'ATTACHMENT_UPLOAD_FAILED'
  | 'SAVE_CONFLICT'
  | 'SAVE_PAYLOAD_TOO_LARGE'
  | 'SAVE_FAILED'
  | 'SAVE_TIMEOUT'
  | 'SAVE_INTEGRITY_FAILED'
  | 'VERIFY_FAILED'
  | 'IMPORT_CANCELLED'

/** What a failed import could not delete from the server. */
export interface ImportLeftovers {
  noteId: string
  title: string
  /** "gone": the note was deleted, only images are left. */
  note: 'there' | 'trashed' | 'gone'
  attachmentIds: string[]
}

/** An error whose message is shown to the user. */
export class DocxImportError extends Error {
  override readonly name = 'DocxImportError'
  /**
   * Not a constructor parameter, so it is assigned to an existing error.
   */
  leftovers?: ImportLeftovers

  constructor(
    readonly code: WordImportCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

export function importError(
  code: WordImportCode,
  key: TextIn<'wordImport.errors'>,
  values: Record<string, string | number> = {},
): DocxImportError {
  return new DocxImportError(code, t(`wordImport.errors.${key}`, values))
}

/**
 * Import errors are returned as they are, which keeps their code and leftovers. Others get the
 * code `SAVE_FAILED`, with the original as the cause and a general text if their message is empty.
 */
export function toImportError(error: unknown): DocxImportError {
  if (error instanceof DocxImportError) return error
  const message = messageOf(error, String(error ?? ''))
  return new DocxImportError('SAVE_FAILED', message || t('wordImport.says.failed'), { cause: error })
}

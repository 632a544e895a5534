/*
 * Connects code that wants a note exported as an image with the dialog that does it. A request is
 * announced as an event with an id, and its promise stays open until someone settles that id.
 * Whoever handles the event must therefore settle it, also on cancel.
 */
import { announce } from '@/lib/events'
import { parseServerDate } from '@/lib/serverTime'
import type { PrintableNote } from '../printableNote'

export interface NoteImageExportOptions {
  format?: 'png' | 'jpg' | 'svg'
  /** "gallery" and "files" only exist on phones. */
  destination?: 'gallery' | 'files' | 'share' | 'download'
  layout?: 'auto' | 'long' | 'pages'
  theme?: 'current' | 'light' | 'dark'
  /** JPEG quality, from 0 to 1. */
  quality?: number
  /**
   * Limited to between 1 and 3, and to 2 for pages.
   */
  pixelRatio?: number
}

export interface NoteImageExportRequest {
  requestId: string
  note: PrintableNote
  options: NoteImageExportOptions
}

const pending = new Map<string, (isDone: boolean) => void>()
/**
 * Keeps ids distinct within the same millisecond.
 */
let count = 0

/** Opens the dialog for this note. Resolves to whether it was exported. */
export function requestNoteImageExport(note: PrintableNote, options: NoteImageExportOptions = {}): Promise<boolean> {
  count += 1
  const requestId = `note-image-export-${Date.now()}-${count}`
  return new Promise((resolve) => {
    // Stored before the event, so that a listener may settle at once.
    pending.set(requestId, resolve)
    announce('sorna:note-image-export-request', { requestId, note: normalizeNoteImageExportSource(note), options })
  })
}

/** Settles a request. Further calls are ignored. */
export function settleNoteImageExportRequest(requestId: string, isDone: boolean): void {
  pending.get(requestId)?.(isDone)
  pending.delete(requestId)
}

/**
 * Converts both times to ISO strings. Times that can't be parsed are left out.
 */
function normalizeNoteImageExportSource({ createdAt, updatedAt, ...rest }: PrintableNote): PrintableNote {
  const times = Object.entries({ createdAt, updatedAt }).flatMap(([name, time]) => {
    const date = parseServerDate(time)
    return date ? [[name, date.toISOString()]] : []
  })
  return { ...rest, ...Object.fromEntries(times) }
}

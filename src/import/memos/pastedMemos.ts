import script from './extraction.js?raw'
import { isMarkup } from './isMarkup'

export type MemoService = 'oppoCloud' | 'iCloud'

export interface PastedMemo {
  /** The index in the list, since ids may not be unique. */
  key: string
  id: string
  title: string
  content: string
  date: string
  folder: string
  createDate: string
  modifyDate: string
}

/** The script that users run in the browser console of the service. `parseMemos` reads its result. */
export function extractionScript(service: MemoService): string {
  const settings =
    service === 'iCloud'
      ? { name: '__icloudNotes', untitled: '备忘录 ', wantsHtml: true, hasFolders: true }
      : { name: '__oppoNotes', untitled: '便签', wantsHtml: false, hasFolders: false }
  return script.replace('(SERVICE)', () => `(${JSON.stringify(settings)})`)
}

/** Returns null if the text isn't a list of notes. Throws for invalid JSON. */
export function parseMemos(text: string, untitled: string): PastedMemo[] | null {
  const list: unknown = JSON.parse(text)
  if (!Array.isArray(list) || list.length === 0) return null
  return list.map((entry: Record<string, unknown>, index) => {
    const readField = (...names: string[]) => String(names.map((name) => entry[name]).find(Boolean) ?? '')
    const [firstLine = ''] = readField('content').split('\n')
    const text = isMarkup(readField('content')) ? firstLine.replace(/<[^>]+>/g, '') : firstLine
    return {
      key: String(index),
      id: readField('id', 'noteId') || String(Date.now() + Math.random()),
      title: readField('title') || text.slice(0, 50) || untitled,
      content: readField('content', 'text', 'body'),
      date: readField('date'),
      folder: readField('folder'),
      createDate: readField('createDate'),
      modifyDate: readField('modifyDate', 'date'),
    }
  })
}

import { parseStoredJson } from '../requests/json'
import type { Database } from '../types'

/*
 * Link extraction for migrations. Never change this code: a migration must write the same rows in every installation.
 * Notes that are saved later are read by `notes/links.ts` and `notes/listedLinks.ts`.
 */

interface StoredNote {
  id: string
  content: string
  contentText: string
  contentFormat: string
}

interface TextNode {
  text?: string
  marks?: { type: string; attrs?: { href?: unknown; rel?: unknown } }[]
  content?: TextNode[]
}

type ListedLink = [text: string, noteId: string]

const id = '([0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12})'
const anyLink = new RegExp(`(?:\\[\\[|\\]\\(<?|["'])note:${id}(?:#blk:([a-z0-9_-]+))?(?=[\\]|\\\\)>"'])`, 'gi')
const linkToNote = new RegExp(`^note:${id}$`, 'i')
const linkWithoutText = new RegExp(`\\[\\[note:${id}(?:#blk:[a-z0-9_-]+)?\\]\\]`, 'gi')
/** Maximum length in characters of the notes whose links are extracted for the note list. */
const maxContentLength = 500_000
/** Length in characters of the excerpt in the note list. */
const excerptLength = 100

/** Migration 'note links'. Also records links within code, which are removed when their note is saved again. */
export function recordNoteLinks(db: Database): void {
  const insert = db.prepare('INSERT OR IGNORE INTO note_links VALUES (?, ?, ?)')
  for (const { id, content } of readNotesWith(db, 'note:')) {
    for (const [, noteId = '', blockId = ''] of content.matchAll(anyLink)) insert.run(id, noteId.toLowerCase(), blockId)
  }
}

/** Migration 'links in lists': links in rich text that show the title of their note. */
export function recordRichTextLinks(db: Database): void {
  insertListedLinks(db, 'sorna-title-auto', ({ content, contentText }) => {
    const beginning = contentText.slice(0, excerptLength)
    try {
      return titleLinks(parseStoredJson(content)).filter(([text]) => text.trim() && beginning.includes(text))
    } catch {
      return [] // HTML, or nested too deeply
    }
  })
}

/** Migration 'Markdown links in lists'. In `contentText`, a fixed label replaces each link without its own text. */
export function recordMarkdownLinks(db: Database): void {
  insertListedLinks(db, '[[note:', ({ content, contentText, contentFormat }) => {
    if (contentFormat !== 'markdown') return []
    const beginning = contentText.slice(0, excerptLength)
    const label = beginning.includes('关联笔记') ? '关联笔记' : 'Linked note'
    const count = beginning.split(label).length - 1
    const links = count > 0 ? Array.from(withoutCode(content).matchAll(linkWithoutText)) : []
    return links.slice(0, count).map(([, noteId = '']) => [label, noteId.toLowerCase()])
  })
}

/** Also adds the notes to the change log, so that clients fetch them again. */
function insertListedLinks(db: Database, markup: string, find: (note: StoredNote) => ListedLink[]): void {
  const insert = db.prepare('INSERT OR IGNORE INTO listed_links VALUES (?, ?)')
  const logChange = db.prepare(
    'INSERT INTO note_changes (space, noteId) SELECT COALESCE(workspaceId, userId), id FROM notes WHERE id = ?',
  )
  for (const note of readNotesWith(db, markup)) {
    const links = note.content.length > maxContentLength ? [] : find(note)
    if (links.length > 0 && insert.run(note.id, JSON.stringify(links)).changes > 0) logChange.run(note.id)
  }
}

/** Notes whose content contains `markup`. Reads one at a time, since all together may exceed the memory. */
function* readNotesWith(db: Database, markup: string): Generator<StoredNote> {
  const read = db.prepare('SELECT id, content, contentText, contentFormat FROM notes WHERE id = ?')
  const ids = db.prepare('SELECT id FROM notes WHERE instr(content, ?) > 0').pluck().all(markup)
  for (const id of ids) yield read.get(id) as StoredNote
}

/** Merges adjacent nodes with the same link: partly bold link text consists of several nodes. */
function titleLinks({ content = [] }: TextNode): ListedLink[] {
  const links: ListedLink[] = []
  let previous: unknown
  for (const child of content) {
    const { href, rel } = child.marks?.find(({ type }) => type === 'link')?.attrs ?? {}
    const noteId = linkToNote.exec(String(href))?.[1]
    const isTitle = noteId && /(?:^|\s)sorna-title-auto(?:\s|$)/.test(String(rel))
    const last = links.at(-1)
    if (isTitle && last && href === previous) last[0] += child.text ?? ''
    else if (isTitle) links.push([child.text ?? '', noteId.toLowerCase()])
    else links.push(...titleLinks(child))
    previous = isTitle ? href : undefined
  }
  return links
}

/** Removes code blocks and inline code. After splitting at the fences, every second part is code. */
const withoutCode = (markdown: string) =>
  markdown
    .split(/^[ \t>*+-]*(?:`{3}|~{3}).*$/m)
    .filter((_, index) => index % 2 === 0)
    .join('\n')
    .replace(/`[^`\n]+`/g, '')

/*
 * Compares three things that should agree: the records of attachments, the files themselves and
 * the URLs in notes. `report` only reads and lists the differences; `replaceMissing` and
 * `removeDangling` each repair one kind. The report and the removal find URLs with the same
 * `localFileIdsIn`, so what one lists the other can remove. Long reads pause regularly, because
 * the database calls block the thread.
 */
import type { Readable } from 'node:stream'
import { setImmediate as yieldToOthers } from 'node:timers/promises'
import type { AttachmentHealthReport } from '@/api/routes/admin'
import type { RichTextNode } from '@/content/formats'
import { HttpError, notFound } from '../httpError'
import type { NodeLibrary } from '../notes/nodeLibrary'
import { saveText } from '../notes/notes'
import { parseStoredJson } from '../requests/json'
import type { Services } from '../services'
import type { SignedInUser } from '../types'
import { orphanCondition } from './fileLibrary'
import { fileUrlPattern } from './fileUses'

interface StoredFile {
  id: string
  noteId: string | null
  filename: string
  size: number
}

/** Notes that are read at once. */
const notesPerTurn = 50
/**
 * Characters before a file's path in which the start of its address is looked for.
 */
const maxAddressLength = 500

/** Finds and repairs records without a file, and references in notes without a record. */
export function createFileHealth({ db, files, transaction }: Services, library: NodeLibrary) {
  const findUses = db.prepare(
    'SELECT notes.id, notes.title FROM file_uses JOIN notes ON notes.id = noteId WHERE attachmentId = ?',
  )

  async function report(graceHours: number, hosts: ReadonlySet<string>): Promise<AttachmentHealthReport> {
    const rows = db.prepare('SELECT id, noteId, filename, size FROM attachments').all() as StoredFile[]
    const missing: StoredFile[] = []
    let present = 0
    for (const [index, row] of rows.entries()) {
      // A failing `findSize` counts as no size, so one unreachable file is reported as missing
      // instead of ending the whole report.
      const size = (await files.sizeOf(row.id)) ?? (await files.findSize(row.id).catch(() => undefined))
      if (size !== undefined) present += 1
      else missing.push(row)
      if (index % 500 === 0) await yieldToOthers()
    }
    const danglingReferences = await findDangling(hosts)
    const orphan = orphanCondition(graceHours)
    // `SUM` over no rows is NULL, which `COALESCE` turns into 0. The values have to be in the
    // order of the placeholders in `orphan.sql`.
    const reclaimableBytes = db
      .prepare(`SELECT COALESCE(SUM(size), 0) FROM attachments WHERE ${orphan.sql}`)
      .pluck()
      .get(...orphan.values) as number
    return {
      ok: missing.length === 0 && danglingReferences.length === 0,
      checkedAt: new Date().toISOString(),
      totalAttachments: rows.length,
      totalPhysicalFiles: present,
      totalAttachmentBytes: rows.reduce((sum, { size }) => sum + size, 0),
      missingPhysicalFiles: missing.map((row) => {
        // The title is that of a note that uses the file, which needn't be the note in `noteId`.
        // It is empty if no note uses it.
        const uses = findUses.all(row.id) as { id: string; title: string }[]
        const { id, noteId, filename, size } = row
        return { id, noteId, noteTitle: uses[0]?.title ?? '', filename, size, referencedBy: uses.length }
      }),
      danglingReferences,
      // Always empty: each record has its own file.
      sharedPhysicalFiles: [],
      orphans: { reclaimableBytes },
    }
  }

  /** Finds references to files without a record. Reads notes in small portions, so that other requests can run. */
  async function findDangling(hosts: ReadonlySet<string>): Promise<AttachmentHealthReport['danglingReferences']> {
    const found: AttachmentHealthReport['danglingReferences'] = []
    const existingIds = new Set(db.prepare('SELECT id FROM attachments').pluck().all() as string[])
    // Continues after the last rowid instead of with an offset, so notes that are added or deleted
    // during a pause don't shift the next portion.
    const read = db.prepare(
      `SELECT rowid, id, title, content FROM notes WHERE rowid > ? AND instr(content, '/api/attachments/') > 0
       ORDER BY rowid LIMIT ${notesPerTurn}`,
    )
    let lastRowId = 0
    for (;;) {
      const notes = read.all(lastRowId) as { rowid: number; id: string; title: string; content: string }[]
      for (const { id: noteId, title: noteTitle, content } of notes) {
        for (const attachmentId of localFileIdsIn(content, hosts)) {
          if (!existingIds.has(attachmentId)) found.push({ attachmentId, noteId, noteTitle })
        }
      }
      // A short portion is the last: 120 notes are read as 50, 50 and 20. With exactly 100, a
      // third, empty read ends the loop.
      if (notes.length < notesPerTurn) return found
      lastRowId = notes.at(-1)?.rowid ?? lastRowId
      await yieldToOthers()
    }
  }

  /** Replaces a missing file. `mustMatch`: refuses content with another hash than the original's, or another size. */
  async function replaceMissing(
    id: string,
    content: Readable,
    { mustMatch }: { mustMatch: boolean },
  ): Promise<{ repairedRows: number; size: number }> {
    const missingFile = db.prepare('SELECT size, hash FROM attachments WHERE id = ?').get(id) as
      | { size: number; hash: string | null }
      | undefined
    if (!missingFile) throw notFound()
    // Size and hash are known only once the content has been received, so it is received first and
    // then either committed or discarded.
    const upload = await files.receive(content)
    // Records without a hash can only be compared by size.
    if (mustMatch && (missingFile.hash ? upload.hash !== missingFile.hash : upload.size !== missingFile.size)) {
      await upload.discard()
      throw new HttpError(409, 'ANOTHER_FILE', {
        en: 'This file is not the missing one.',
        zh: '所选文件与缺失的文件内容不同',
      })
    }
    await upload.commit(id)
    // The object in the bucket is missing or outdated, so the file counts as local again.
    db.prepare('DELETE FROM file_places WHERE fileId = ?').run(id)
    // Forced content may differ from the original, so the record takes over its size and hash.
    // Later comparisons then use the new content.
    db.prepare('UPDATE attachments SET size = ?, hash = ? WHERE id = ?').run(upload.size, upload.hash, id)
    return { repairedRows: 1, size: upload.size }
  }

  /** Removes references to files without a record. Each note is saved with a new version and a history entry. */
  function removeDangling(
    user: SignedInUser,
    attachmentIds: readonly string[],
    noteIds: readonly string[],
    hosts: ReadonlySet<string>,
  ) {
    // The ids come from the client, so those that have a record are dropped here. Lower case
    // matches what `localFileIdsIn` returns.
    const deletedIds = new Set(
      attachmentIds
        .map((id) => id.toLowerCase())
        .filter((id) => !db.prepare('SELECT 1 FROM attachments WHERE id = ?').get(id)),
    )
    let referencesRemoved = 0
    let notesUpdated = 0
    for (const noteId of noteIds) {
      const note = library.find(noteId)
      if (!note) continue
      // Ids are distinct within a note: a picture that appears twice counts as one removed
      // reference.
      const removedIds = [...localFileIdsIn(note.content, hosts)].filter((id) => deletedIds.has(id))
      if (removedIds.length === 0) continue
      const content = withoutFiles(note.content, note.contentFormat, (text) =>
        localFileIdsIn(text, hosts).some((id) => deletedIds.has(id)),
      )
      // Saved in the name of the note's owner, on top of the version that was read. Any result but
      // "saved" leaves the note out of the counts and sends no update.
      const saved = transaction(() =>
        saveText(library, { id: note.userId }, note, { content, contentText: note.contentText }, note.version),
      )
      if (saved !== 'saved') continue
      referencesRemoved += removedIds.length
      notesUpdated += 1
      library.realtime.publishNoteUpdated(note, user)
    }
    return { referencesRemoved, notesUpdated }
  }

  return { report, replaceMissing, removeDangling }
}

/** URLs of other sorna-note servers have the same paths and are left out. `hosts`: the host names of this server. */
function localFileIdsIn(text: string, hosts: ReadonlySet<string>): string[] {
  const found = new Set<string>()
  for (const match of text.matchAll(fileUrlPattern)) {
    const precedingText = text.slice(Math.max(0, match.index - maxAddressLength), match.index)
    const start = precedingText.split(/[\s"'<>()[\]\\]/).at(-1) ?? ''
    const host = /^(?:[a-z][\w+.-]*:)?\/\/([^/]*)/i.exec(start)?.[1]
    if (host === undefined || hosts.has(host.toLowerCase())) found.add((match[1] ?? '').toLowerCase())
  }
  return [...found]
}

/** Removes embedded files, and links to files but not their text. */
function withoutFiles(content: string, format: string, hasDeletedFile: (text: string) => boolean): string {
  const isDeletedUrl = (address: unknown) => typeof address === 'string' && hasDeletedFile(address)
  if (format === 'tiptap-json') {
    // A node whose own address is deleted goes with all its children, while a link is a mark on
    // text, so only the mark goes. The root itself isn't checked.
    function clean(node: RichTextNode): RichTextNode {
      return {
        ...node,
        ...(node.marks && { marks: node.marks.filter(({ attrs }) => !isDeletedUrl(attrs?.href)) }),
        ...(node.content && {
          content: node.content.filter(({ attrs }) => !isDeletedUrl(attrs?.src ?? attrs?.href)).map(clean),
        }),
      }
    }
    return JSON.stringify(clean(parseStoredJson<RichTextNode>(content)))
  }
  // Whole media tags go first, then Markdown pictures and links: `![a](gone)` becomes nothing and
  // `[b](gone)` becomes `b`. Attributes come last, because a media tag stripped of its `src` could
  // no longer be recognized. What remains for them is mainly `<a href>`, which keeps its text.
  return content
    .replace(/<(?:img|video|audio|source)\b[^>]*>/gi, (tag) => (hasDeletedFile(tag) ? '' : tag))
    .replace(/(!?)\[((?:[^\][]|\[[^\]]*\])*)\]\(([^()\s]+(?:\s+"[^"]*")?)\)/g, (link, isPicture, linkText, address) =>
      hasDeletedFile(address) ? (isPicture ? '' : linkText) : link,
    )
    .replace(/\s(?:href|src)="[^"]*"/gi, (attribute) => (hasDeletedFile(attribute) ? '' : attribute))
}

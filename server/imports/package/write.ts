import { randomUUID } from 'node:crypto'
import { deflateSync } from 'node:zlib'
import { replaceIds } from '@/lib/replaceIds'
import type { OnProgress } from '@/lib/transferProgress'
import type { Arrivals } from '../../arrivingFiles'
import { arrivedWith } from '../../fileUses'
import { findNotebook, fittingIcon, insertNotebook } from '../../notes/folders'
import type { Library } from '../../notes/library'
import { firstOrder, insertNote, type StoredNote, saveText } from '../../notes/notes'
import { findOrMakeTag } from '../../notes/tags'
import { serverTimestamp } from '../../notes/time'
import { noteKey, placeNode, splitNodeKey } from '../../notes/tree'
import { beginVersion } from '../../notes/versions'
import type { PackageFile, PackageNote } from '../../packageFormat'
import { invalid, Refusal } from '../../refusal'
import type { Services } from '../../services'
import type { NodeKey } from '../../types'
import { ArchiveError } from '../../zip'
import { repeatedly } from '../repeatedly'
import { openedFolders, type PackageOrder, restoreMembers, tooDeepForMembers } from './members'
import { type Plan, planImport, type Step, sourceState } from './plan'
import { type OpenedPackage, stateOf } from './read'

/** One thing that an import made, or changed: what it was before, and how the import left it. */
export interface Change {
  kind: 'notebook' | 'note' | 'tag' | 'file' | 'member' | 'grant'
  thing: string
  before: object | null
  after: object
}

interface StoredImport {
  plan: Plan
  updated: StoredNote[]
}

/** Files first, then all rows in one transaction: either everything is there, or nothing. */
export async function writePackage(
  services: Services,
  library: Library,
  arrivals: Arrivals,
  opened: OpenedPackage,
  order: PackageOrder,
  batchId: string,
  onProgress: OnProgress,
): Promise<StoredImport> {
  const first = planImport(library, opened, order)
  const brought = new Map(first.filesNeeded.map(({ id }) => [id, randomUUID() as string]))
  arrivals.expect(brought.values())
  try {
    await bringFiles(services, opened, first.filesNeeded, brought, onProgress)
    onProgress({ phase: 'store', current: 0, total: opened.nodes.length, message: '' })
    return services.transaction(() => {
      const plan = planImport(library, opened, order)
      if (plan.filesNeeded.some(({ id }) => !brought.has(id))) throw changedMeanwhile()
      arrivals.arrived(brought.values())
      const stored = store(repeatedly(library), opened, order, plan, brought, batchId)
      plan.warnings.push(...openedFolders(library, opened, plan.steps.values(), order))
      complete(library, batchId, plan)
      return stored
    })
  } catch (error) {
    await arrivals.giveUp(brought.values())
    throw error
  }
}

async function bringFiles(
  { files }: Services,
  opened: OpenedPackage,
  needed: readonly PackageFile[],
  brought: ReadonlyMap<string, string>,
  onProgress: OnProgress,
): Promise<void> {
  for (const [index, { id, filename, sha256, size }] of needed.entries()) {
    onProgress({ phase: 'files', current: index, total: needed.length, message: filename })
    const newId = brought.get(id) as string
    const incoming = await opened
      .openFile(id)
      .then((stream) => files.receive(stream, newId))
      .catch((error: unknown) => {
        if (!(error instanceof ArchiveError)) throw error
      })
    if (incoming?.hash !== sha256 || incoming.size !== size) {
      await incoming?.drop()
      throw invalid(`The attachment “${filename}” is damaged.`, `附件「${filename}」已损坏`, 'PACKAGE_DAMAGED')
    }
    await incoming.keep(newId)
  }
}

/** Inside a transaction. */
function store(
  library: Library,
  opened: OpenedPackage,
  order: PackageOrder,
  plan: Plan,
  brought: ReadonlyMap<string, string>,
  batchId: string,
): StoredImport {
  const { db } = library
  const { user, space, mappings } = order
  // Somebody may have deleted it while the files arrived.
  const target = order.target && library.notebook(user, order.target.id, 'write')
  const { parent: _, ...place } = library.placeFor(user, target, space.workspaceId)
  const now = serverTimestamp()
  const { sourceInstanceId } = opened.manifest
  const record = recorder(library, batchId)
  const remember = db.prepare(
    `INSERT OR REPLACE INTO import_origins (node, sourceInstanceId, sourceId, sourceState, storedState, importedAt)
     VALUES (?, ?, ?, ?, ?, ?)`,
  )

  function come(node: string, sourceId: string, was: string, is: string): void {
    if (sourceInstanceId) remember.run(node, sourceInstanceId, sourceId, was, is, now)
  }

  const ids = new Map([...plan.filesHere, ...brought])
  for (const { node, key } of plan.steps.values()) ids.set(node.record.id, splitNodeKey(key)?.id ?? '')

  const insertFile = db.prepare(
    `INSERT INTO attachments
       (id, userId, workspaceId, filename, mimeType, size, hash, isDirect, isNamed, createdAt)
     VALUES (@here, @userId, @workspaceId, @filename, @mimeType, @size, @sha256, @isDirect, 1, @createdAt)`,
  )
  for (const file of plan.filesNeeded) {
    const here = ids.get(file.id) as string
    insertFile.run({ ...file, here, userId: user.id, workspaceId: place.workspaceId })
    come(`file:${here}`, file.id, file.sha256, file.sha256)
    record({ kind: 'file', thing: here, before: null, after: {} })
  }

  const tagIds = new Map<string, string>()
  for (const tag of opened.tags.values()) {
    const { id, isNew } = findOrMakeTag(db, place, tag)
    tagIds.set(tag.id, id)
    if (isNew) record({ kind: 'tag', thing: id, before: null, after: {} })
  }

  const stepsHere = new Map([...plan.steps.values()].map((step) => [step.key, step]))
  const isNew = (key: NodeKey | null) => key !== null && stepsHere.get(key)?.action === 'create'

  /** A page that something hangs on may not be there yet: the folder above it is. */
  function folderAbove(key: NodeKey | null): NodeKey | null {
    let at = key
    while (at?.startsWith('note:') && isNew(at)) at = stepsHere.get(at)?.parent ?? null
    return at
  }

  // New things keep their order among each other, and stand before what is there.
  const orders = opened.nodes.map(({ record }) => record.sortOrder)
  const shift = firstOrder(db, place) - orders.reduce((most, one) => Math.max(most, one), Number.NEGATIVE_INFINITY)

  for (const step of plan.steps.values()) {
    if (step.node.kind !== 'notebook') continue
    const { record: folder } = step.node
    const id = ids.get(folder.id) as string
    const icon = fittingIcon(db, place, folder.icon)
    if (step.action === 'create') {
      insertNotebook(db, place, { id, name: step.name, icon, parent: folderAbove(step.parent) })
      db.prepare('UPDATE notebooks SET createdAt = ?, updatedAt = ? WHERE id = ?').run(
        folder.createdAt,
        folder.updatedAt,
        id,
      )
      if (isNew(step.parent)) {
        db.prepare('UPDATE notebooks SET sortOrder = ? WHERE id = ?').run(folder.sortOrder + shift, id)
      }
      come(step.key, folder.id, sourceState(step.node), stateOf(step.name, icon))
    } else if (step.action === 'update') {
      const before = findNotebook(db, id) ?? { name: '', icon: '' }
      const origin = db.prepare('SELECT sourceState, storedState FROM import_origins WHERE node = ?').get(step.key)
      db.prepare('UPDATE notebooks SET name = ?, icon = ?, updatedAt = ? WHERE id = ?').run(folder.name, icon, now, id)
      record({
        kind: 'notebook',
        thing: id,
        before: { name: before.name, icon: before.icon, origin },
        after: { name: folder.name, icon, treeParent: step.parent },
      })
      come(step.key, folder.id, sourceState(step.node), stateOf(folder.name, icon))
    }
  }

  const updated: StoredNote[] = []
  const filesHere = new Set([...plan.filesHere.values(), ...brought.values()])
  for (const note of opened.readNotes()) {
    const step = plan.steps.get(noteKey(note.id))
    if (step?.action === 'create') createNote(note, step)
    else if (step?.action === 'update') updated.push(updateNote(note, step))
  }

  // Pages below pages, and folders below pages, now that all are there.
  for (const { action, key, parent } of plan.steps.values()) {
    if (action === 'create' && parent?.startsWith('note:')) placeNode(db, key, parent)
  }
  for (const { action, node, key, parent, name } of plan.steps.values()) {
    if (action !== 'create') continue
    const id = splitNodeKey(key)?.id ?? ''
    const after = node.kind === 'note' ? { version: 1 } : { name, icon: node.record.icon }
    record({ kind: node.kind, thing: id, before: null, after: { ...after, treeParent: parent } })
  }

  const giveFile = db.prepare('UPDATE attachments SET noteId = ? WHERE id = ? AND noteId IS NULL')
  for (const file of plan.filesNeeded) {
    const noteId = file.noteId && ids.get(file.noteId)
    if (noteId) giveFile.run(noteId, ids.get(file.id))
  }

  if (mappings && opened.permissions && space.workspaceId !== null) {
    library.access.require(user, 'manage', space)
    if (plan.raised > 0) throw new Refusal(400, 'TREE_TOO_DEEP', tooDeepForMembers)
    function find(sourceId: string) {
      const id = ids.get(sourceId.toLowerCase()) ?? ''
      const thing = findNotebook(db, id) ?? library.find(id)
      return thing && { thing, isNew: isNew(thing.node) }
    }
    for (const change of restoreMembers(library, user, opened.permissions, mappings, space, find)) record(change)
  }
  return { plan, updated }

  function textOf(note: PackageNote) {
    const content = replaceIds(note.content, ids)
    return { content, contentText: replaceIds(note.contentText, ids), origin: arrivedWith(content, filesHere) }
  }

  function createNote(note: PackageNote, step: Step): void {
    const id = ids.get(note.id) as string
    const { contentFormat, createdAt, updatedAt, isPinned, isFavorite, isLocked, isArchived } = note
    const text = textOf(note)
    insertNote(library, user, {
      ...place,
      id,
      title: step.name,
      ...text,
      contentFormat,
      createdAt,
      updatedAt,
      isPinned,
      isFavorite,
      isLocked,
      isArchived,
      isIndexedLater: true,
      sortOrder: note.sortOrder + shift,
      parent: folderAbove(step.parent),
    })
    addTags(id, note)
    if (note.icon) {
      db.prepare('INSERT INTO note_icons (userId, noteId, icon) VALUES (?, ?, ?)').run(user.id, id, note.icon)
    }
    come(step.key, note.id, sourceState(step.node), stateOf(step.name, contentFormat, text.content))
  }

  function updateNote(note: PackageNote, step: Step): StoredNote {
    const here = library.find(ids.get(note.id) as string) as StoredNote
    const { title, content, contentText, contentFormat, version } = here
    const origin = db.prepare('SELECT sourceState, storedState FROM import_origins WHERE node = ?').get(step.key)
    beginVersion(library, here, 'edit')
    const fields = {
      title: isNumbered(title, note.title) ? title : note.title,
      contentFormat: note.contentFormat,
      ...textOf(note),
    }
    saveText(library, user, here, fields, here.version)
    const added = addTags(here.id, note)
    record({
      kind: 'note',
      thing: here.id,
      before: { title, content, contentText, contentFormat, version, addedTags: added, origin },
      after: { version: here.version, treeParent: here.treeParent },
    })
    come(step.key, note.id, sourceState(step.node), stateOf(here.title, here.contentFormat, here.content))
    return here
  }

  /** Answers those that the note didn't have. */
  function addTags(noteId: string, note: PackageNote): string[] {
    return note.tagIds.flatMap((sourceId) => {
      const tagId = tagIds.get(sourceId)
      if (!tagId) return []
      const { changes } = db.prepare('INSERT OR IGNORE INTO note_tags (noteId, tagId) VALUES (?, ?)').run(noteId, tagId)
      return changes > 0 ? tagId : []
    })
  }
}

function recorder({ db }: Library, batchId: string): ({ kind, thing, before, after }: Change) => void {
  const insert = db.prepare(
    'INSERT INTO import_changes (batchId, position, kind, thing, before, after) VALUES (?, ?, ?, ?, ?, ?)',
  )
  let position = 0
  return ({ kind, thing, before, after }: Change) => {
    position += 1
    insert.run(batchId, position, kind, thing, before && deflateSync(JSON.stringify(before)), JSON.stringify(after))
  }
}

function complete({ db }: Library, batchId: string, { counts, conflicts, conflictCount, warnings }: Plan): void {
  db.prepare(
    "UPDATE import_batches SET status = 'completed', completedAt = ?, counts = ?, result = ? WHERE id = ?",
  ).run(
    serverTimestamp(),
    JSON.stringify(counts),
    JSON.stringify({ errors: [], warnings, conflicts, conflictCount }),
    batchId,
  )
}

function changedMeanwhile(): Refusal {
  return new Refusal(409, 'IMPORT_OVERTAKEN', {
    en: 'The space has changed while the package arrived. Please import it once more.',
    zh: '导入期间目标空间发生了变化，请重新导入',
  })
}

/** An import has put a number behind the name, because others of that name were there. */
function isNumbered(name: string, original: string): boolean {
  return name.startsWith(`${original} (`) && /^ \(\d+\)$/.test(name.slice(original.length))
}

/*
 * Writes an opened package into the user's notes or a workspace. Attachments are received and
 * verified before any transaction, based on a preliminary plan; the first transaction plans again,
 * since the target may have changed meanwhile, and stores file rows and tags. Folders and notes
 * follow in batches of limited size, and a last transaction adds members and completes the import.
 * What is created or changed gets a change record, from which the import can be undone, and nodes
 * get an origin with hashes, by which a later import recognises local edits. The steps share the
 * id maps and plan built in the first transaction, so they must run in order and within the same
 * call.
 */
import { randomUUID } from 'node:crypto'
import { replaceIds } from '@/lib/replaceIds'
import type { OnProgress } from '@/lib/transferProgress'
import { afterCommit } from '../../data/db'
import { inheritedFilesFrom } from '../../files/fileUses'
import type { PendingFiles } from '../../files/pendingFiles'
import { ArchiveError } from '../../files/zip'
import { HttpError, invalid } from '../../httpError'
import { contentOf } from '../../notes/folderFields'
import { findNotebook, iconWithinLimits, insertNotebook, updateNotebook } from '../../notes/folders'
import type { NodeLibrary } from '../../notes/nodeLibrary'
import { firstSortOrder, insertNote, type StoredNote, saveText } from '../../notes/notes'
import { findOrCreateTag } from '../../notes/tags'
import { serverTimestamp } from '../../notes/time'
import { findTreeRow, splitNodeKey } from '../../notes/tree'
import { beginVersion } from '../../notes/versions'
import type { PackageFile, PackageNote, PackageNotebook } from '../../packageFormat'
import type { Services } from '../../services'
import type { NodeKey } from '../../types'
import { withStatementCache } from '../statementCache'
import { createChangeRecorder } from './changes'
import {
  addMembers,
  openFolderWarnings,
  type PackageImportOptions,
  planMembers,
  storeGrant,
  tooDeepForMembers,
} from './members'
import { type Plan, planImport, recordLocalConflict, type Step, sourceState } from './plan'
import { hashFolder, hashOf, type OpenedPackage } from './read'

/** Limits per transaction, so that other requests can run. */
const maxStepsAtOnce = 50
/**
 * Comes to 4,194,304 characters. It is checked before a step is stored, so the last step of a
 * transaction may exceed it.
 */
const maxCharactersAtOnce = 4 * 2 ** 20

/**
 * Stores a package in several transactions: files and tags first, then folders and notes from the top, each with its
 * restrictions, and members last. The caller has to roll back the batch after a failure.
 */
export async function writePackage(
  services: Services,
  library: NodeLibrary,
  pendingFiles: PendingFiles,
  opened: OpenedPackage,
  options: PackageImportOptions,
  batchId: string,
  onProgress: OnProgress,
): Promise<Plan> {
  const { transaction, scheduler } = services
  const { user } = options
  // Serves only to find out which attachments have to be received. Receiving is asynchronous and
  // can't happen inside the transaction below.
  const preliminaryPlan = planImport(library, opened, options)
  const newFileIds = new Map(preliminaryPlan.newFiles.map(({ id }) => [id, randomUUID() as string]))
  // Registered before the first file arrives, so that the catch block can discard whatever was
  // received, whichever file fails.
  pendingFiles.register(newFileIds.values())
  try {
    await importFiles(services, opened, preliminaryPlan.newFiles, newFileIds, onProgress)
    const { plan, store, finish } = transaction(() => {
      const plan = planImport(library, opened, options)
      // A file may have become necessary while the others were received, for example because an
      // existing copy was deleted. Its content isn't there, so the import has to stop.
      if (plan.newFiles.some(({ id }) => !newFileIds.has(id))) throw targetChanged()
      // Confirmed in the transaction that inserts the attachment rows, so that both take effect
      // together.
      pendingFiles.confirm(newFileIds.values())
      return prepareImport(services, withStatementCache(library), opened, options, plan, newFileIds, batchId)
    })
    // Keeps the order of the plan, in which a folder has to come before its contents: `store`
    // refuses a node whose parent doesn't exist yet.
    const steps = [...plan.steps.values()].filter(({ action }) => action === 'create' || action === 'update')
    for (let nextStep = 0; nextStep < steps.length; ) {
      onProgress({ phase: 'store', current: nextStep, total: steps.length, message: '' })
      // Advances by the number of steps stored. That is at least one, so the loop can't get stuck
      // on a huge note.
      nextStep += await scheduler.runTask(user.id, () => transaction(() => storeSteps(steps, nextStep, store)))
    }
    await scheduler.runTask(user.id, () => transaction(finish))
    return plan
  } catch (error) {
    await pendingFiles.discard(newFileIds.values())
    throw error
  }
}

/**
 * Stores steps until a limit is reached and returns their number. Three notes of 2,000,000
 * characters fit into one transaction: after two the size is 4,000,000, still below the limit, and
 * the third ends the loop at 6,000,000.
 */
function storeSteps(steps: readonly Step[], from: number, store: (step: Step) => number): number {
  let count = 0
  for (let size = 0; from + count < steps.length && count < maxStepsAtOnce && size < maxCharactersAtOnce; count += 1) {
    size += store(steps[from + count] as Step)
  }
  return count
}

async function importFiles(
  { files }: Services,
  opened: OpenedPackage,
  needed: readonly PackageFile[],
  newFileIds: ReadonlyMap<string, string>,
  onProgress: OnProgress,
): Promise<void> {
  for (const [index, { id, filename, sha256, size }] of needed.entries()) {
    onProgress({ phase: 'files', current: index, total: needed.length, message: filename })
    // Always found, since the map was built from this same list.
    const newId = newFileIds.get(id) as string
    const incoming = await opened
      .openFile(id)
      .then((stream) => files.receive(stream, newId))
      .catch((error: unknown) => {
        // A broken archive entry leaves `incoming` undefined. The check below then reports it as
        // damaged, just like a wrong hash; other errors, such as a full disk, pass through.
        if (!(error instanceof ArchiveError)) throw error
      })
    // Compares what actually arrived with the package's own list. This has to happen before the
    // commit, so that damaged content never gets its final id.
    if (incoming?.hash !== sha256 || incoming.size !== size) {
      await incoming?.discard()
      throw invalid(`The attachment “${filename}” is damaged.`, `附件「${filename}」已损坏`, 'PACKAGE_DAMAGED')
    }
    await incoming.commit(newId)
  }
}

/** Stores files and tags in the first transaction. Returns `store` for each step, and `finish` for the last one. */
function prepareImport(
  { db: database, realtime }: Services,
  library: NodeLibrary,
  opened: OpenedPackage,
  options: PackageImportOptions,
  plan: Plan,
  newFileIds: ReadonlyMap<string, string>,
  batchId: string,
) {
  const { db } = library
  const { user, space, mappings } = options
  // Taken inside the first transaction. All nodes, files and tags of the import use this location.
  const location = requireTarget()
  const now = serverTimestamp()
  const { sourceInstanceId } = opened.manifest
  const record = createChangeRecorder(db, batchId)
  const insertOrigin = db.prepare(
    `INSERT OR REPLACE INTO import_origins (node, sourceInstanceId, sourceId, sourceState, storedState, importedAt)
     VALUES (?, ?, ?, ?, ?, ?)`,
  )

  /** Throws if the target was deleted, or closed to the user, since the last transaction. */
  function requireTarget() {
    // Without a target, nodes go to the top level of the space. `store` calls this again for each
    // step, because rights can change between transactions.
    const target = options.target && library.notebook(user, options.target.id, 'write')
    // The parent is left out because each step brings its own.
    const { parent: _, ...location } = library.locationForNewNode(user, target, space.workspaceId)
    return location
  }

  function storeOrigin(node: string, sourceId: string, sourceHash: string, storedHash: string): void {
    // Without a source instance there is nothing to recognise the node by in a later import.
    // `updateNode` treats a node without an origin as a local conflict.
    if (sourceInstanceId) insertOrigin.run(node, sourceInstanceId, sourceId, sourceHash, storedHash, now)
  }

  // Maps ids of the package to ids in this database, for files and nodes alike. It has to be
  // complete before the first note is stored, since a note may link to one that comes later.
  const ids = new Map([...plan.existingFiles, ...newFileIds])
  for (const { node, key } of plan.steps.values()) ids.set(node.record.id, splitNodeKey(key)?.id ?? '')

  const insertFile = db.prepare(
    `INSERT INTO attachments
       (id, userId, workspaceId, filename, mimeType, size, hash, isDirect, isNamed, createdAt)
     VALUES (@here, @userId, @workspaceId, @filename, @mimeType, @size, @sha256, @isDirect, 1, @createdAt)`,
  )
  // The notes don't exist yet, so the files are stored without one, and `createNote` assigns them
  // afterwards.
  const uploadsByNote = new Map<string, string[]>()
  for (const file of plan.newFiles) {
    const newId = ids.get(file.id) as string
    insertFile.run({ ...file, here: newId, userId: user.id, workspaceId: location.workspaceId })
    storeOrigin(`file:${newId}`, file.id, file.sha256, file.sha256)
    record({ kind: 'file', thing: newId, before: null, after: {} })
    if (file.noteId) uploadsByNote.set(file.noteId, [...(uploadsByNote.get(file.noteId) ?? []), newId])
  }

  const tagIds = new Map<string, string>()
  for (const tag of opened.tags.values()) {
    const { id, isNew } = findOrCreateTag(db, location, tag)
    tagIds.set(tag.id, id)
    // Tags that existed before aren't recorded, so an undo can't delete them.
    if (isNew) record({ kind: 'tag', thing: id, before: null, after: {} })
  }

  const stepsByKey = new Map([...plan.steps.values()].map((step) => [step.key, step]))
  // A null parent means the top level, which is never new.
  const isNew = (key: NodeKey | null) => key !== null && stepsByKey.get(key)?.action === 'create'
  const memberPlan =
    mappings && opened.permissions && space.workspaceId !== null ? planMemberRights(mappings) : undefined
  // Ids in this database, not those of the package, so it must be compared with text whose
  // references have been replaced.
  const fileIds = new Set([...plan.existingFiles.values(), ...newFileIds.values()])
  // New nodes keep their order, and are sorted before the existing ones.
  const sortOrders = opened.nodes.map(({ record }) => record.sortOrder)
  // Moves the whole package so that its largest number lands on the first free one. With 10 as the
  // first and package numbers 1, 4 and 7, the shift is 3, which gives 4, 7 and 10.
  const sortOrderShift =
    firstSortOrder(db, location) - sortOrders.reduce((most, one) => Math.max(most, one), Number.NEGATIVE_INFINITY)

  function planMemberRights(accountMappings: Readonly<Record<string, unknown>>) {
    library.access.require(user, 'manage', space)
    // Rights depend on the place in the tree. If nodes had to move up because the tree was too
    // deep, they would lose restrictions inherited from above, so members can't be imported.
    if (plan.movedUpCount > 0) throw new HttpError(400, 'TREE_TOO_DEEP', tooDeepForMembers)
    const steps = new Map([...plan.steps.values()].map((step) => [step.node.record.id, step]))
    // Climbs past parents that this import is going to create, up to a node that exists already.
    // Null means that the whole chain is new up to the top level.
    function findExistingAncestor(key: NodeKey): NodeKey | null {
      let current: NodeKey | null = key
      while (current && isNew(current)) current = stepsByKey.get(current)?.parent ?? null
      return current
    }
    function findResource(sourceId: string) {
      const step = steps.get(sourceId.toLowerCase())
      // Grants on a node that isn't imported are ignored.
      if (!step || step.action === 'skip') return undefined
      const resource = { ...location, node: step.key }
      // For a new node the rights come from the nearest existing ancestor, as the node itself
      // can't be looked up yet.
      return step.action === 'create' ? { resource, above: findExistingAncestor(step.key) } : { resource }
    }
    const { permissions } = opened
    return permissions && planMembers(library, user, permissions, accountMappings, space, findResource)
  }

  /** Stores a folder or note. Returns the characters of its text. */
  function store(step: Step): number {
    requireTarget()
    const { node, action, key, parent } = step
    if (action === 'update') return updateNode(step)
    // The parent was deleted during the import. Its content must not appear elsewhere.
    if (parent && (findTreeRow(db, parent)?.isTrashed ?? 1)) throw targetChanged()
    const note = node.kind === 'note' ? opened.readNote(node.record.id) : undefined
    const after = node.kind === 'notebook' ? createFolder(node.record, step) : note && createNote(note, step)
    // Undefined when the package has no readable text for the note.
    if (!after) throw targetChanged()
    // In the same transaction as the node, so that nobody can open it before its restrictions
    // apply.
    for (const grant of memberPlan?.newNodeGrants.get(key) ?? []) storeGrant(db, grant)
    // The undo compares `treeParent` to notice that a node was moved, and the other fields of
    // `after` to notice that it was edited.
    record({
      kind: node.kind,
      thing: splitNodeKey(key)?.id ?? '',
      before: null,
      after: { ...after, treeParent: parent },
    })
    return note?.content.length ?? 0
  }

  function createFolder(folder: PackageNotebook, { key, parent, name, node }: Step) {
    const id = ids.get(folder.id) as string
    const content = { ...contentOf(folder), name, icon: iconWithinLimits(db, location, folder.icon) }
    insertNotebook(db, location, { ...content, id, parent })
    // Replaces the times set by the insertion with those of the package.
    db.prepare('UPDATE notebooks SET createdAt = ?, updatedAt = ? WHERE id = ?').run(
      folder.createdAt,
      folder.updatedAt,
      id,
    )
    // Only folders inside new folders take over the package's order. A folder placed next to
    // existing ones keeps the position that it got when it was inserted.
    if (isNew(parent)) {
      db.prepare('UPDATE notebooks SET sortOrder = ? WHERE id = ?').run(folder.sortOrder + sortOrderShift, id)
    }
    // Hashes what was stored, with the adjusted name and icon. `updateNode` hashes the folder the
    // same way later, so any difference means a local edit.
    storeOrigin(key, folder.id, sourceState(node), hashFolder(content))
    return content
  }

  function createNote(note: PackageNote, step: Step) {
    const id = ids.get(note.id) as string
    const { contentFormat, createdAt, updatedAt, isPinned, isFavorite, isLocked, isArchived } = note
    // Done before the insertion, so that links and attachments already point to the new ids.
    const text = replaceReferences(note)
    insertNote(library, user, {
      ...location,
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
      sortOrder: note.sortOrder + sortOrderShift,
      parent: step.parent,
    })
    addTags(id, note)
    // The condition leaves a file with its first note if it has been assigned already.
    const assignFile = db.prepare('UPDATE attachments SET noteId = ? WHERE id = ? AND noteId IS NULL')
    for (const file of uploadsByNote.get(note.id) ?? []) assignFile.run(id, file)
    // Icons are stored per user, so other members don't see the one from the package.
    if (note.icon) {
      db.prepare('INSERT INTO note_icons (userId, noteId, icon) VALUES (?, ?, ?)').run(user.id, id, note.icon)
    }
    // Uses the final name and the text with replaced ids. Hashing the package's original text
    // would make each note with links look locally edited.
    storeOrigin(step.key, note.id, sourceState(step.node), hashOf(step.name, contentFormat, text.content))
    // The version a note has right after its insertion. Any later edit raises it, which the undo
    // reports as a conflict.
    return { version: 1 }
  }

  function replaceReferences(note: PackageNote) {
    const content = replaceIds(note.content, ids)
    return {
      content,
      contentText: replaceIds(note.contentText, ids),
      origin: inheritedFilesFrom(content, fileIds),
    }
  }

  /** Updates an existing node, unless it was edited since the last import. */
  function updateNode(step: Step): number {
    // The plan may be several transactions old, so the state is checked again right before
    // writing. The current content is hashed and compared with what the last import stored.
    const { node, key } = step
    const origin = db.prepare('SELECT sourceState, storedState FROM import_origins WHERE node = ?').get(key) as
      | { sourceState: string; storedState: string }
      | undefined
    const id = splitNodeKey(key)?.id ?? ''
    const found = node.kind === 'note' ? library.find(id) : findNotebook(db, id)
    // Only notes have `isTrashed`, so its presence tells a note from a folder.
    const currentState =
      found && ('isTrashed' in found ? hashOf(found.title, found.contentFormat, found.content) : hashFolder(found))
    const wasDeleted = found && ('isTrashed' in found ? found.isTrashed : found.isDeleted)
    if (
      !found ||
      !origin ||
      wasDeleted ||
      currentState !== origin.storedState ||
      !library.access.may(user, 'maintain', found)
    ) {
      // The node stays as it is, and the plan lists the conflict, which `finish` writes to the
      // report. The import itself goes on.
      recordLocalConflict(plan, node)
      return 0
    }
    if (node.kind === 'notebook' && !('isTrashed' in found)) {
      const content = { ...contentOf(node.record), icon: iconWithinLimits(db, location, node.record.icon) }
      updateNotebook(db, id, content)
      // Keeps the old origin too. After an undo, the hashes then match the restored content again,
      // and a later import can still update the folder.
      const before = { ...contentOf(found), origin }
      record({ kind: 'notebook', thing: id, before, after: { ...content, treeParent: found.treeParent } })
      storeOrigin(key, node.record.id, sourceState(node), hashFolder(content))
      return 0
    }
    const note = opened.readNote(node.record.id)
    if (!note || !('isTrashed' in found)) return 0
    updateNote(note, step, found, origin)
    return note.content.length
  }

  function updateNote(note: PackageNote, step: Step, found: StoredNote, origin: object): void {
    // Copied first, since saving changes `found` itself: the lines below read the new version,
    // title and content from it.
    const { title, content, contentText, contentFormat, version } = found
    beginVersion(library, found, 'edit')
    const fields = {
      title: isNumbered(title, note.title) ? title : note.title,
      contentFormat: note.contentFormat,
      ...replaceReferences(note),
    }
    saveText(library, user, found, fields, found.version)
    const added = addTags(found.id, note)
    record({
      kind: 'note',
      thing: found.id,
      before: { title, content, contentText, contentFormat, version, addedTags: added, origin },
      after: { version: found.version, treeParent: found.treeParent },
    })
    // Read from `found` after saving, so that the hash describes exactly what is stored now.
    storeOrigin(step.key, note.id, sourceState(step.node), hashOf(found.title, found.contentFormat, found.content))
    // Other clients must not hear of a change that is still rolled back if a later step of this
    // transaction fails.
    afterCommit(database, () => realtime.publishNoteUpdated(found, user))
  }

  /** Returns the ids of tags that the note didn't have before. */
  function addTags(noteId: string, note: PackageNote): string[] {
    return note.tagIds.flatMap((sourceId) => {
      const tagId = tagIds.get(sourceId)
      if (!tagId) return []
      const { changes } = db.prepare('INSERT OR IGNORE INTO note_tags (noteId, tagId) VALUES (?, ?)').run(noteId, tagId)
      // The insertion is ignored if the note already has the tag, which leaves `changes` at 0.
      // Only added tags are returned, so an undo removes no others.
      return changes > 0 ? tagId : []
    })
  }

  /** Call in the last transaction. */
  function finish(): void {
    if (memberPlan) {
      // Checked again because the user may have lost this right while the notes were being stored.
      library.access.require(user, 'manage', space)
      addMembers(library, space, memberPlan, record)
    }
    // Added before the report is written below, as later warnings wouldn't be saved.
    plan.warnings.push(...openFolderWarnings(library, opened, plan.steps.values(), options))
    const { counts, conflicts, conflictCount, warnings } = plan
    // Status and `completedAt` change together. From here on the batch can be undone, and a
    // restart no longer treats it as an interrupted import.
    db.prepare(
      "UPDATE import_batches SET status = 'completed', completedAt = ?, counts = ?, result = ? WHERE id = ?",
    ).run(
      serverTimestamp(),
      JSON.stringify(counts),
      JSON.stringify({ errors: [], warnings, conflicts, conflictCount }),
      batchId,
    )
  }

  return { plan, store, finish }
}

function targetChanged(): HttpError {
  return new HttpError(409, 'IMPORT_OVERTAKEN', {
    en: 'The target was changed during the import. Please import the package again.',
    zh: '导入期间目标空间发生了变化，请重新导入',
  })
}

/** Whether an import has added a number to the name, such as "Plan (2)". */
function isNumbered(name: string, original: string): boolean {
  // For "Plan (2)" and "Plan" the rest is " (2)", which matches. "Plan (draft)" and "Plan (2) (3)"
  // don't, since the brackets must hold only digits and end the name.
  return name.startsWith(`${original} (`) && /^ \(\d+\)$/.test(name.slice(original.length))
}

/*
 * Decides what an import would do with the nodes of an opened package, without writing to the
 * database. `planImport` walks the nodes parents first and passes them to the function for the
 * chosen mode, which returns an action, a key, a parent and a name. The results go into `steps`,
 * where nodes further down look up their parent's outcome. Files come last, since they depend on
 * the actions of their notes. For a sync, `findOrigins` supplies the links to earlier imports, and
 * `recordLocalConflict` later adjusts the finished plan in place.
 */
import { randomUUID } from 'node:crypto'
import type {
  PackageConflictEntry,
  PackageCounts,
  PackageImportMode,
  PackageWarning,
} from '@/api/routes/packageImports'
import type { Localize } from '../../httpError'
import type { StoredNotebook } from '../../notes/folderFields'
import { findNotebook } from '../../notes/folders'
import type { NodeLibrary } from '../../notes/nodeLibrary'
import { isSameSpace, maxDepth, notebookKey, noteKey, pathOf } from '../../notes/tree'
import type { PackageFile } from '../../packageFormat'
import { shortName } from '../../requests/input'
import type { NodeKey, Resource, SignedInUser } from '../../types'
import { hashFolder, hashOf, type OpenedPackage, type PackageNode } from './read'

export interface ImportOptions {
  user: SignedInUser
  space: Resource
  /** The folder for new nodes. undefined: the top level. */
  target: StoredNotebook | undefined
  mode: PackageImportMode
  /** Ids of folders that the user hasn't unlocked. */
  locked: ReadonlySet<string>
  localize: Localize
}

/**
 * The action for a folder or note of the package. `keep`: the existing node stays unchanged, and becomes the parent of
 * the package's nodes below. `skip`: its folder here is locked or not writable, so all nodes below are skipped as well.
 */
export interface Step {
  node: PackageNode
  action: 'create' | 'update' | 'keep' | 'skip'
  /** The existing or new node in this space. */
  key: NodeKey
  /**
   * Null for the top level, and also for a node that `skip` handled, whatever its place in the
   * package.
   */
  parent: NodeKey | null
  /** With a number if the name is taken. */
  name: string
}

export interface Plan {
  /**
   * The map's keys are the nodes' keys in the package, whereas `Step.key` is a key in this space.
   * Mixing them up finds no parent.
   */
  steps: ReadonlyMap<NodeKey, Step>
  /** Existing files with the same content, by their id in the package. */
  existingFiles: ReadonlyMap<string, string>
  newFiles: PackageFile[]
  /** Limited to `maxConflicts`; `conflictCount` is the total. */
  conflicts: PackageConflictEntry[]
  conflictCount: number
  warnings: PackageWarning[]
  /** Number of nodes that are moved up, since they would be too deep. */
  movedUpCount: number
  counts: PackageCounts
}

const maxConflicts = 1000

/**
 * Links a record of another server to its copy here. `node` has a prefix, such as `note:` or
 * `file:`. `sourceState` is compared with the hash of the package's record, `storedState` with the
 * hash of the copy's current content, so a change on either side can be told apart.
 */
interface Origin {
  node: string
  sourceId: string
  sourceState: string
  storedState: string
}

/** Plans an import without writing. Used for the preview, and again in the transaction of the import. */
export function planImport(library: NodeLibrary, opened: OpenedPackage, options: ImportOptions): Plan {
  const { db, access } = library
  const { user, mode, locked, localize } = options
  const steps = new Map<NodeKey, Step>()
  const conflicts: PackageConflictEntry[] = []
  let conflictCount = 0
  const warnings: PackageWarning[] = []
  const counts = {
    notebooks: 0,
    mergedNotebooks: 0,
    updatedNotebooks: 0,
    notes: 0,
    renamedNotes: 0,
    updatedNotes: 0,
    unchangedNotes: 0,
    localConflicts: 0,
    recreatedResources: 0,
    attachments: 0,
    tags: 0,
  }
  // Empty outside a sync, so `planFiles` then finds no existing file to reuse.
  const origins = mode === 'sync' ? findOrigins(library, opened, options) : new Map<string, Origin>()
  // New nodes by their key in this space. A parent that is found here has no siblings in the
  // database, so `create` checks neither rights nor names below it.
  const created = new Map<NodeKey, { level: number; parent: NodeKey | null }>()
  // A sync ignores the target: new nodes without a parent in the package go to the top level.
  const root = mode === 'sync' ? null : (options.target?.node ?? null)
  const namesBelow = createNameRegistry(library, options)
  const writableParents = new Map<NodeKey, boolean>()
  const existingLevels = new Map<NodeKey | null, number>()
  let skipped = 0
  let movedUpCount = 0

  const isLocked = (notebookId: string | null) => notebookId !== null && locked.has(notebookId)

  function reportConflict(action: string, sourceId: string, originalName: string, importedName?: string): void {
    conflictCount += 1
    // Counted before this limit, so the total stays right: report 1001 raises `conflictCount` but
    // isn't listed.
    if (conflictCount > maxConflicts) return
    conflicts.push({
      action,
      originalName: shortName(originalName),
      sourceId,
      ...(importedName && { importedName: shortName(importedName) }),
    })
  }

  /** Whether the user may add nodes below an existing one. */
  function isWritable(parent: NodeKey): boolean {
    // A cached `false` is used as well, since `??` only passes over null and undefined.
    const mayWrite = writableParents.get(parent) ?? access.may(user, 'write', { ...options.space, node: parent })
    writableParents.set(parent, mayWrite)
    return mayWrite
  }

  // The top level has level 0, so a new node there gets 1. Levels of new nodes come from
  // `created`, because the database doesn't know them yet; those of existing nodes are read once
  // and cached.
  function levelOf(key: NodeKey | null): number {
    const cachedLevel = (key ? created.get(key)?.level : 0) ?? existingLevels.get(key)
    const level = cachedLevel ?? pathOf(db, key).length
    if (cachedLevel === undefined) existingLevels.set(key, level)
    return level
  }

  // Keeps the package's own key, as there is no node here. The action is what matters: the main
  // loop sees it on the parent and skips the nodes below too.
  function skip(node: PackageNode): Step {
    skipped += 1
    return { node, action: 'skip', key: node.key, parent: null, name: nameOf(node) }
  }

  function create(node: PackageNode, requestedParent: NodeKey | null): Step {
    const parentEntry = requestedParent === null ? undefined : created.get(requestedParent)
    // Packages may contain trees from before the limit. Deeper nodes are added to the last parent that allows it.
    const isTooDeep = parentEntry !== undefined && parentEntry.level > maxDepth
    // One step up is enough. Take a chain a > b > c > d with b at level `maxDepth + 1`: c goes to
    // a, beside b. Then d asks for c, which is now at the same level as b, and so goes to a as
    // well.
    const parent = isTooDeep ? parentEntry.parent : requestedParent
    if (isTooDeep) movedUpCount += 1
    const originalName = nameOf(node)
    // Uses the final parent, since moving up can lead from a new folder back to an existing one,
    // where rights and names count again.
    const hasExistingSiblings = parent === null || !created.has(parent)
    if (parent !== null && hasExistingSiblings && !isWritable(parent)) return skip(node)
    let name = originalName
    // Folders get a free name among existing siblings in all modes, notes only in a merge.
    // Otherwise notes keep their title, even if it occurs twice.
    if (hasExistingSiblings && (node.kind === 'notebook' || mode === 'merge')) {
      name = namesBelow(parent, node.kind).reserve(originalName)
      if (name !== originalName) {
        reportConflict(node.kind === 'note' ? 'rename-note' : 'rename-root', node.record.id, originalName, name)
        if (node.kind === 'note') counts.renamedNotes += 1
      }
    }
    counts[node.kind === 'note' ? 'notes' : 'notebooks'] += 1
    const key = node.kind === 'note' ? noteKey(randomUUID()) : notebookKey(randomUUID())
    created.set(key, { level: levelOf(parent) + 1, parent })
    return { node, action: 'create', key, parent, name }
  }

  /** Merges folders into existing ones of the same name, each of which is used once. */
  function merge(node: PackageNode, parent: NodeKey | null): Step {
    if (node.kind === 'notebook' && (parent === null || !created.has(parent))) {
      // If the package has two folders “Work” side by side and there is one here, the first is
      // kept as that folder. The second finds none left, and `create` names it “Work (2)”.
      const existingId = namesBelow(parent, 'notebook').reuse(node.record.name)
      if (existingId) {
        counts.mergedNotebooks += 1
        reportConflict('merge-directory', node.record.id, node.record.name)
        return { node, action: 'keep', key: notebookKey(existingId), parent, name: node.record.name }
      }
    }
    return create(node, parent)
  }

  // Compares three states: the package now, the package at the last import, and the copy here.
  // Only a change in the package alone leads to an update; if the copy has changed as well, it
  // wins and a conflict is reported.
  function sync(node: PackageNode, parent: NodeKey | null): Step {
    const origin = origins.get(node.record.id)
    const originalName = nameOf(node)
    // `slice` removes the prefix of the key: 5 characters for `note:`, 9 for `notebook:`.
    const found =
      origin && (node.kind === 'note' ? library.find(origin.node.slice(5)) : findNotebook(db, origin.node.slice(9)))
    // Only notes have `isTrashed`, so this property also tells notes from folders in the code
    // below.
    const wasDeleted = found && ('isTrashed' in found ? found.isTrashed : found.isDeleted)
    if (!origin || !found || wasDeleted) {
      const step = create(node, parent)
      if (step.action === 'skip') return step
      // Counts only copies that still have a row here but are deleted. This comes after the check
      // for `skip`, so that nodes which aren't created don't appear as recreated.
      if (found) counts.recreatedResources += 1
      reportConflict(node.kind === 'note' ? 'sync-create-note' : 'sync-create-directory', node.record.id, originalName)
      return step
    }
    // Takes the parent from the copy, not from the package, so a node that was moved here stays
    // where it is.
    const step = { node, key: found.node, parent: found.treeParent, name: originalName }
    const folder = 'isTrashed' in found ? found.notebookId : found.id
    const isInLockedFolder = isLocked(folder)
    // Checked before the copy's own state: if the package brings nothing new, local edits are no
    // conflict. A locked folder still becomes `skip` instead of `keep`, so that nothing is added
    // below it.
    if (sourceState(node) === origin.sourceState) {
      if (node.kind === 'note') counts.unchangedNotes += 1
      return { ...step, action: isInLockedFolder && node.kind === 'notebook' ? 'skip' : 'keep' }
    }
    // Must use the same parts in the same order as `withoutText` does for the package's notes.
    const currentState =
      'isTrashed' in found ? hashOf(found.title, found.contentFormat, found.content) : hashFolder(found)
    const mayChange = access.may(user, 'maintain', found) && !('isTrashed' in found && found.isLocked)
    if (isInLockedFolder || !mayChange || currentState !== origin.storedState) {
      counts.localConflicts += 1
      reportConflict('sync-local-conflict', node.record.id, originalName)
      return { ...step, action: isInLockedFolder && node.kind === 'notebook' ? 'skip' : 'keep' }
    }
    counts[node.kind === 'note' ? 'updatedNotes' : 'updatedNotebooks'] += 1
    reportConflict(node.kind === 'note' ? 'sync-update-note' : 'sync-update-directory', node.record.id, originalName)
    return { ...step, action: 'update' }
  }

  // Both `new-root` and `into-target` use `create`; where their nodes land depends on `root`
  // alone.
  const planNode = { 'new-root': create, 'into-target': create, merge, sync }[mode]
  // Relies on the order of `opened.nodes`: parents have a smaller depth, so their step is already
  // in the map. The parent's key is translated to the one in this space here.
  for (const node of opened.nodes) {
    const above = node.record.parent ? steps.get(node.record.parent) : undefined
    steps.set(node.key, above?.action === 'skip' ? skip(node) : planNode(node, above?.key ?? root))
  }
  if (skipped > 0) {
    const message = localize({
      en: `Skipped, because their folder here is locked or read-only: ${skipped}.`,
      zh: `有 ${skipped} 项内容所在的本地文件夹已锁定或你没有写入权限，已跳过`,
    })
    warnings.push({ type: 'locked-folder', message })
  }

  if (movedUpCount > 0) {
    const message = localize({
      en: `Folders and notes can lie in each other up to ${maxDepth} levels deep. What lies deeper comes into the last of them: ${movedUpCount}.`,
      zh: `文件夹和笔记最多可嵌套 ${maxDepth} 层，更深的内容将放入最后一层：${movedUpCount} 项`,
    })
    warnings.push({ type: 'too-deep', message })
  }

  // Must follow the loop, since it reads the final actions of the notes.
  const { existingFiles, newFiles } = planFiles()
  counts.attachments = newFiles.length
  counts.tags = opened.tags.size
  return { steps, existingFiles, newFiles, conflicts, conflictCount, warnings, movedUpCount, counts }

  function planFiles() {
    const existingFiles = new Map<string, string>()
    const newFiles: PackageFile[] = []
    const shownFileIds = new Set<string>()
    for (const { node, action } of steps.values()) {
      if (node.kind === 'note' && (action === 'create' || action === 'update')) {
        for (const id of node.record.files) shownFileIds.add(id)
      }
    }
    const findHash = db.prepare('SELECT hash FROM attachments WHERE id = ?').pluck()
    for (const file of opened.files.values()) {
      // Notes, folders and files share the one map of origins. Here 5 characters are the prefix
      // `file:`.
      const existingId = origins.get(file.id)?.node.slice(5)
      const isUnchanged = existingId && findHash.get(existingId) === file.sha256 && access.mayReadFile(user, existingId)
      // Set before the check for missing files: a file that the package lacks can still be served
      // by the copy that is already here.
      if (isUnchanged) existingFiles.set(file.id, existingId)
      if (isUnchanged || file.isMissing) continue
      const noteAction = file.noteId ? steps.get(noteKey(file.noteId))?.action : undefined
      // A file is taken if a created or updated note mentions it, if its own note is created, or
      // if it is direct and has no note. An updated note that no longer mentions its file doesn't
      // bring it along.
      if (!shownFileIds.has(file.id) && noteAction !== 'create' && !(file.isDirect && !file.noteId)) continue
      newFiles.push(file)
      // The file is known from an earlier import, but its copy has another hash or the user may
      // not read it.
      if (existingId) reportConflict('sync-replace-attachment', file.id, file.filename)
    }
    return { existingFiles, newFiles }
  }
}

/** Corrects the plan's report for a node that was changed since planning, and is therefore not updated. */
export function recordLocalConflict(plan: Plan, { kind, record }: PackageNode): void {
  // Expects a node that the plan counted as an update, since one is taken off that count. For
  // example, 3 updated notes and 0 conflicts become 2 and 1.
  const { localConflicts = 0, updatedNotes = 0, updatedNotebooks = 0 } = plan.counts
  const updated = kind === 'note' ? { updatedNotes: updatedNotes - 1 } : { updatedNotebooks: updatedNotebooks - 1 }
  Object.assign(plan.counts, { localConflicts: localConflicts + 1, ...updated })
  plan.conflictCount += 1
  if (plan.conflicts.length >= maxConflicts) return
  const originalName = shortName(kind === 'note' ? record.title : record.name)
  plan.conflicts.push({ action: 'sync-local-conflict', originalName, sourceId: record.id })
}

/**
 * A note's hash was computed while reading, because its text is no longer in memory.
 */
export function sourceState(node: PackageNode): string {
  return node.kind === 'note' ? node.record.hash : hashFolder(node.record)
}

const nameOf = (node: PackageNode) => (node.kind === 'note' ? node.record.title : node.record.name)

/** The latest import of each record of the package's server into this space. Existing ones win over deleted ones. */
export function findOrigins(
  { db }: NodeLibrary,
  { manifest }: Pick<OpenedPackage, 'manifest'>,
  { space }: Pick<ImportOptions, 'space'>,
): Map<string, Origin> {
  // Without the id of the source server no record can be matched, so a sync creates all nodes
  // anew.
  if (!manifest.sourceInstanceId) return new Map()
  // The join drops origins whose node has no row any more. Deleted nodes sort first and newer
  // imports last, which the map below depends on.
  const rows = db
    .prepare(
      `SELECT node, sourceId, sourceState, storedState, userId, workspaceId, gone FROM import_origins JOIN (
         SELECT 'note:' || id AS thing, userId, workspaceId, isTrashed AS gone FROM notes
         UNION ALL SELECT 'notebook:' || id, userId, workspaceId, isDeleted FROM notebooks
         UNION ALL SELECT 'file:' || id, userId, workspaceId, 0 FROM attachments
       ) ON thing = node WHERE sourceInstanceId = ? ORDER BY gone DESC, importedAt`,
    )
    .all(manifest.sourceInstanceId) as (Origin & Resource)[]
  // A map keeps the last entry of a key. If a record has a deleted copy and two living ones, the
  // living copy imported last wins.
  return new Map(rows.filter((row) => isSameSpace(row, space)).map((row) => [row.sourceId, row]))
}

/** Finds free names below existing nodes. Ignores nodes that the user can't see, so that names don't reveal them. */
function createNameRegistry({ db, access }: NodeLibrary, { user, space, locked }: ImportOptions) {
  const namesByParent = new Map<string, ReturnType<typeof readNames>>()
  const visibleIds = new Map<PackageNode['kind'], ReadonlySet<string>>()
  const owner = space.workspaceId === null ? 'workspaceId IS NULL AND userId = ?' : 'workspaceId = ?'
  // `IS ?` also matches the top level, where the parent is NULL; `=` would find nothing. The
  // descending order of folders matters for `writableFolders`: of several with the same name, the
  // one with the lowest `sortOrder` comes last and is the one that stays in the map.
  const find = {
    notebook: db.prepare(
      `SELECT id, name FROM notebooks WHERE ${owner} AND treeParent IS ? AND isDeleted = 0 ORDER BY sortOrder DESC`,
    ),
    note: db.prepare(`SELECT id, title AS name FROM notes WHERE ${owner} AND treeParent IS ? AND isTrashed = 0`),
  }

  function readVisibleIds(kind: PackageNode['kind']): ReadonlySet<string> {
    const table = `${kind}s`
    const { where, values } = access.rowFilter(user, space, 'read', { table })
    const ids = db.prepare(`SELECT id FROM ${table} WHERE ${where}`).pluck()
    return new Set(ids.all(...values) as string[])
  }

  function readNames(parent: NodeKey | null, kind: PackageNode['kind']) {
    const ids = visibleIds.get(kind) ?? readVisibleIds(kind)
    visibleIds.set(kind, ids)
    const all = find[kind].all(space.workspaceId ?? space.userId, parent) as { id: string; name: string }[]
    const rows = all.filter(({ id }) => ids.has(id))
    const names = new Set(rows.map(({ name }) => name))
    // The next number to try for each name, so that many equal names don't count up from 2 each
    // time. With “Work” taken, three calls give “Work (2)”, “Work (3)” and “Work (4)”.
    const numbers = new Map<string, number>()
    const writableFolders = new Map(
      kind === 'note'
        ? []
        : rows
            .filter(({ id }) => !locked.has(id) && access.may(user, 'write', { ...space, node: notebookKey(id) }))
            .map(({ id, name }) => [name, id]),
    )
    return {
      reserve(name: string): string {
        let candidate = name
        let number = numbers.get(name) ?? 2
        // An empty name leaves the loop at once, so untitled notes get no number.
        for (; name && names.has(candidate); number += 1) candidate = `${name} (${number})`
        numbers.set(name, number)
        names.add(candidate)
        return candidate
      },
      reuse(name: string): string | undefined {
        const id = writableFolders.get(name)
        writableFolders.delete(name)
        return id
      },
    }
  }

  return (parent: NodeKey | null, kind: PackageNode['kind']) => {
    const key = `${kind} ${parent}`
    // The same object has to be returned each time, since it holds the names reserved by this
    // plan. Reading them again would lose these, as nothing has been written yet.
    const names = namesByParent.get(key) ?? readNames(parent, kind)
    namesByParent.set(key, names)
    return names
  }
}

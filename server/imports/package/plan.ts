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
import type { Library } from '../../notes/library'
import { isSameSpace, maxDepth, notebookKey, noteKey, pathOf } from '../../notes/tree'
import type { PackageFile } from '../../packageFormat'
import { shortName } from '../../requests/input'
import type { NodeKey, Resource, SignedInUser } from '../../types'
import { folderStateOf, type OpenedPackage, type PackageNode, stateOf } from './read'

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
 * The action for a folder or note of the package. `keep`: the existing node stays unchanged, and becomes the parent of the
 * package's nodes below. `skip`: its folder here is locked or not writable, so all nodes below are skipped as well.
 */
export interface Step {
  node: PackageNode
  action: 'create' | 'update' | 'keep' | 'skip'
  /** The existing or new node in this space. */
  key: NodeKey
  parent: NodeKey | null
  /** With a number if the name is taken. */
  name: string
}

export interface Plan {
  steps: ReadonlyMap<NodeKey, Step>
  /** Existing files with the same content, by their id in the package. */
  filesHere: ReadonlyMap<string, string>
  filesNeeded: PackageFile[]
  /** Limited to `maxConflicts`; `conflictCount` is the total. */
  conflicts: PackageConflictEntry[]
  conflictCount: number
  warnings: PackageWarning[]
  /** Number of nodes that are moved up, since they would be too deep. */
  raised: number
  counts: PackageCounts
}

const maxConflicts = 1000

interface Origin {
  node: string
  sourceId: string
  sourceState: string
  storedState: string
}

/** Plans an import without writing. Used for the preview, and again in the transaction of the import. */
export function planImport(library: Library, opened: OpenedPackage, options: ImportOptions): Plan {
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
  const origins = mode === 'sync' ? findOrigins(library, opened, options) : new Map<string, Origin>()
  /** The nodes to create, with their level and parent. */
  const created = new Map<NodeKey, { level: number; parent: NodeKey | null }>()
  const root = mode === 'sync' ? null : (options.target?.node ?? null)
  const takenAt = takenNames(library, options)
  const openParents = new Map<NodeKey, boolean>()
  const levelsHere = new Map<NodeKey | null, number>()
  let skipped = 0
  let raised = 0

  const isLocked = (notebookId: string | null) => notebookId !== null && locked.has(notebookId)

  function report(action: string, sourceId: string, originalName: string, importedName?: string): void {
    conflictCount += 1
    if (conflictCount > maxConflicts) return
    conflicts.push({
      action,
      originalName: shortName(originalName),
      sourceId,
      ...(importedName && { importedName: shortName(importedName) }),
    })
  }

  /** Whether the user may add nodes below an existing one. */
  function isOpen(parent: NodeKey): boolean {
    const known = openParents.get(parent) ?? access.may(user, 'write', { ...options.space, node: parent })
    openParents.set(parent, known)
    return known
  }

  function levelOf(key: NodeKey | null): number {
    const known = (key ? created.get(key)?.level : 0) ?? levelsHere.get(key)
    const level = known ?? pathOf(db, key).length
    if (known === undefined) levelsHere.set(key, level)
    return level
  }

  function skip(node: PackageNode): Step {
    skipped += 1
    return { node, action: 'skip', key: node.key, parent: null, name: nameOf(node) }
  }

  function create(node: PackageNode, wanted: NodeKey | null): Step {
    const above = wanted === null ? undefined : created.get(wanted)
    // Packages may contain trees from before the limit. Deeper nodes are added to the last parent that allows it.
    const isTooDeep = above !== undefined && above.level > maxDepth
    const parent = isTooDeep ? above.parent : wanted
    if (isTooDeep) raised += 1
    const own = nameOf(node)
    const isAmongOthers = parent === null || !created.has(parent)
    if (parent !== null && isAmongOthers && !isOpen(parent)) return skip(node)
    let name = own
    if (isAmongOthers && (node.kind === 'notebook' || mode === 'merge')) {
      name = takenAt(parent, node.kind).take(own)
      if (name !== own) {
        report(node.kind === 'note' ? 'rename-note' : 'rename-root', node.record.id, own, name)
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
      const known = takenAt(parent, 'notebook').reuse(node.record.name)
      if (known) {
        counts.mergedNotebooks += 1
        report('merge-directory', node.record.id, node.record.name)
        return { node, action: 'keep', key: notebookKey(known), parent, name: node.record.name }
      }
    }
    return create(node, parent)
  }

  function sync(node: PackageNode, parent: NodeKey | null): Step {
    const origin = origins.get(node.record.id)
    const own = nameOf(node)
    const here =
      origin && (node.kind === 'note' ? library.find(origin.node.slice(5)) : findNotebook(db, origin.node.slice(9)))
    const isGone = here && ('isTrashed' in here ? here.isTrashed : here.isDeleted)
    if (!origin || !here || isGone) {
      const step = create(node, parent)
      if (step.action === 'skip') return step
      if (here) counts.recreatedResources += 1
      report(node.kind === 'note' ? 'sync-create-note' : 'sync-create-directory', node.record.id, own)
      return step
    }
    const step = { node, key: here.node, parent: here.treeParent, name: own }
    const folder = 'isTrashed' in here ? here.notebookId : here.id
    const isHidden = isLocked(folder)
    if (sourceState(node) === origin.sourceState) {
      if (node.kind === 'note') counts.unchangedNotes += 1
      return { ...step, action: isHidden && node.kind === 'notebook' ? 'skip' : 'keep' }
    }
    const now = 'isTrashed' in here ? stateOf(here.title, here.contentFormat, here.content) : folderStateOf(here)
    const mayChange = access.may(user, 'maintain', here) && !('isTrashed' in here && here.isLocked)
    if (isHidden || !mayChange || now !== origin.storedState) {
      counts.localConflicts += 1
      report('sync-local-conflict', node.record.id, own)
      return { ...step, action: isHidden && node.kind === 'notebook' ? 'skip' : 'keep' }
    }
    counts[node.kind === 'note' ? 'updatedNotes' : 'updatedNotebooks'] += 1
    report(node.kind === 'note' ? 'sync-update-note' : 'sync-update-directory', node.record.id, own)
    return { ...step, action: 'update' }
  }

  const planned = { 'new-root': create, 'into-target': create, merge, sync }[mode]
  for (const node of opened.nodes) {
    const above = node.record.parent ? steps.get(node.record.parent) : undefined
    steps.set(node.key, above?.action === 'skip' ? skip(node) : planned(node, above?.key ?? root))
  }
  if (skipped > 0) {
    const message = localize({
      en: `Skipped, because their folder here is locked or read-only: ${skipped}.`,
      zh: `有 ${skipped} 项内容所在的本地文件夹已锁定或你没有写入权限，已跳过`,
    })
    warnings.push({ type: 'locked-folder', message })
  }

  if (raised > 0) {
    const message = localize({
      en: `Folders and notes can lie in each other up to ${maxDepth} levels deep. What lies deeper comes into the last of them: ${raised}.`,
      zh: `文件夹和笔记最多可嵌套 ${maxDepth} 层，更深的内容将放入最后一层：${raised} 项`,
    })
    warnings.push({ type: 'too-deep', message })
  }

  const { filesHere, filesNeeded } = planFiles()
  counts.attachments = filesNeeded.length
  counts.tags = opened.tags.size
  return { steps, filesHere, filesNeeded, conflicts, conflictCount, warnings, raised, counts }

  function planFiles() {
    const filesHere = new Map<string, string>()
    const filesNeeded: PackageFile[] = []
    const isShown = new Set<string>()
    for (const { node, action } of steps.values()) {
      if (node.kind === 'note' && (action === 'create' || action === 'update')) {
        for (const id of node.record.files) isShown.add(id)
      }
    }
    const findHere = db.prepare('SELECT hash FROM attachments WHERE id = ?').pluck()
    for (const file of opened.files.values()) {
      const here = origins.get(file.id)?.node.slice(5)
      const isSame = here && findHere.get(here) === file.sha256 && access.mayReadFile(user, here)
      if (isSame) filesHere.set(file.id, here)
      if (isSame || file.isMissing) continue
      const holder = file.noteId ? steps.get(noteKey(file.noteId))?.action : undefined
      if (!isShown.has(file.id) && holder !== 'create' && !(file.isDirect && !file.noteId)) continue
      filesNeeded.push(file)
      if (here) report('sync-replace-attachment', file.id, file.filename)
    }
    return { filesHere, filesNeeded }
  }
}

/** Corrects the plan's report for a node that was changed since planning, and is therefore not updated. */
export function noteConflict(plan: Plan, { kind, record }: PackageNode): void {
  const { localConflicts = 0, updatedNotes = 0, updatedNotebooks = 0 } = plan.counts
  const updated = kind === 'note' ? { updatedNotes: updatedNotes - 1 } : { updatedNotebooks: updatedNotebooks - 1 }
  Object.assign(plan.counts, { localConflicts: localConflicts + 1, ...updated })
  plan.conflictCount += 1
  if (plan.conflicts.length >= maxConflicts) return
  const originalName = shortName(kind === 'note' ? record.title : record.name)
  plan.conflicts.push({ action: 'sync-local-conflict', originalName, sourceId: record.id })
}

export function sourceState(node: PackageNode): string {
  return node.kind === 'note' ? node.record.state : folderStateOf(node.record)
}

const nameOf = (node: PackageNode) => (node.kind === 'note' ? node.record.title : node.record.name)

/** The latest import of each record of the package's server into this space. Existing ones win over deleted ones. */
export function findOrigins(
  { db }: Library,
  { manifest }: Pick<OpenedPackage, 'manifest'>,
  { space }: Pick<ImportOptions, 'space'>,
): Map<string, Origin> {
  if (!manifest.sourceInstanceId) return new Map()
  const rows = db
    .prepare(
      `SELECT node, sourceId, sourceState, storedState, userId, workspaceId, gone FROM import_origins JOIN (
         SELECT 'note:' || id AS thing, userId, workspaceId, isTrashed AS gone FROM notes
         UNION ALL SELECT 'notebook:' || id, userId, workspaceId, isDeleted FROM notebooks
         UNION ALL SELECT 'file:' || id, userId, workspaceId, 0 FROM attachments
       ) ON thing = node WHERE sourceInstanceId = ? ORDER BY gone DESC, importedAt`,
    )
    .all(manifest.sourceInstanceId) as (Origin & Resource)[]
  return new Map(rows.filter((row) => isSameSpace(row, space)).map((row) => [row.sourceId, row]))
}

/** Finds free names below existing nodes. Ignores nodes that the user can't see, so that names don't reveal them. */
function takenNames({ db, access }: Library, { user, space, locked }: ImportOptions) {
  const known = new Map<string, ReturnType<typeof readNames>>()
  const inSight = new Map<PackageNode['kind'], ReadonlySet<string>>()
  const owner = space.workspaceId === null ? 'workspaceId IS NULL AND userId = ?' : 'workspaceId = ?'
  const find = {
    notebook: db.prepare(
      `SELECT id, name FROM notebooks WHERE ${owner} AND treeParent IS ? AND isDeleted = 0 ORDER BY sortOrder DESC`,
    ),
    note: db.prepare(`SELECT id, title AS name FROM notes WHERE ${owner} AND treeParent IS ? AND isTrashed = 0`),
  }

  function readInSight(kind: PackageNode['kind']): ReadonlySet<string> {
    const table = `${kind}s`
    const { where, values } = access.rowFilter(user, space, 'read', { table })
    const ids = db.prepare(`SELECT id FROM ${table} WHERE ${where}`).pluck()
    return new Set(ids.all(...values) as string[])
  }

  function readNames(parent: NodeKey | null, kind: PackageNode['kind']) {
    const ids = inSight.get(kind) ?? readInSight(kind)
    inSight.set(kind, ids)
    const all = find[kind].all(space.workspaceId ?? space.userId, parent) as { id: string; name: string }[]
    const rows = all.filter(({ id }) => ids.has(id))
    const names = new Set(rows.map(({ name }) => name))
    const numbers = new Map<string, number>()
    const open = new Map(
      kind === 'note'
        ? []
        : rows
            .filter(({ id }) => !locked.has(id) && access.may(user, 'write', { ...space, node: notebookKey(id) }))
            .map(({ id, name }) => [name, id]),
    )
    return {
      take(name: string): string {
        let free = name
        let number = numbers.get(name) ?? 2
        for (; name && names.has(free); number += 1) free = `${name} (${number})`
        numbers.set(name, number)
        names.add(free)
        return free
      },
      reuse(name: string): string | undefined {
        const id = open.get(name)
        open.delete(name)
        return id
      },
    }
  }

  return (parent: NodeKey | null, kind: PackageNode['kind']) => {
    const at = `${kind} ${parent}`
    const names = known.get(at) ?? readNames(parent, kind)
    known.set(at, names)
    return names
  }
}

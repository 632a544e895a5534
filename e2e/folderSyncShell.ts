/*
 * Plays the desktop side of folder sync in memory: it scans real folders, works out what differs
 * from the last confirmed state and hands the differences to its caller. A folder is first saved
 * with saveConfig, then runNow scans it and replaces the pending items, which the caller fetches,
 * uploads and reports one by one through markUploadResult. A reported success is what makes a file
 * count as synced, so anything that failed comes up again in the next run. The state belongs to
 * one call of syncFolders and is gone with it.
 */
import { createHash } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import { basename, extname, join, relative } from 'node:path'
import type {
  DesktopFolderSync,
  FolderSyncConfig,
  FolderSyncIndexEntry,
  FolderSyncLogEntry,
  FolderSyncPendingItem,
} from '@/platform/desktopBridge'
import { matchesAnyExcludePattern } from '@/settings/folderSync/excludePatterns'

interface KnownFile extends FolderSyncIndexEntry {
  /** The version of the file on the server. */
  syncedAs?: string
}

/**
 * The files are keyed by their path relative to the folder and outlive a run, while the pending
 * items are replaced by each run.
 */
interface SyncedFolder {
  config: FolderSyncConfig
  files: Map<string, KnownFile>
  pending: FolderSyncPendingItem[]
  log: FolderSyncLogEntry[]
}

/**
 * Log messages that start with this text carry settings as JSON, from which scan takes the exclude
 * patterns.
 */
const pushedLine = '__SORNA_FOLDER_SYNC_PREFS__:'
const sha256 = (content: string | Buffer) => createHash('sha256').update(content).digest('hex')

/** Simulates the folder sync of a desktop shell: scans folders and remembers the state of each file. */
export function syncFolders(shell: { chosenFolder: string }): DesktopFolderSync {
  const folders = new Map<string, SyncedFolder>()
  // Throws for an unknown folder. The methods that call it are async, so the caller gets a
  // rejected promise.
  const find = (folderId: string) => {
    const folder = folders.get(folderId)
    if (!folder) throw new Error('This folder is not synced.')
    return folder
  }

  async function scan({ config, files, log }: SyncedFolder): Promise<FolderSyncPendingItem[]> {
    // The newest such message wins; without one, nothing is excluded.
    const pushed = log.findLast(({ message }) => message.startsWith(pushedLine))?.message.slice(pushedLine.length)
    const excluded: string[] = pushed ? JSON.parse(pushed).excludePatterns : []
    const found = new Map<string, Buffer>()
    // Subfolders are read in any case. Without includeSubfolders, a path like 'papers/Letter.docx'
    // is dropped below because of its slash.
    for (const entry of await readdir(config.folderPath, { recursive: true, withFileTypes: true })) {
      const path = relative(config.folderPath, join(entry.parentPath, entry.name))
      const isWanted =
        config.fileTypes.includes(extname(path).toLowerCase()) && !matchesAnyExcludePattern(path, excluded)
      if (!entry.isFile() || !isWanted || (!config.includeSubfolders && path.includes('/'))) continue
      found.set(path, await readFile(join(config.folderPath, path)))
    }
    // Known files that are no longer on disk. The loop below takes out those that turn up under
    // another path, so what remains afterwards was deleted.
    const gone = new Map([...files].filter(([path]) => !found.has(path)))
    const pending: FolderSyncPendingItem[] = []
    const itemOf = (path: string) => ({
      relativePath: path,
      filename: basename(path),
      ext: extname(path),
      sourcePathHash: sha256(join(config.folderPath, path)),
    })
    for (const [path, content] of found) {
      const digest = sha256(content)
      const known = files.get(path)
      // Compares with the confirmed version, not with the last scan, so a file whose upload failed
      // stays pending although it has not changed.
      if (known?.syncedAs === digest) continue
      // An unknown path with the content of a missing file is a rename, as when
      // 'papers/Letter.docx' becomes 'Greetings.docx'. Removing the old entry prevents a deletion
      // of its note and a second match by another file with the same content.
      const before = known ? undefined : [...gone.values()].find(({ syncedAs }) => syncedAs === digest)
      if (before) {
        gone.delete(before.relativePath)
        files.delete(before.relativePath)
      }
      // A renamed file keeps the note of its old path, so that the caller can update that note
      // instead of creating one.
      const noteId = (known ?? before)?.noteId ?? undefined
      const status = before ? 'renamed' : known ? 'changed' : 'new'
      // An entry is stored even before its upload, so a new file that failed is listed as
      // 'changed' next time. A renamed one starts without syncedAs and stays pending until a
      // success is reported.
      files.set(path, { ...known, relativePath: path, status, size: content.length, noteId })
      pending.push({
        ...itemOf(path),
        action: status,
        sha256: digest,
        existingNoteId: noteId,
        contentText: /\.(?:pdf|docx)$/.test(path) ? undefined : content.toString(),
      })
    }
    // The entry stays in files until the deletion is reported as successful, so a failed one is
    // listed again.
    for (const [path, { noteId }] of gone) {
      pending.push({ ...itemOf(path), action: 'delete', sha256: '', existingNoteId: noteId ?? undefined })
    }
    return pending
  }

  return {
    getConfigs: async () => [...folders.values()].map(({ config }) => config),
    async saveConfig(changes) {
      const known = 'folderId' in changes ? find(changes.folderId).config : undefined
      // Later spreads win: the generated values serve a new folder, an existing one keeps its id
      // and creation time, and the changes come last.
      const config = {
        folderId: `folder-${folders.size + 1}`,
        folderPath: '',
        createdAt: new Date().toISOString(),
        ...known,
        ...changes,
      }
      const { folderId } = config
      // Files, pending items and log of an existing folder are kept, so changing a setting doesn't
      // import everything again.
      folders.set(folderId, { files: new Map(), pending: [], log: [], ...folders.get(folderId), config })
      return { ok: true, config }
    },
    removeConfig: async (folderId) => folders.delete(folderId),
    selectFolder: async () => ({ cancelled: false, path: shell.chosenFolder }),
    async runNow(folderId) {
      const folder = find(folderId)
      folder.pending = await scan(folder)
      const count = (action: string) => folder.pending.filter((item) => item.action === action).length
      // Renames are in none of the three counts, and the total still includes files whose deletion
      // is not confirmed yet.
      const stats = {
        total: folder.files.size,
        added: count('new'),
        changed: count('changed'),
        deleted: count('delete'),
      }
      Object.assign(folder.config, { lastScanAt: new Date().toISOString(), lastScanStats: stats })
      return { ok: true, ...stats }
    },
    async getPendingUploads(folderId) {
      const { config, pending } = find(folderId)
      return { ok: true, config, pending }
    },
    async getUploadFile(folderId, path) {
      const content = await readFile(join(find(folderId).config.folderPath, path))
      return { ok: true, buffer: content.toString('base64') }
    },
    async markUploadResult(folderId, path, { success, skipped, noteId, error }) {
      const { files, pending } = find(folderId)
      const item = pending.find(({ relativePath }) => relativePath === path)
      const file = files.get(path)
      // A result for a path that the latest scan did not list is ignored.
      if (!item || !file) return
      if (item.action === 'delete' && success) files.delete(path)
      const failure = error?.startsWith('SYNC_CONFLICT:') ? 'conflict' : 'error'
      const status = success && !error ? 'synced' : skipped ? 'skipped' : failure
      // Without success, syncedAs keeps its old value, and a result without a note id leaves the
      // known one in place.
      Object.assign(file, { status, error, noteId: noteId ?? file.noteId }, success && { syncedAs: item.sha256 })
    },
    async appendLog(folderId, type, message) {
      const { config, log } = find(folderId)
      const createdAt = new Date().toISOString()
      log.push({ id: log.length, createdAt, type, message })
      // The time of the last sync depends on how this message begins, so the wording must match
      // what the caller logs.
      if (message.startsWith('Sync completed')) config.lastSyncedAt = createdAt
    },
    getLogs: async (folderId) => find(folderId).log,
    getIndex: async (folderId) => [...find(folderId).files.values()],
  }
}

import { randomUUID } from 'node:crypto'
import { createWriteStream, existsSync, readdirSync, statSync } from 'node:fs'
import { access, constants, mkdir, open, readdir, rename, rm, stat, unlink, writeFile } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve } from 'node:path'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { BackupDirCheck, BackupEntry, BackupType } from '@/api/routes/admin'
import { toDateKey, twoDigits } from '@/lib/dateKeys'
import { codeOf } from '@/lib/errors'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { freeBytes } from '../data/freeBytes'
import { readSetting, writeSetting } from '../data/siteSettings'
import { openZip } from '../files/zip'
import { HttpError, notFound } from '../httpError'
import { parseStoredJson } from '../requests/json'
import type { Services } from '../services'
import { countRows, inspectDatabase } from './inspect'

/** The beginning of a backup's file name. Only automatic backups are deleted automatically. */
export type BackupOrigin = 'auto' | 'manual' | 'upload' | 'pre-restore'

export interface BackupManifest {
  form: 1
  createdAt: string
  notes: number
  notebooks: number
  schemaVersion: number
  /** Ids of files that were missing when the backup was made. */
  missing: string[]
}

export type BackupStore = ReturnType<typeof createBackupStore>

export const databaseInZip = 'sorna-note.db'
export const manifestInZip = 'backup.json'
export const keyInZip = 'secret.key'
export const directorySetting = 'backup.directory'
/** The backup folder, if it was on another disk than the data when it was last used. */
export const otherDiskSetting = 'backup.directory.otherDisk'
/**
 * The names of the backups made here, since other servers may use the same folder. Like the folder, they outlast
 * restores. An id in the backups would not do: a copied data folder would bring it along.
 */
export const ownBackupsSetting = 'backup.directory.own'
/** Milliseconds by which the clocks of network disks may differ. */
const clockTolerance = 60_000

/** Lists, receives and deletes backups. Their folder may be on another disk. */
export function createBackupStore({ settings, db, files }: Services) {
  const entryCache = new Map<string, BackupEntry>()

  const defaultFolder = join(settings.dataFolder, 'backups')
  const folder = () => readSetting(db, directorySetting) || settings.backupFolder || defaultFolder
  const saveOwnNames = (names: string[]) => writeSetting(db, ownBackupsSetting, JSON.stringify(names))

  function ownNames(): string[] {
    const stored = readSetting(db, ownBackupsSetting)
    if (stored) return parseStoredJson(stored)
    // Servers from before this list surely made those in their data folder. Others may have made those elsewhere.
    const names = existsSync(defaultFolder) ? readdirSync(defaultFolder) : []
    saveOwnNames(names.filter((name) => /^(?:auto|manual|pre-restore)-/.test(name)))
    return ownNames()
  }

  /** Returns the backup folder. Call before writing to it: throws if its disk isn't mounted. */
  async function openFolder(): Promise<string> {
    const path = folder()
    // Other folders are never created, since their disk may just not be mounted.
    if (path === defaultFolder) await mkdir(path, { recursive: true, mode: 0o700 })
    requireMountedDisk(path)
    return path
  }

  /** Detects an unmounted disk: its mount point is then an empty folder on the disk of the data. */
  function requireMountedDisk(path: string): void {
    const wasOnOtherDisk = readSetting(db, otherDiskSetting) === path
    if (!isSameVolume(path)) {
      if (!wasOnOtherDisk && existsSync(path)) writeSetting(db, otherDiskSetting, path)
      return
    }
    if (!wasOnOtherDisk) return
    throw new HttpError(503, 'BACKUP_DISK_MISSING', {
      en: `The disk of the backup folder ${path} is not mounted. Mount it. To keep backups on the disk of the data from now on, choose the folder again in the settings.`,
      zh: `备份目录 ${path} 所在的磁盘未挂载，请先挂载。如需改为把备份保存在数据所在的磁盘，请在设置中重新选择该目录`,
    })
  }

  /** Adds a complete file to the list, by renaming it within its folder. */
  async function add(path: string, origin: BackupOrigin, type: BackupType): Promise<BackupEntry> {
    const folder = dirname(path)
    const filename = await reserveFilename(folder, origin, type)
    await rename(path, join(folder, filename))
    if (origin !== 'upload') addOwn(filename)
    const entry = await findEntry(folder, filename)
    if (!entry) throw new Error('The backup could not be read again.')
    return entry
  }

  const addOwn = (filename: string) => saveOwnNames([...ownNames(), filename])

  /** Newest first. Backups that are dated in the future come last. Unreadable files are left out. */
  async function list(): Promise<BackupEntry[]> {
    const path = folder()
    const names = await readdir(path).catch(() => [] as string[])
    const entries: BackupEntry[] = []
    // A few at a time, since each unpacked database needs a worker thread.
    await forEachConcurrent(names.filter(isBackup), async (name) => {
      const entry = await findEntry(path, name)
      if (entry) entries.push(entry)
    })
    const sortDate = (backup: BackupEntry) => (isDatedInFuture(backup) ? '' : backup.createdAt)
    return entries.sort((a, b) => sortDate(b).localeCompare(sortDate(a)) || b.filename.localeCompare(a.filename))
  }

  const isOwn = (filename: string) => ownNames().includes(filename)

  /** Without those of other servers. Newest first. */
  const listOwn = async () => (await list()).filter(({ filename }) => isOwn(filename))

  async function findEntry(path: string, filename: string): Promise<BackupEntry | undefined> {
    try {
      const file = join(path, filename)
      const { size, mtimeMs } = await stat(file)
      const key = `${file}:${size}:${mtimeMs}`
      const entry = entryCache.get(key) ?? (await readEntry(file, filename, size, new Date(mtimeMs).toISOString()))
      entryCache.set(key, entry)
      return entry
    } catch {
      return undefined // Not a backup, or just deleted.
    }
  }

  async function readEntry(file: string, filename: string, size: number, modifiedAt: string): Promise<BackupEntry> {
    if (await isArchive(file)) {
      const { createdAt, notes, notebooks, schemaVersion, missing } = await readManifest(file)
      const type = /\.zip$/i.test(filename) ? 'full' : 'db-only'
      const counts = { noteCount: notes, notebookCount: notebooks, missingFiles: missing?.length }
      return { filename, size, type, createdAt, schemaVersion, ...counts }
    }
    const inspection = await inspectDatabase(file)
    return {
      filename,
      size,
      type: 'db-only',
      createdAt: modifiedAt,
      noteCount: countRows(inspection, 'notes'),
      notebookCount: countRows(inspection, 'notebooks'),
      schemaVersion: inspection.migrations.length,
    }
  }

  /** Writes an upload to a hidden file, and returns its path. Incomplete uploads are deleted. */
  async function receive(content: Readable): Promise<string> {
    const path = join(await openFolder(), `.making-upload-${randomUUID()}`)
    try {
      await pipeline(content, createWriteStream(path, { mode: 0o600, flush: true }))
      return path
    } catch (error) {
      await rm(path, { force: true })
      throw error
    }
  }

  /** Only finds names in the list, so that `filename` can't point outside the folder. */
  async function find(filename: string): Promise<BackupEntry & { path: string }> {
    const entry = (await list()).find((one) => one.filename === filename)
    if (!entry) throw notFound()
    return { ...entry, path: join(folder(), entry.filename) }
  }

  async function remove(filename: string): Promise<void> {
    const { path } = await find(filename)
    // Without permission, `rm` would report that the file is no directory.
    await unlink(path)
    saveOwnNames(ownNames().filter((name) => name !== filename))
  }

  async function isWritable(path: string): Promise<boolean> {
    const probe = join(path, `.making-probe-${randomUUID()}`)
    try {
      await access(path, constants.W_OK)
      await writeFile(probe, 'probe')
      await rm(probe)
      return true
    } catch {
      return false
    }
  }

  function isSameVolume(path: string): boolean {
    try {
      return statSync(path).dev === statSync(settings.dataFolder).dev
    } catch {
      return false
    }
  }

  /** Whether the folder can be used for backups. Refuses folders whose files are served to clients. */
  async function checkFolder(enteredPath: string): Promise<BackupDirCheck> {
    if (!isAbsolute(enteredPath)) return { ok: false, resolved: enteredPath, reason: 'NOT_ABSOLUTE' }
    const path = resolve(enteredPath)
    const isInside = (outer: string) => !relative(resolve(outer), path).startsWith('..')
    if ([files.folder, settings.clientFolder].some(isInside)) return { ok: false, resolved: path, reason: 'SERVED' }
    await makeFolders(path).catch(() => {}) // `isWritable` reports the failure.
    if (!(await isWritable(path))) return { ok: false, resolved: path, reason: 'NOT_WRITABLE' }
    return { ok: true, resolved: path, freeBytes: freeBytes(path), sameVolume: isSameVolume(path) }
  }

  async function chooseFolder(enteredPath: string): Promise<BackupDirCheck> {
    const result = await checkFolder(enteredPath)
    if (result.ok) {
      const path = result.resolved ?? enteredPath
      writeSetting(db, directorySetting, path)
      writeSetting(db, otherDiskSetting, result.sameVolume ? '' : path)
    }
    return result
  }

  return {
    folder,
    openFolder,
    add,
    addOwn,
    receive,
    list,
    listOwn,
    isOwn,
    find,
    remove,
    isWritable,
    isSameVolume,
    checkFolder,
    chooseFolder,
  }
}

/** Creates an empty file, which is never listed, so that no other server takes the name. */
async function reserveFilename(folder: string, origin: BackupOrigin, type: BackupType): Promise<string> {
  for (let time = Date.now(); ; time += 1) {
    const filename = createFilename(origin, type, new Date(time))
    try {
      await writeFile(join(folder, filename), '', { flag: 'wx' })
      return filename
    } catch (error) {
      if (codeOf(error) !== 'EEXIST') throw error
    }
  }
}

export function createFilename(origin: BackupOrigin, type: BackupType, date = new Date()): string {
  const time = `${twoDigits(date.getHours())}${twoDigits(date.getMinutes())}${twoDigits(date.getSeconds())}`
  const milliseconds = String(date.getMilliseconds()).padStart(3, '0')
  return `${origin}-${toDateKey(date)}-${time}-${milliseconds}${type === 'full' ? '-full.zip' : '.bak'}`
}

const isBackup = (name: string) => /^[^.].*\.(?:bak|zip)$/i.test(name)

/** The clock was wrong when the backup was made, so its date is unknown. */
export function isDatedInFuture({ createdAt }: Pick<BackupEntry, 'createdAt'>, now = new Date()): boolean {
  return Date.parse(createdAt) > now.getTime() + clockTolerance
}

/** Whether the backup is an archive. Older versions stored the bare database. */
export async function isArchive(path: string): Promise<boolean> {
  const file = await open(path)
  const { buffer } = await file.read(Buffer.alloc(4), 0, 4, 0).finally(() => file.close())
  return buffer.toString('latin1') === 'PK\x03\x04'
}

export async function readManifest(path: string): Promise<BackupManifest & { hasKey: boolean }> {
  const archive = await openZip(path)
  try {
    const manifest = archive.entries.get(manifestInZip)
    if (!manifest || !archive.entries.has(databaseInZip)) throw notABackup()
    const content = (await manifest.json()) as BackupManifest
    // The list and the schedule need a valid date.
    if (Number.isNaN(Date.parse(content.createdAt))) throw notABackup()
    return { ...content, hasKey: archive.entries.has(keyInZip) }
  } finally {
    archive.close()
  }
}

export function notABackup(): HttpError {
  return new HttpError(422, 'NO_BACKUP', {
    en: 'This file is not a backup of sorna-note.',
    zh: '该文件不是 sorna-note 的备份',
  })
}

/** Not `mkdir` with `recursive`, which never returns for some paths, such as those in /proc. */
async function makeFolders(path: string): Promise<void> {
  if (existsSync(path)) return
  await makeFolders(dirname(path))
  await mkdir(path, { mode: 0o700 })
}

/*
 * Brings paths of vault files and links to one form, `a/b/c` without a leading slash, and sorts
 * files by path or extension. `decodePath` cleans the text, then `joinPath` resolves it segment by
 * segment; the directory, base name and skip checks start from that result. Media kinds and MIME
 * types share one table.
 */
import { getFileExtension } from '@/lib/fileKinds'

export type VaultEntryKind = 'note' | 'image' | 'video' | 'audio' | 'pdf' | 'attachment' | 'skipped'

export const defaultVaultName = 'Obsidian Vault'

/**
 * Also decides the kind: `vaultKindOf` reads the part before the slash, so an added `audio/…`
 * entry makes its extension an audio file.
 */
const mimeTypes: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  svg: 'image/svg+xml',
  bmp: 'image/bmp',
  ico: 'image/x-icon',
  avif: 'image/avif',
  mp4: 'video/mp4',
  webm: 'video/webm',
  mov: 'video/quicktime',
  m4v: 'video/x-m4v',
  ogv: 'video/ogg',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  ogg: 'audio/ogg',
  m4a: 'audio/mp4',
  aac: 'audio/aac',
  flac: 'audio/flac',
  pdf: 'application/pdf',
}

const ignoredFolders = new Set(['.obsidian', '.trash', '.git', '.svn', '__macosx', 'node_modules'])
const ignoredFiles = new Set(['.ds_store', 'thumbs.db', 'desktop.ini'])
const allowedHiddenName = '.attachments'

/** Normalizes a link target or the path of a picked file: resolves `.`, `..`, escapes and backslashes. */
export const normalizeVaultPath = (path: string | null | undefined) => joinPath([], decodePath(path))

/** Resolves a target relative to `folder`. A leading slash means the vault's root. */
export function resolveRelativeVaultPath(folder: string, target: string): string {
  // Decoded before the test for a leading slash, so `%2FImages/a.png` counts from the root too.
  const path = decodePath(target)
  // An empty folder splits into `['']`, which the filter drops. From `Notes/Daily`, `../img/a.png`
  // gives `Notes/img/a.png`.
  return joinPath(path.startsWith('/') ? [] : normalizeVaultPath(folder).split('/').filter(Boolean), path)
}

/** Decoded and in NFC, since macOS decomposes accents in file names, but not in texts. */
function decodePath(text: string | null | undefined): string {
  const path = tryDecodeUri((text ?? '').trim()).normalize('NFC')
  // Markdown allows targets in angle brackets, as in `<my file.md>`.
  return (/^<.*>$/s.test(path) ? path.slice(1, -1) : path).replaceAll('\\', '/')
}

function joinPath(folders: readonly string[], path: string): string {
  const segments = [...folders]
  for (const part of path.split('/')) {
    const segment = part.trim()
    // `pop` does nothing on an empty list, so a path can't climb above the root: `../../a.md`
    // gives `a.md`.
    if (segment === '..') segments.pop()
    else if (segment && segment !== '.') segments.push(segment)
  }
  return segments.join('/')
}

function tryDecodeUri(text: string): string {
  try {
    // Throws on a stray percent sign, as in `100% done.md`; such a text is kept as it is.
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

export function vaultDirName(path: string): string {
  const normalizedPath = normalizeVaultPath(path)
  // Without a slash the index is -1, and `slice` would cut off the last character; the maximum
  // turns it into ''.
  return normalizedPath.slice(0, Math.max(0, normalizedPath.lastIndexOf('/')))
}

export function vaultBaseName(path: string): string {
  const normalizedPath = normalizeVaultPath(path)
  return normalizedPath.slice(normalizedPath.lastIndexOf('/') + 1)
}

export const vaultExtension = (name: string) => getFileExtension(name.split(/[\\/]/).at(-1) ?? '')

export const sanitizeVaultFolderName = (name: string) => cleanFolderName(name) || defaultVaultName

/** '' if no valid character is left. */
export function cleanFolderName(name: string): string {
  const plain = name
    // biome-ignore lint/suspicious/noControlCharactersInRegex: names from archives may hold them
    .replace(/[\u0000-\u001f\u007f<>:"/\\|?*]+/g, ' ')
    .replace(/\s+/g, ' ')
    .replace(/^[\s.]+|[\s.]+$/g, '')
  // Split by code points, so the cut at 60 can't halve a surrogate pair. The cut may end at a
  // space, hence the second trim.
  const characters = [...plain]
  return characters.length > 60 ? characters.slice(0, 60).join('').trim() : plain
}

export function vaultKindOf(name: string): Exclude<VaultEntryKind, 'skipped'> {
  const extension = vaultExtension(name)
  if (extension === 'md' || extension === 'markdown') return 'note'
  if (extension === 'pdf') return 'pdf'
  const family = /^(image|video|audio)\//.exec(mimeTypes[extension] ?? '')?.[1]
  return (family as 'image' | 'video' | 'audio' | undefined) ?? 'attachment'
}

export const vaultMimeType = (name: string) => mimeTypes[vaultExtension(name)] ?? 'application/octet-stream'

/** Whether the path belongs to a program or the system, not to the user. */
export function isSkippedVaultPath(path: string): boolean {
  const segments = normalizeVaultPath(path).split('/').filter(Boolean)
  // Takes the file name off, so that `segments` holds just the folders. An empty path has no name
  // and counts as skipped.
  const name = segments.pop()?.toLowerCase()
  const isHidden = (segment: string) => segment.startsWith('.') && segment !== allowedHiddenName
  return (
    !name ||
    segments.some((folder) => ignoredFolders.has(folder.toLowerCase()) || isHidden(folder)) ||
    ignoredFiles.has(name) ||
    name.startsWith('._') ||
    isHidden(name)
  )
}

/* File and folder names that are valid on all systems. Shared by the archives of the client and the server. */

/** In bytes. File systems allow 255; the rest is for a number. */
const maxSize = 200
const deviceName = /^(?:con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i
/** Names that programs hide or reserve. */
const hiddenName = /^(?:\.|(?:node_modules|__macosx|thumbs\.db|desktop\.ini)$)/i

/** Replaces invalid characters by underscores. */
export function sanitizeFileName(name: string | null | undefined, whenEmpty: string): string {
  const clean = (name ?? '')
    .replace(/\s+/g, ' ')
    .replace(/[/\\?<>:*|"\p{Cc}\p{Cs}]/gu, '_')
    .trim()
  return clean || whenEmpty
}

export type ArchiveFolder = ReturnType<typeof createArchiveFolder>

export function createArchiveFolder(name: string) {
  let count = 0
  const notes = createFolderNames()
  const assets = createFolderNames()
  const paths = new Map<string, string>()
  notes.take('assets')
  return {
    name,
    noteCount: () => count,
    /** Returns the file name of the next note. If the title is taken, adds the note's position in the folder. */
    nextNote(title: string): string {
      count += 1
      return notes.take(`${title}.md`, count)
    },
    /** The path of a file that was already added, by its `key`. */
    pathOf: (key: string): string | undefined => paths.get(key),
    /** Reserves a path for a new file. Call only if `pathOf` has none, so that each file is stored once. */
    placeAsset(key: string, wanted: string): string {
      const path = `assets/${assets.take(wanted)}`
      paths.set(key, path)
      return path
    },
  }
}

/**
 * Unique names within a folder, ignoring case and Unicode normalization, as some file systems do. `take` returns the
 * given name, or adds the first free number from `number` on.
 */
function createFolderNames() {
  const taken = new Set<string>()
  return {
    take(wanted: string, number = 2): string {
      const name = unpackableName(wanted)
      const [stem, ending] = splitExtension(name)
      let free = name
      for (let next = number; taken.has(keyOf(free)); next += 1) free = `${stem}_${next}${ending}`
      taken.add(keyOf(free))
      return free
    },
  }
}

/** Shortens the name to 200 bytes, and changes reserved and hidden names. */
function unpackableName(name: string): string {
  if (/^\.+$/.test(name)) return name.replaceAll('.', '_')
  const [stem, ending] = splitExtension(name)
  let short = ''
  let remaining = maxSize - ending.length
  for (const character of stem) {
    remaining -= bytesOf(character)
    if (remaining < 0) break
    short += character
  }
  return (short + ending)
    .replace(/[. ]+$/, (end) => '_'.repeat(end.length))
    .replace(deviceName, '_$&')
    .replace(hiddenName, '_$&')
}

const keyOf = (name: string) => name.normalize('NFC').toLowerCase()

const bytesOf = (text: string) => new TextEncoder().encode(text).length

function splitExtension(name: string): [stem: string, ending: string] {
  const ending = /(?<=.)\.[a-z\d]{1,10}$/i.exec(name)?.[0] ?? ''
  return [name.slice(0, name.length - ending.length), ending]
}

export function createArchiveFolders() {
  const folders = new Map<string, ArchiveFolder>()
  const byName = new Map<string, ArchiveFolder>()
  return {
    open(name: string): ArchiveFolder {
      const known = byName.get(name)
      if (known) return known
      const unpackable = unpackableName(sanitizeFileName(name, '_'))
      const folder = folders.get(keyOf(unpackable)) ?? createArchiveFolder(unpackable)
      folders.set(keyOf(unpackable), folder)
      byName.set(name, folder)
      return folder
    },
    counts(): { name: string; count: number }[] {
      return [...folders.values()].map(({ name, noteCount }) => ({ name, count: noteCount() }))
    },
  }
}

export const addressOfAsset = (path: string) => `./${encodePath(path)}`

/** Encodes a path for Markdown and HTML. Letters of all languages stay readable. */
export function encodePath(path: string): string {
  const special = /[\s%#?&()[\]<>'"`$\\^{}|*~=]/g
  /** `encodeURIComponent` doesn't encode some characters with a meaning in Markdown. */
  const encode = (character: string) =>
    encodeURIComponent(character).replace(/^[^%]$/, `%${character.charCodeAt(0).toString(16)}`)
  return path.replace(special, encode)
}

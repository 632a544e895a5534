/* File and folder names that are valid on all systems. Shared by the archives of the client and the server. */

/** File systems allow 255. The rest is for a number such as `_2`. */
const maxNameBytes = 200
const deviceName = /^(?:con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i
/** Names that programs hide or reserve. */
const hiddenName = /^(?:\.|(?:node_modules|__macosx|thumbs\.db|desktop\.ini)$)/i

/** Replaces invalid characters by underscores. */
export function sanitizeFileName(name: string | null | undefined, fallback: string): string {
  const clean = (name ?? '')
    .replace(/\s+/g, ' ')
    .replace(/[/\\?<>:*|"\p{Cc}\p{Cs}]/gu, '_')
    .trim()
  return clean || fallback
}

export type ArchiveFolder = ReturnType<typeof createArchiveFolder>

export function createArchiveFolder(name: string) {
  let count = 0
  const notes = createFolderNames()
  const assets = createFolderNames()
  const paths = new Map<string, string>()
  notes.reserveName('assets')
  return {
    name,
    noteCount: () => count,
    /** Returns the file name of the next note. If the title is taken, adds the note's position in the folder. */
    addNote(title: string): string {
      count += 1
      return notes.reserveName(`${title}.md`, count)
    },
    /** The path of a file that was already added, by its `key`. */
    getAssetPath: (key: string): string | undefined => paths.get(key),
    /** Reserves a path for a new file. Call only if `getAssetPath` has none, so that each file is stored once. */
    reserveAssetPath(key: string, requestedName: string): string {
      const path = `assets/${assets.reserveName(requestedName)}`
      paths.set(key, path)
      return path
    },
  }
}

/** Unique names in a folder, ignoring case and Unicode normalization. Adds the first free number from `number` on. */
function createFolderNames() {
  const reservedNames = new Set<string>()
  return {
    reserveName(requestedName: string, number = 2): string {
      const name = toPortableName(requestedName)
      const [stem, extension] = splitExtension(name)
      let unique = name
      for (let next = number; reservedNames.has(keyOf(unique)); next += 1) unique = `${stem}_${next}${extension}`
      reservedNames.add(keyOf(unique))
      return unique
    },
  }
}

/** Shortens the name to 200 bytes, and changes reserved and hidden names. */
function toPortableName(name: string): string {
  if (/^\.+$/.test(name)) return name.replaceAll('.', '_')
  const [stem, extension] = splitExtension(name)
  let short = ''
  let remaining = maxNameBytes - extension.length
  for (const character of stem) {
    remaining -= bytesOf(character)
    if (remaining < 0) break
    short += character
  }
  return (short + extension)
    .replace(/[. ]+$/, (end) => '_'.repeat(end.length))
    .replace(deviceName, '_$&')
    .replace(hiddenName, '_$&')
}

const keyOf = (name: string) => name.normalize('NFC').toLowerCase()

const bytesOf = (text: string) => new TextEncoder().encode(text).length

function splitExtension(name: string): [stem: string, ending: string] {
  const extension = /(?<=.)\.[a-z\d]{1,10}$/i.exec(name)?.[0] ?? ''
  return [name.slice(0, name.length - extension.length), extension]
}

export function createArchiveFolders() {
  const folders = new Map<string, ArchiveFolder>()
  const byName = new Map<string, ArchiveFolder>()
  return {
    open(name: string): ArchiveFolder {
      const existing = byName.get(name)
      if (existing) return existing
      const portableName = toPortableName(sanitizeFileName(name, '_'))
      const folder = folders.get(keyOf(portableName)) ?? createArchiveFolder(portableName)
      folders.set(keyOf(portableName), folder)
      byName.set(name, folder)
      return folder
    },
    counts(): { name: string; count: number }[] {
      return [...folders.values()].map(({ name, noteCount }) => ({ name, count: noteCount() }))
    },
  }
}

export const getAssetUrl = (path: string) => `./${encodePath(path)}`

/** Encodes a path for Markdown and HTML. Letters of all languages stay readable. */
export function encodePath(path: string): string {
  const special = /[\s%#?&()[\]<>'"`$\\^{}|*~=]/g
  /** `encodeURIComponent` doesn't encode some characters with a meaning in Markdown. */
  const encode = (character: string) =>
    encodeURIComponent(character).replace(/^[^%]$/, `%${character.charCodeAt(0).toString(16)}`)
  return path.replace(special, encode)
}

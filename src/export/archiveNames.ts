/*
 * Names of files and folders that every system can unpack, in the browser's archives and the server's.
 */

/** With room for a number and the folder before it, below the 255 bytes that file systems allow. */
const maxSize = 200
const deviceName = /^(?:con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i
/** Programs don't show these, or take them for their own. */
const hiddenName = /^(?:\.|(?:node_modules|__macosx|thumbs\.db|desktop\.ini)$)/i

/** What a file system refuses becomes an underscore. */
export function sanitizeFileName(name: string | null | undefined, whenEmpty: string): string {
  const clean = (name ?? '')
    .replace(/\s+/g, ' ')
    .replace(/[/\\?<>:*|"\p{Cc}\p{Cs}]/gu, '_')
    .trim()
  return clean || whenEmpty
}

export type ArchiveFolder = ReturnType<typeof createArchiveFolder>

/** One folder of an archive: its notes, and their files in `assets/`. */
export function createArchiveFolder(name: string) {
  let count = 0
  const notes = createFolderNames()
  const assets = createFolderNames()
  const paths = new Map<string, string>()
  notes.take('assets')
  return {
    name,
    noteCount: () => count,
    /** The file of the next note. One whose title is taken gets its place among the notes as its number. */
    nextNote(title: string): string {
      count += 1
      return notes.take(`${title}.md`, count)
    },
    /** The path of a file that the folder holds already. */
    pathOf: (key: string): string | undefined => paths.get(key),
    /** Keeps one copy of each file, however many notes show it. */
    placeAsset(key: string, wanted: string): string {
      const path = `assets/${assets.take(wanted)}`
      paths.set(key, path)
      return path
    },
  }
}

/**
 * The names of one folder. Some systems don't tell capitals apart, nor two ways to write the same letter. `take` gives the
 * name, or the first free one with a number, which begins with `number`.
 */
function createFolderNames() {
  const taken = new Set<string>()
  return {
    take(wanted: string, number = 2): string {
      const name = unpackableName(wanted)
      const [stem, ending] = partName(name)
      let free = name
      for (let next = number; taken.has(keyOf(free)); next += 1) free = `${stem}_${next}${ending}`
      taken.add(keyOf(free))
      return free
    },
  }
}

/** Never longer than 200 bytes, never a name that means something to the system or stays hidden. */
function unpackableName(name: string): string {
  if (/^\.+$/.test(name)) return name.replaceAll('.', '_')
  const [stem, ending] = partName(name)
  let short = ''
  let room = maxSize - ending.length
  for (const character of stem) {
    room -= bytesOf(character)
    if (room < 0) break
    short += character
  }
  return (short + ending)
    .replace(/[. ]+$/, (end) => '_'.repeat(end.length))
    .replace(deviceName, '_$&')
    .replace(hiddenName, '_$&')
}

const keyOf = (name: string) => name.normalize('NFC').toLowerCase()

const bytesOf = (text: string) => new TextEncoder().encode(text).length

function partName(name: string): [stem: string, ending: string] {
  const ending = /(?<=.)\.[a-z\d]{1,10}$/i.exec(name)?.[0] ?? ''
  return [name.slice(0, name.length - ending.length), ending]
}

/** Folders of one name share one folder. */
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
    /** In the order in which they were first needed. */
    counts(): { name: string; count: number }[] {
      return [...folders.values()].map(({ name, noteCount }) => ({ name, count: noteCount() }))
    },
  }
}

export const addressOfAsset = (path: string) => `./${encodePath(path)}`

/** A path as an address in Markdown or HTML: letters of all languages stay readable. */
export function encodePath(path: string): string {
  const marks = /[\s%#?&()[\]<>'"`$\\^{}|*~=]/g
  /** The encoder leaves some marks alone that mean something in Markdown. */
  const encode = (mark: string) => encodeURIComponent(mark).replace(/^[^%]$/, `%${mark.charCodeAt(0).toString(16)}`)
  return path.replace(marks, encode)
}

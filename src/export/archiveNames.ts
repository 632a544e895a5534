/*
 * Names of files and folders that every system can unpack, in the browser's archives and the server's.
 */

/** What a file system refuses becomes an underscore. */
export function sanitizeFileName(name: string | null | undefined, whenEmpty: string): string {
  const clean = (name ?? '')
    .replace(/\s+/g, ' ')
    .replace(/[/\\?<>:*|"\p{Cc}\p{Cs}]/gu, '_')
    .trim()
  return clean || whenEmpty
}

/** With room for a number and the folder before it, below the 255 bytes that file systems allow. */
const maxBytes = 200
const deviceName = /^(?:con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i
const bytesOf = (text: string) => new TextEncoder().encode(text).length

/** Never longer than 200 bytes, never a name that means something to the system. */
function unpackableName(name: string): string {
  if (/^\.+$/.test(name)) return name.replaceAll('.', '_')
  const [stem, ending] = partName(name)
  let short = ''
  let room = maxBytes - ending.length
  for (const character of stem) {
    room -= bytesOf(character)
    if (room < 0) break
    short += character
  }
  return (short + ending).replace(/[. ]+$/, (end) => '_'.repeat(end.length)).replace(deviceName, '_$&')
}

function partName(name: string): [stem: string, ending: string] {
  const ending = /(?<=.)\.[a-z\d]{1,10}$/i.exec(name)?.[0] ?? ''
  return [name.slice(0, name.length - ending.length), ending]
}

/** The names of one folder. Some systems don't tell capitals apart, nor two ways to write the same letter. */
class FolderNames {
  private readonly taken = new Set<string>()

  /** The name, or the first free one with a number, which begins with `number`. */
  take(wanted: string, number = 2): string {
    const name = unpackableName(wanted)
    const [stem, ending] = partName(name)
    let free = name
    for (let next = number; this.taken.has(keyOf(free)); next += 1) free = `${stem}_${next}${ending}`
    this.taken.add(keyOf(free))
    return free
  }
}

const keyOf = (name: string) => name.normalize('NFC').toLowerCase()

/** One folder of an archive: its notes, and their files in `assets/`. */
export class ArchiveFolder {
  count = 0
  private readonly notes = new FolderNames()
  private readonly assets = new FolderNames()
  private readonly paths = new Map<string, string>()

  constructor(readonly name: string) {
    this.notes.take('assets')
  }

  /** The file of the next note. One whose title is taken gets its place among the notes as its number. */
  nextNote(title: string): string {
    this.count += 1
    return this.notes.take(`${title}.md`, this.count)
  }

  /** The path of a file that the folder holds already. */
  pathOf(key: string): string | undefined {
    return this.paths.get(key)
  }

  /** Keeps one copy of each file, however many notes show it. */
  placeAsset(key: string, wanted: string): string {
    const path = `assets/${this.assets.take(wanted)}`
    this.paths.set(key, path)
    return path
  }
}

/** Folders of one name share one folder. */
export class ArchiveFolders {
  private readonly folders = new Map<string, ArchiveFolder>()
  private readonly byName = new Map<string, ArchiveFolder>()

  open(name: string): ArchiveFolder {
    const known = this.byName.get(name)
    if (known) return known
    const unpackable = unpackableName(sanitizeFileName(name, '_'))
    const folder = this.folders.get(keyOf(unpackable)) ?? new ArchiveFolder(unpackable)
    this.folders.set(keyOf(unpackable), folder)
    this.byName.set(name, folder)
    return folder
  }

  /** In the order in which they were first needed. */
  counts(): { name: string; count: number }[] {
    return [...this.folders.values()].map(({ name, count }) => ({ name, count }))
  }
}

/** A path as an address in Markdown or HTML: letters of all languages stay readable. */
export function addressOfAsset(path: string): string {
  const marks = /[\s%#?&()[\]<>'"`$\\^{}|*~=]/g
  /** The encoder leaves some marks alone that mean something in Markdown. */
  const encode = (mark: string) => encodeURIComponent(mark).replace(/^[^%]$/, `%${mark.charCodeAt(0).toString(16)}`)
  return `./${path.replace(marks, encode)}`
}

import { api } from '@/api'
import { parseNoteLink } from '@/content/noteLink'
import { messageOf } from '@/lib/errors'
import { vaultBaseName } from './obsidian/vaultPaths'

/*
 * `Other.md#chapter` leads to a block of a note that arrives with it. Blocks have their ids only once a note is stored:
 * until then, the link holds the name of the heading.
 */

const awaited = /note:[\da-f-]{36}#blk:heading-[\w-]+/gi
const maxName = 300
/** No note has more that anybody links to. */
const maxBlocks = 100_000

/** What stands behind a note's address for the place in it that a link names. */
export function blockNamedIn(target: string, fileName: string): string {
  const written = decoded(target.trim().replace(/^<|>$/g, ''))
  const at = written.indexOf('#')
  // Names of files hold such signs, too.
  if (at === -1 || vaultBaseName(written) === fileName) return ''
  const name = written.slice(at + 1).trim()
  const [, blockId] = /^\^(blk_[\w-]{6,})$/.exec(name) ?? []
  if (blockId) return `#blk:${blockId}`
  return name && name.length <= maxName && !name.startsWith('^') ? `#blk:heading-${encodeName(name)}` : ''
}

export const namesHeading = (text: string) => text.includes('#blk:heading-')

/** The links that still hold a heading's name, and what becomes of each: where there is none, it leads to the whole note. */
export async function findHeadings(texts: Iterable<string>): Promise<ReadonlyMap<string, string>> {
  const found = new Map<string, string>()
  const listed = new Map<string, Awaited<ReturnType<typeof listHeadings>>>()
  for (const text of texts) {
    for (const [link] of text.matchAll(awaited)) {
      const { noteId, blockId } = parseNoteLink(link) ?? {}
      if (!noteId || !blockId || found.has(link)) continue
      const headings = listed.get(noteId) ?? (await listHeadings(noteId))
      listed.set(noteId, headings)
      const heading = pick(headings, decodeName(blockId.slice('heading-'.length)))
      found.set(link, `note:${noteId}${heading && (await isMarked(noteId, heading)) ? `#blk:${heading.blockId}` : ''}`)
    }
  }
  return found
}

export const withHeadings = (text: string, found: ReadonlyMap<string, string>) =>
  text.replace(awaited, (link) => found.get(link) ?? link)

async function listHeadings(noteId: string) {
  try {
    const { blocks } = await api.getNoteBlocks(noteId, maxBlocks)
    return blocks.filter(({ blockType }) => blockType === 'heading')
  } catch (error) {
    console.warn(`[import] links into ${noteId} lead to its beginning:`, messageOf(error))
    return []
  }
}

type Heading = Awaited<ReturnType<typeof listHeadings>>[number]

async function isMarked(noteId: string, heading: Heading): Promise<boolean> {
  if (!heading.isUnmarked) return true
  try {
    await api.anchorBlock(noteId, heading.blockId)
    heading.isUnmarked = false
    return true
  } catch {
    return false // somebody has changed it meanwhile
  }
}

/** Programs write a heading's name in ways of their own, and number those that are alike. */
function pick(headings: readonly Heading[], name: string): Heading | undefined {
  const named = (words: string) => headings.filter(({ plainText }) => lettersOf(plainText) === lettersOf(words))
  const last = name.split('#').at(-1) ?? ''
  const [, words = '', number = ''] = /^(.+)-(\d+)$/.exec(last) ?? []
  return named(last)[0] ?? named(words)[Number(number)]
}

const lettersOf = (text: string) =>
  text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\p{M}]/gu, '')

function decoded(target: string): string {
  try {
    return decodeURIComponent(target)
  } catch {
    return target
  }
}

/** In the letters that ids have. */
function encodeName(name: string): string {
  const bytes = new TextEncoder().encode(name)
  return btoa(String.fromCharCode(...bytes)).replace(/[+/=]/g, (sign) => ({ '+': '-', '/': '_' })[sign] ?? '')
}

function decodeName(encoded: string): string {
  const letters = atob(encoded.replace(/[-_]/g, (sign) => (sign === '-' ? '+' : '/')))
  return new TextDecoder().decode(Uint8Array.from(letters, (letter) => letter.charCodeAt(0)))
}

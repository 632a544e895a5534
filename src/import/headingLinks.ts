import { api } from '@/api'
import { parseNoteLink } from '@/content/noteLink'
import { messageOf } from '@/lib/errors'
import { vaultBaseName } from './obsidian/vaultPaths'

/* Headings get block ids when their note is stored: until then, links like `Other.md#chapter` contain the heading. */

const encodedHeadingLink = /note:[\da-f-]{36}#blk:heading-[\w-]+/gi
const maxHeadingLength = 300
/** Blocks requested of each note; enough for all of them. */
const maxBlocks = 100_000

/** Returns the URL fragment (`#blk:…`) for the block or heading that `target` names; '' if it names none. */
export function createBlockFragment(target: string, fileName: string): string {
  const decodedTarget = tryDecodeUri(target.trim().replace(/^<|>$/g, ''))
  const hashIndex = decodedTarget.indexOf('#')
  // File names may contain `#`, too.
  if (hashIndex === -1 || vaultBaseName(decodedTarget) === fileName) return ''
  const name = decodedTarget.slice(hashIndex + 1).trim()
  const [, blockId] = /^\^(blk_[\w-]{6,})$/.exec(name) ?? []
  if (blockId) return `#blk:${blockId}`
  return name && name.length <= maxHeadingLength && !name.startsWith('^') ? `#blk:heading-${encodeName(name)}` : ''
}

export const hasHeadingLink = (text: string) => text.includes('#blk:heading-')

/** Maps each link with an encoded heading to its final URL. If the heading is missing, that is the URL of the note. */
export async function resolveHeadingLinks(texts: Iterable<string>): Promise<ReadonlyMap<string, string>> {
  const urlsByLink = new Map<string, string>()
  const headingsByNoteId = new Map<string, Awaited<ReturnType<typeof listHeadings>>>()
  for (const text of texts) {
    for (const [link] of text.matchAll(encodedHeadingLink)) {
      const { noteId, blockId } = parseNoteLink(link) ?? {}
      if (!noteId || !blockId || urlsByLink.has(link)) continue
      const headings = headingsByNoteId.get(noteId) ?? (await listHeadings(noteId))
      headingsByNoteId.set(noteId, headings)
      const heading = findHeading(headings, decodeName(blockId.slice('heading-'.length)))
      urlsByLink.set(
        link,
        `note:${noteId}${heading && (await ensureBlockId(noteId, heading)) ? `#blk:${heading.blockId}` : ''}`,
      )
    }
  }
  return urlsByLink
}

export const replaceHeadingLinks = (text: string, urlsByLink: ReadonlyMap<string, string>) =>
  text.replace(encodedHeadingLink, (link) => urlsByLink.get(link) ?? link)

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

async function ensureBlockId(noteId: string, heading: Heading): Promise<boolean> {
  if (!heading.isUnmarked) return true
  try {
    await api.anchorBlock(noteId, heading.blockId)
    heading.isUnmarked = false
    return true
  } catch {
    return false // the heading was changed meanwhile
  }
}

/** Compares letters and digits only, since programs write anchors differently. `-2` means the third equal heading. */
function findHeading(headings: readonly Heading[], name: string): Heading | undefined {
  const findByText = (text: string) => headings.filter(({ plainText }) => normalize(plainText) === normalize(text))
  const last = name.split('#').at(-1) ?? ''
  const [, base = '', number = ''] = /^(.+)-(\d+)$/.exec(last) ?? []
  return findByText(last)[0] ?? findByText(base)[Number(number)]
}

const normalize = (text: string) =>
  text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\p{M}]/gu, '')

function tryDecodeUri(target: string): string {
  try {
    return decodeURIComponent(target)
  } catch {
    return target
  }
}

/** base64url, since block ids only contain letters, digits, `-` and `_`. */
function encodeName(name: string): string {
  const bytes = new TextEncoder().encode(name)
  return btoa(String.fromCharCode(...bytes)).replace(/[+/=]/g, (character) => ({ '+': '-', '/': '_' })[character] ?? '')
}

function decodeName(encoded: string): string {
  const letters = atob(encoded.replace(/[-_]/g, (character) => (character === '-' ? '+' : '/')))
  return new TextDecoder().decode(Uint8Array.from(letters, (letter) => letter.charCodeAt(0)))
}

import { escapeHtmlAttribute } from '@/content/escapeHtml'
import { linkTitleText, plainLinkText } from '@/content/fileLinks'
import { addressOf } from '@/content/markdownParser'
import { findMarkdownTargets, type MarkdownRange, type MarkdownTarget } from '@/content/markdownTargets'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { blockNamedIn } from '../headingLinks'
import type { ImportedLink } from '../importRun'
import type { VaultEntry } from './scanVault'
import {
  isSkippedVaultPath,
  normalizeVaultPath,
  resolveRelativeVaultPath,
  vaultBaseName,
  vaultDirName,
  vaultExtension,
} from './vaultPaths'

/** A note in the `metadata.json` of our own archives. */
export interface ArchivedNote {
  id?: string
  title?: string
  file: string
  folders: string[]
  /** The original syntax of its note links, one letter each: see `LinkForm` in `src/export/archiveLinks.ts`. */
  links?: string
}

export interface VaultAttachmentIndex {
  /** The notes of the same import, to which links may refer. */
  notes?: VaultAttachmentIndex
  /** In our own archives: metadata of the notes, by path. */
  archived?: ReadonlyMap<string, Pick<ArchivedNote, 'title' | 'links'>>
  /** Files of the user that can't be imported: too large, or outside of the archive. */
  refused?: VaultEntry[]
  byPath: Map<string, VaultEntry>
  /** Paths in lower case. null: ambiguous. */
  byFoldedPath: Map<string, VaultEntry | null>
  byBaseName: Map<string, VaultEntry[]>
}

const maxTargetLength = 2000
const sizeOfPicture = /^\d{1,5}(?:x\d{1,5})?$/
/** An HTML tag on its own line would turn the Markdown below it into raw HTML. These detect such places. */
const lineStart = /(?:^|\n)[ \t>]*(?:(?:[-*+]|\d+[.)])[ \t]+(?:\[[ x]\][ \t]+)?)*$/i
const textBelow = /^[ \t]*\r?\n[ \t>]*(?!(?:[-*+]|#+|\d+[.)])[ \t]|[|>]|```|~~~)\S/

export function buildAttachmentIndex(
  entries: readonly VaultEntry[],
  notes: readonly VaultEntry[] = [],
): VaultAttachmentIndex {
  const files = entries.filter(({ selected, kind }) => selected && kind !== 'note' && kind !== 'skipped')
  const refused = entries.filter(({ kind, vaultPath }) => kind === 'skipped' && !isSkippedVaultPath(vaultPath))
  return { ...indexOf(files), notes: indexOf(notes), refused }
}

function indexOf(entries: readonly VaultEntry[]): VaultAttachmentIndex {
  const index: VaultAttachmentIndex = { byPath: new Map(), byFoldedPath: new Map(), byBaseName: new Map() }
  for (const entry of entries) {
    const path = normalizeVaultPath(entry.vaultPath)
    const folded = path.toLocaleLowerCase()
    const known = index.byFoldedPath.get(folded)
    index.byPath.set(path, entry)
    index.byFoldedPath.set(folded, known === undefined || known?.vaultPath === entry.vaultPath ? entry : null)
    const name = entry.fileName.toLocaleLowerCase()
    const namesakes = index.byBaseName.get(name)
    if (namesakes) namesakes.push(entry)
    else index.byBaseName.set(name, [entry])
  }
  return index
}

interface VaultLinkResolution {
  status: 'missing' | 'external' | 'note-link' | 'resolved' | 'ambiguous' | 'note'
  entry?: VaultEntry
  /** The linked note, if the target is a note of the same import. */
  note?: VaultEntry
  /** All matching paths, if the target is ambiguous. */
  candidates?: string[]
}

/** Resolves a target relative to the note's folder, then to the root, then by file name alone. */
export function resolveVaultLink(target: string, notePath: string, index: VaultAttachmentIndex): VaultLinkResolution {
  const written = target.trim()
  if (!written) return { status: 'missing' }
  if (/^(?:https?:|data:|blob:|file:|mailto:|tel:|#|\/\/)/i.test(written)) return { status: 'external' }
  // File names may contain `#` and `?`, too.
  const isWhole = index.byBaseName.has(vaultBaseName(written).toLocaleLowerCase())
  const stripped = isWhole ? written : stripLinkSuffix(written)
  const fromRoot = normalizeVaultPath(stripped)
  if (!vaultExtension(fromRoot) && !index.byPath.has(fromRoot)) return { status: 'note-link' }
  const folder = vaultDirName(notePath)
  const candidates = [resolveRelativeVaultPath(folder, stripped), fromRoot].filter(Boolean)
  const entry =
    candidates.map((path) => index.byPath.get(path)).find(Boolean) ??
    candidates.map((path) => index.byFoldedPath.get(path.toLocaleLowerCase())).find(Boolean)
  if (entry) return { status: 'resolved', entry }
  const namesakes = (index.byBaseName.get(vaultBaseName(fromRoot).toLocaleLowerCase()) ?? [])
    .map((namesake) => ({ namesake, distance: vaultPathDistance(folder, namesake) }))
    .sort((a, b) => a.distance - b.distance || a.namesake.vaultPath.localeCompare(b.namesake.vaultPath))
  const [first, second] = namesakes
  if (!first) return { status: 'missing' }
  if (!second || first.distance < second.distance) return { status: 'resolved', entry: first.namesake }
  return { status: 'ambiguous', candidates: namesakes.map(({ namesake }) => namesake.vaultPath) }
}

interface VaultReference {
  rawTarget: string
  syntax: 'obsidian-embed' | 'markdown-image' | 'markdown-link' | 'html-asset'
  resolution: VaultLinkResolution
}

/** Whether the target should be reported as missing. URLs of other programs and embedded notes are ignored. */
export function leadsNowhere({ rawTarget, syntax, resolution: { status } }: VaultReference): boolean {
  if (/^[a-z][a-z\d+.-]+:\S/i.test(rawTarget)) return false
  return status === 'missing' || (status === 'note-link' && syntax.startsWith('markdown'))
}

/** The references that refer to notes of the same import. */
export function noteLinksIn(references: readonly VaultReference[]): ImportedLink[] {
  return references.flatMap(({ rawTarget: written, resolution: { note } }) =>
    note ? { path: note.vaultPath, written } : [],
  )
}

function stripLinkSuffix(target: string): string {
  return (/^<.*>$/s.test(target) ? target.slice(1, -1) : target).replace(/[#?].*$/s, '').trim()
}

/** Number of folders up from one and down to the other. */
function vaultPathDistance(folder: string, entry: VaultEntry): number {
  const from = folder.split('/').filter(Boolean)
  const to = vaultDirName(entry.vaultPath).split('/').filter(Boolean)
  const firstDifference = from.findIndex((segment, index) => segment !== to[index])
  const shared = firstDifference === -1 ? from.length : firstDifference
  return from.length + to.length - 2 * shared
}

/** All references of a note, without duplicates. */
export function collectVaultReferences(text: string, notePath: string, index: VaultAttachmentIndex): VaultReference[] {
  const references = new Map<string, VaultReference>()
  for (const { syntax, target, resolution } of findReferences(text, notePath, index)) {
    const key = JSON.stringify([syntax, target, resolution.entry?.vaultPath ?? resolution.status])
    if (!references.has(key)) references.set(key, { rawTarget: target, syntax, resolution })
  }
  return [...references.values()]
}

/** Resolves a reference to a file, or a link to a note of the same import. */
export function resolveReference(
  syntax: VaultReference['syntax'],
  target: string,
  notePath: string,
  index: VaultAttachmentIndex,
): VaultLinkResolution {
  const resolution = resolveVaultLink(target, notePath, index)
  const { entry, status } = resolution
  const mayLead = syntax === 'markdown-link' || syntax === 'html-asset'
  if (entry || status === 'external' || !index.notes || !mayLead) return resolution
  // Links may omit `.md`.
  const note = [target, `${stripLinkSuffix(target.trim())}.md`]
    .map((written) => resolveVaultLink(written, notePath, index.notes as VaultAttachmentIndex).entry)
    .find(Boolean)
  return note ? { status: 'note', note } : resolution
}

/**
 * Replaces references to files and notes by their URLs. `linksSounds`: audio files become links, since the target
 * format has no audio player.
 */
export function rewriteVaultReferences(
  text: string,
  notePath: string,
  index: VaultAttachmentIndex,
  urls: ReadonlyMap<string, string>,
  { linksSounds = false } = {},
): string {
  const edits = new Map<number, MarkdownRange & { written: string }>()
  /** Link definitions by offset, and how many links that used them now contain a URL themselves. */
  const writtenOut = new Map<number, { to: number; count: number }>()
  const references = findReferences(text, notePath, index)
  const formOf = formsOf(references, index.archived?.get(notePath)?.links)
  const isArchived = index.archived?.has(notePath)
  function writeOut(definition: MarkdownRange): void {
    const count = (writtenOut.get(definition.from)?.count ?? 0) + 1
    writtenOut.set(definition.from, { to: definition.to, count })
  }
  for (const reference of references) {
    const { syntax, target, label, from, to, definition, urlRange, resolution } = reference
    const { entry: file, note } = resolution
    const entry = file ?? note
    const url = entry && urls.get(entry.vaultPath)
    const sized = isArchived ? null : sizedPicture(text, reference, url)
    if (sized !== null) {
      edits.set(from, { from, to, written: sized })
      if (definition) writeOut(definition)
      continue
    }
    if (!url) continue
    const address = file ? url : url + blockNamedIn(target, entry.fileName)
    const isComplete = syntax === 'markdown-link' ? label.trim() : file?.kind === 'image' && !label.includes('|')
    if (file && urlRange && isComplete) {
      edits.set(urlRange.from, { ...urlRange, written: address })
      continue
    }
    const title = index.archived?.get(entry.vaultPath)?.title
    const content = syntax === 'markdown-link' && !file ? wikiLabel(label, formOf(from), title) : null
    const start = content === null ? from : from - label.length
    const written = () => {
      switch (syntax) {
        case 'html-asset':
          return address
        case 'markdown-link':
          if (content !== null) return `[${address}${content}]]`
          return `${label.trim() ? '' : escapeMarkdownLabel(entry.fileName)}](${address})`
        case 'markdown-image': {
          const description = isArchived ? label : partSize(label).words
          return entry.kind === 'image' && !label
            ? `![](${address})`
            : attachmentMarkdown(entry, address, description || escapeMarkdownLabel(entry.fileName), linksSounds)
        }
        case 'obsidian-embed':
          return attachmentMarkdown(entry, address, escapeMarkdownLabel(label || entry.fileName), linksSounds)
      }
    }
    edits.set(start, { from: start, to, written: written() })
    if (definition) writeOut(definition)
  }
  // Deletes definitions that are no longer used.
  for (const [at, { to, count }] of writtenOut) {
    if (references.filter(({ definition }) => definition?.from === at).length > count) continue
    const from = text.lastIndexOf('\n', at) + 1
    const end = text.indexOf('\n', to)
    edits.set(from, { from, to: end === -1 ? text.length : end + 1, written: '' })
  }
  let result = ''
  let position = 0
  for (const { from, to, written } of [...edits.values()].sort((a, b) => a.from - b.from)) {
    result += text.slice(position, from) + written
    position = to
  }
  return result + text.slice(position)
}

/**
 * Returns what follows the URL in a link of the form `[[note:…|label]]`: '' if the link shows its note's title, null if
 * it must stay plain Markdown. `form`: its original syntax, if known.
 */
function wikiLabel(label: string, form: string | undefined, title: string | undefined): string | null {
  if (!label.trim()) return ''
  const text = form === 'p' ? null : plainLinkText(label)
  if (text === null) return null
  const alias = text.replaceAll(']', '\\]')
  if (form === 'w') return `|${alias}`
  // In a table.
  if (form === 'b') return `\\|${alias.replaceAll('|', '\\|')}`
  return title !== undefined && text === linkTitleText(title) ? '' : null
}

/** The original syntax of each note link by offset. Ignored if links were added or removed since the export. */
function formsOf(references: readonly Found[], links: string | undefined): (at: number) => string | undefined {
  const places = references.filter(({ resolution }) => resolution.note).map(({ from }) => from)
  const forms = new Map(places.map((from, index) => [from, links?.[index]]))
  return (at) => (links?.length === places.length ? forms.get(at) : undefined)
}

function attachmentMarkdown({ kind }: VaultEntry, address: string, label: string, linksSounds: boolean): string {
  if (kind === 'image') return `![${label}](${address})`
  if (kind === 'video' || (kind === 'audio' && !linksSounds)) return `<${kind} controls src="${address}"></${kind}>`
  return `[📎 ${label}](${address})`
}

/** Returns an HTML tag for images with a width, also for those on the web. null for all others. */
function sizedPicture(text: string, { syntax, label, ...found }: Found, url: string | undefined): string | null {
  const { target, from, to, resolution } = found
  const { entry, status } = resolution
  const isPicture = entry ? !!url && entry.kind === 'image' : status === 'external'
  const { words: content, width } = syntax === 'markdown-image' ? partSize(label) : { words: label, width: found.width }
  if (!isPicture || !width) return null
  const plain = syntax === 'markdown-image' ? markdownToPlainText(content) : content
  const alt = escapeHtmlAttribute(plain || entry?.fileName || '').replaceAll('|', '&#124;')
  const tag = `<img src="${url ?? escapeHtmlAttribute(target)}" alt="${alt}" width="${width}" />`
  const isAlone = lineStart.test(text.slice(Math.max(0, from - 100), from)) && textBelow.test(text.slice(to, to + 100))
  return tag + (isAlone ? '<br>' : '')
}

const escapeMarkdownLabel = (text: string) => text.replace(/[\\[\]]/g, '\\$&')

interface Written extends MarkdownRange {
  syntax: VaultReference['syntax']
  target: string
  /** Plain text for embeds (`![[…]]`), Markdown for others. */
  label: string
  /** Width of an embedded image, in pixels. */
  width?: number
  /** The link definition that contains the URL of a reference link. */
  definition?: MarkdownRange
  urlRange?: MarkdownRange
}

type Found = Written & Pick<VaultReference, 'resolution'>

/** Caches the references of the last note, since each note is first searched and then rewritten. */
const lastRead = new WeakMap<VaultAttachmentIndex, { text: string; notePath: string; found: Found[] }>()

function findReferences(text: string, notePath: string, index: VaultAttachmentIndex): Found[] {
  const last = lastRead.get(index)
  if (last?.text === text && last.notePath === notePath) return last.found
  const found = readWritten(text).map((written) => ({
    ...written,
    resolution: resolveReference(written.syntax, written.target, notePath, index),
  }))
  lastRead.set(index, { text, notePath, found })
  return found
}

/** In text order. `from` and `to`: the range that a URL replaces. */
function readWritten(text: string): Written[] {
  if (!/\]\(|\]:|!\[\[|<[a-z]/i.test(text)) return []
  const { targets, literal } = findMarkdownTargets(text)
  const found = [...literal, ...findEmbeds(text), ...targets.flatMap((target) => writtenTarget(text, target) ?? [])]
  let end = 0
  return found
    .sort((a, b) => a.from - b.from || b.to - a.to)
    .filter((one): one is Written => {
      if (one.from < end) return false
      end = one.to
      return 'syntax' in one
    })
}

function writtenTarget(
  text: string,
  { kind, label, address, definition, isPicture, from, to }: MarkdownTarget,
): Written | undefined {
  const target = address && writtenAddress(text.slice(address.from, address.to))
  if (kind === 'attribute') {
    return { syntax: 'html-asset', target: (target ?? '').replaceAll('&amp;', '&'), label: '', from, to }
  }
  // Other programs accept URLs with spaces.
  const loose = target === undefined && text[label.to + 1] === '(' ? readDestination(text, label.to + 2) : undefined
  if (target === undefined && !loose) return undefined
  return {
    syntax: isPicture ? 'markdown-image' : 'markdown-link',
    target: target ?? loose?.target ?? '',
    label: text.slice(label.from, label.to),
    from: isPicture ? from : label.to,
    to: loose?.end ?? to,
    definition,
    urlRange: address,
  }
}

/** Keeps backslashes that separate folders in Windows paths, and resolves Markdown escapes. */
const writtenAddress = (written: string) => (/\\[^!-/:-@[-`{-~]/.test(written) ? written : addressOf(written))

function* findEmbeds(text: string): Generator<Written> {
  for (const match of text.matchAll(/!\[\[([^\]]+)\]\]/g)) {
    const embed = parseWikiTarget(match[1] ?? '')
    yield { syntax: 'obsidian-embed', ...embed, from: match.index, to: match.index + match[0].length }
  }
}

function parseWikiTarget(inner: string): Pick<Written, 'target' | 'label' | 'width'> {
  // In tables, `|` is escaped with a backslash.
  const [written = '', ...rest] = inner.split(/\\?\|/).map((part) => part.trim())
  const { words: text, width } = partSize(`|${rest.join('|')}`)
  const label = text.slice(1)
  return { target: written, label: label || vaultBaseName(stripLinkSuffix(written)) || written, width }
}

/** `boat|200` or `boat|200x100`. */
function partSize(label: string): { words: string; width?: number } {
  const bar = label.lastIndexOf('|')
  const size = label.slice(bar + 1).trim()
  if (bar === -1 || !sizeOfPicture.test(size)) return { words: label }
  return { words: label.slice(0, bar).replace(/\\$/, '').trim(), width: Number.parseInt(size, 10) }
}

/** Reads a URL that may contain spaces and balanced brackets, with an optional title. */
function readDestination(text: string, from: number): { target: string; end: number } | undefined {
  const bracketed = /^\s*<([^<>\n]*)>[^)\n]*\)/.exec(text.slice(from, from + maxTargetLength))
  if (bracketed) return { target: bracketed[1]?.trim() ?? '', end: from + bracketed[0].length }
  let depth = 0
  for (let at = from; at < Math.min(text.length, from + maxTargetLength) && text[at] !== '\n'; at += 1) {
    if (text[at] === '\\') at += 1
    else if (text[at] === '(') depth += 1
    else if (text[at] === ')') {
      if (depth === 0) return { target: withoutTitle(text.slice(from, at)), end: at + 1 }
      depth -= 1
    }
  }
  return undefined
}

function withoutTitle(destination: string): string {
  return destination
    .trim()
    .replace(/\s+(?:"[^"]*"|'[^']*')$/, '')
    .trim()
}

import { escapeHtmlAttribute } from '@/content/escapeHtml'
import { linkTitleText, plainLinkText } from '@/content/linkText'
import { cleanUrl } from '@/content/markdownParser'
import { findMarkdownTargets, type MarkdownRange, type MarkdownTarget } from '@/content/markdownTargets'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { createBlockFragment } from '../headingLinks'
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
  archivedNotes?: ReadonlyMap<string, Pick<ArchivedNote, 'title' | 'links'>>
  /** Files of the user that can't be imported: too large, or outside of the archive. */
  rejectedFiles?: VaultEntry[]
  byPath: Map<string, VaultEntry>
  /** Paths in lower case. null: ambiguous. */
  byFoldedPath: Map<string, VaultEntry | null>
  byBaseName: Map<string, VaultEntry[]>
}

const maxTargetLength = 2000
const imageSizePattern = /^\d{1,5}(?:x\d{1,5})?$/
/** An HTML tag on its own line would turn the Markdown below it into raw HTML. These detect such places. */
const lineStartPattern = /(?:^|\n)[ \t>]*(?:(?:[-*+]|\d+[.)])[ \t]+(?:\[[ x]\][ \t]+)?)*$/i
const textBelowPattern = /^[ \t]*\r?\n[ \t>]*(?!(?:[-*+]|#+|\d+[.)])[ \t]|[|>]|```|~~~)\S/

export function buildAttachmentIndex(
  entries: readonly VaultEntry[],
  notes: readonly VaultEntry[] = [],
): VaultAttachmentIndex {
  const files = entries.filter(({ selected, kind }) => selected && kind !== 'note' && kind !== 'skipped')
  const rejectedFiles = entries.filter(({ kind, vaultPath }) => kind === 'skipped' && !isSkippedVaultPath(vaultPath))
  return { ...createIndex(files), notes: createIndex(notes), rejectedFiles }
}

function createIndex(entries: readonly VaultEntry[]): VaultAttachmentIndex {
  const index: VaultAttachmentIndex = { byPath: new Map(), byFoldedPath: new Map(), byBaseName: new Map() }
  for (const entry of entries) {
    const path = normalizeVaultPath(entry.vaultPath)
    const folded = path.toLocaleLowerCase()
    const existing = index.byFoldedPath.get(folded)
    index.byPath.set(path, entry)
    index.byFoldedPath.set(folded, existing === undefined || existing?.vaultPath === entry.vaultPath ? entry : null)
    const name = entry.fileName.toLocaleLowerCase()
    const namesakes = index.byBaseName.get(name)
    if (namesakes) namesakes.push(entry)
    else index.byBaseName.set(name, [entry])
  }
  return index
}

interface VaultLinkResolution {
  /** `note`: one of the same import. `note-link`: perhaps another note, since the target has no file extension. */
  status: 'missing' | 'external' | 'note-link' | 'resolved' | 'ambiguous' | 'note'
  entry?: VaultEntry
  note?: VaultEntry
  /** All matching paths, if the target is ambiguous. */
  candidates?: string[]
}

/** Resolves a target relative to the note's folder, then to the root, then by file name alone. */
export function resolveVaultLink(target: string, notePath: string, index: VaultAttachmentIndex): VaultLinkResolution {
  const trimmedTarget = target.trim()
  if (!trimmedTarget) return { status: 'missing' }
  if (/^(?:https?:|data:|blob:|file:|mailto:|tel:|#|\/\/)/i.test(trimmedTarget)) return { status: 'external' }
  // File names may contain `#` and `?`, too.
  const isFileName = index.byBaseName.has(vaultBaseName(trimmedTarget).toLocaleLowerCase())
  const filePath = isFileName ? trimmedTarget : stripLinkSuffix(trimmedTarget)
  const rootPath = normalizeVaultPath(filePath)
  if (!vaultExtension(rootPath) && !index.byPath.has(rootPath)) return { status: 'note-link' }
  const folder = vaultDirName(notePath)
  const candidates = [resolveRelativeVaultPath(folder, filePath), rootPath].filter(Boolean)
  const entry =
    candidates.map((path) => index.byPath.get(path)).find(Boolean) ??
    candidates.map((path) => index.byFoldedPath.get(path.toLocaleLowerCase())).find(Boolean)
  if (entry) return { status: 'resolved', entry }
  const namesakes = (index.byBaseName.get(vaultBaseName(rootPath).toLocaleLowerCase()) ?? [])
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
export function isMissing({ rawTarget, syntax, resolution: { status } }: VaultReference): boolean {
  if (/^[a-z][a-z\d+.-]+:\S/i.test(rawTarget)) return false
  return status === 'missing' || (status === 'note-link' && syntax.startsWith('markdown'))
}

export function listNoteLinks(references: readonly VaultReference[]): ImportedLink[] {
  return references.flatMap(({ rawTarget: originalTarget, resolution: { note } }) =>
    note ? { path: note.vaultPath, originalTarget } : [],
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

export function collectVaultReferences(text: string, notePath: string, index: VaultAttachmentIndex): VaultReference[] {
  const references = new Map<string, VaultReference>()
  for (const { syntax, target, resolution } of findReferences(text, notePath, index)) {
    const key = JSON.stringify([syntax, target, resolution.entry?.vaultPath ?? resolution.status])
    if (!references.has(key)) references.set(key, { rawTarget: target, syntax, resolution })
  }
  return [...references.values()]
}

export function resolveReference(
  syntax: VaultReference['syntax'],
  target: string,
  notePath: string,
  index: VaultAttachmentIndex,
): VaultLinkResolution {
  const resolution = resolveVaultLink(target, notePath, index)
  const { entry, status } = resolution
  const canLinkToNote = syntax === 'markdown-link' || syntax === 'html-asset'
  if (entry || status === 'external' || !index.notes || !canLinkToNote) return resolution
  // Links may omit `.md`.
  const note = [target, `${stripLinkSuffix(target.trim())}.md`]
    .map((candidate) => resolveVaultLink(candidate, notePath, index.notes as VaultAttachmentIndex).entry)
    .find(Boolean)
  return note ? { status: 'note', note } : resolution
}

/** `linksSounds`: audio files become links, since the target format has no audio player. */
export function rewriteVaultReferences(
  text: string,
  notePath: string,
  index: VaultAttachmentIndex,
  urls: ReadonlyMap<string, string>,
  { linksSounds: linksAudio = false } = {},
): string {
  const edits = new Map<number, MarkdownRange & { replacement: string }>()
  /** Link definitions by offset, and how many links that used them now contain a URL themselves. */
  const inlinedDefinitions = new Map<number, { to: number; count: number }>()
  const references = findReferences(text, notePath, index)
  const formOf = formsOf(references, index.archivedNotes?.get(notePath)?.links)
  const isArchived = index.archivedNotes?.has(notePath)
  function countInlined(definition: MarkdownRange): void {
    const count = (inlinedDefinitions.get(definition.from)?.count ?? 0) + 1
    inlinedDefinitions.set(definition.from, { to: definition.to, count })
  }
  for (const reference of references) {
    const { syntax, target, label, from, to, definition, urlRange, resolution } = reference
    const { entry: file, note } = resolution
    const entry = file ?? note
    const url = entry && urls.get(entry.vaultPath)
    const sizedImage = isArchived ? null : createSizedImage(text, reference, url)
    if (sizedImage !== null) {
      edits.set(from, { from, to, replacement: sizedImage })
      if (definition) countInlined(definition)
      continue
    }
    if (!url) continue
    const finalUrl = file ? url : url + createBlockFragment(target, entry.fileName)
    const canKeepLabel = syntax === 'markdown-link' ? label.trim() : file?.kind === 'image' && !label.includes('|')
    if (file && urlRange && canKeepLabel) {
      edits.set(urlRange.from, { ...urlRange, replacement: finalUrl })
      continue
    }
    const title = index.archivedNotes?.get(entry.vaultPath)?.title
    const wikiSuffix = syntax === 'markdown-link' && !file ? createWikiSuffix(label, formOf(from), title) : null
    const start = wikiSuffix === null ? from : from - label.length
    const replacement = () => {
      switch (syntax) {
        case 'html-asset':
          return finalUrl
        case 'markdown-link':
          if (wikiSuffix !== null) return `[${finalUrl}${wikiSuffix}]]`
          return `${label.trim() ? '' : escapeMarkdownLabel(entry.fileName)}](${finalUrl})`
        case 'markdown-image': {
          const description = isArchived ? label : splitImageSize(label).description
          return entry.kind === 'image' && !label
            ? `![](${finalUrl})`
            : attachmentMarkdown(entry, finalUrl, description || escapeMarkdownLabel(entry.fileName), linksAudio)
        }
        case 'obsidian-embed':
          return attachmentMarkdown(entry, finalUrl, escapeMarkdownLabel(label || entry.fileName), linksAudio)
      }
    }
    edits.set(start, { from: start, to, replacement: replacement() })
    if (definition) countInlined(definition)
  }
  // Deletes definitions that are no longer used.
  for (const [offset, { to, count }] of inlinedDefinitions) {
    if (references.filter(({ definition }) => definition?.from === offset).length > count) continue
    const from = text.lastIndexOf('\n', offset) + 1
    const end = text.indexOf('\n', to)
    edits.set(from, { from, to: end === -1 ? text.length : end + 1, replacement: '' })
  }
  let result = ''
  let end = 0
  for (const { from, to, replacement } of [...edits.values()].sort((a, b) => a.from - b.from)) {
    result += text.slice(end, from) + replacement
    end = to
  }
  return result + text.slice(end)
}

/**
 * Returns what follows the URL in a link of the form `[[note:…|label]]`: '' if the link shows its note's title, null if
 * it must stay plain Markdown. `form`: its original syntax, if known.
 */
function createWikiSuffix(label: string, form: string | undefined, title: string | undefined): string | null {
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
function formsOf(references: readonly Reference[], links: string | undefined): (offset: number) => string | undefined {
  const offsets = references.filter(({ resolution }) => resolution.note).map(({ from }) => from)
  const forms = new Map(offsets.map((from, index) => [from, links?.[index]]))
  return (offset) => (links?.length === offsets.length ? forms.get(offset) : undefined)
}

function attachmentMarkdown({ kind }: VaultEntry, url: string, label: string, linksAudio: boolean): string {
  if (kind === 'image') return `![${label}](${url})`
  if (kind === 'video' || (kind === 'audio' && !linksAudio)) return `<${kind} controls src="${url}"></${kind}>`
  return `[📎 ${label}](${url})`
}

/** Returns an HTML tag for images with a width, also for those on the web. null for all others. */
function createSizedImage(
  text: string,
  { syntax, label, ...reference }: Reference,
  url: string | undefined,
): string | null {
  const { target, from, to, resolution } = reference
  const { entry, status } = resolution
  const isPicture = entry ? !!url && entry.kind === 'image' : status === 'external'
  const { description: content, width } =
    syntax === 'markdown-image' ? splitImageSize(label) : { description: label, width: reference.width }
  if (!isPicture || !width) return null
  const plain = syntax === 'markdown-image' ? markdownToPlainText(content) : content
  const alt = escapeHtmlAttribute(plain || entry?.fileName || '').replaceAll('|', '&#124;')
  const tag = `<img src="${url ?? escapeHtmlAttribute(target)}" alt="${alt}" width="${width}" />`
  const isOnOwnLine =
    lineStartPattern.test(text.slice(Math.max(0, from - 100), from)) && textBelowPattern.test(text.slice(to, to + 100))
  return tag + (isOnOwnLine ? '<br>' : '')
}

const escapeMarkdownLabel = (text: string) => text.replace(/[\\[\]]/g, '\\$&')

interface ParsedReference extends MarkdownRange {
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

type Reference = ParsedReference & Pick<VaultReference, 'resolution'>

/** Caches the references of the last note, since each note is first searched and then rewritten. */
const referenceCache = new WeakMap<VaultAttachmentIndex, { text: string; notePath: string; references: Reference[] }>()

function findReferences(text: string, notePath: string, index: VaultAttachmentIndex): Reference[] {
  const last = referenceCache.get(index)
  if (last?.text === text && last.notePath === notePath) return last.references
  const references = parseReferences(text).map((reference) => ({
    ...reference,
    resolution: resolveReference(reference.syntax, reference.target, notePath, index),
  }))
  referenceCache.set(index, { text, notePath, references })
  return references
}

/** In text order. `from` and `to`: the range that a URL replaces. */
function parseReferences(text: string): ParsedReference[] {
  if (!/\]\(|\]:|!\[\[|<[a-z]/i.test(text)) return []
  const { targets, literal } = findMarkdownTargets(text)
  const matches = [...literal, ...findEmbeds(text), ...targets.flatMap((target) => parseTarget(text, target) ?? [])]
  let end = 0
  return matches
    .sort((a, b) => a.from - b.from || b.to - a.to)
    .filter((match): match is ParsedReference => {
      if (match.from < end) return false
      end = match.to
      return 'syntax' in match
    })
}

function parseTarget(
  text: string,
  { kind, label, address, definition, isPicture, from, to }: MarkdownTarget,
): ParsedReference | undefined {
  const target = address && unescapeTarget(text.slice(address.from, address.to))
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
const unescapeTarget = (rawTarget: string) => (/\\[^!-/:-@[-`{-~]/.test(rawTarget) ? rawTarget : cleanUrl(rawTarget))

function* findEmbeds(text: string): Generator<ParsedReference> {
  for (const match of text.matchAll(/!\[\[([^\]]+)\]\]/g)) {
    const embed = parseWikiTarget(match[1] ?? '')
    yield { syntax: 'obsidian-embed', ...embed, from: match.index, to: match.index + match[0].length }
  }
}

function parseWikiTarget(inner: string): Pick<ParsedReference, 'target' | 'label' | 'width'> {
  // In tables, `|` is escaped with a backslash.
  const [wikiTarget = '', ...rest] = inner.split(/\\?\|/).map((part) => part.trim())
  const { description: text, width } = splitImageSize(`|${rest.join('|')}`)
  const label = text.slice(1)
  return { target: wikiTarget, label: label || vaultBaseName(stripLinkSuffix(wikiTarget)) || wikiTarget, width }
}

/** `boat|200` or `boat|200x100`. */
function splitImageSize(label: string): { description: string; width?: number } {
  const bar = label.lastIndexOf('|')
  const size = label.slice(bar + 1).trim()
  if (bar === -1 || !imageSizePattern.test(size)) return { description: label }
  return { description: label.slice(0, bar).replace(/\\$/, '').trim(), width: Number.parseInt(size, 10) }
}

/** Reads a URL that may contain spaces and balanced brackets, with an optional title. */
function readDestination(text: string, from: number): { target: string; end: number } | undefined {
  const bracketed = /^\s*<([^<>\n]*)>[^)\n]*\)/.exec(text.slice(from, from + maxTargetLength))
  if (bracketed) return { target: bracketed[1]?.trim() ?? '', end: from + bracketed[0].length }
  let depth = 0
  for (
    let position = from;
    position < Math.min(text.length, from + maxTargetLength) && text[position] !== '\n';
    position += 1
  ) {
    if (text[position] === '\\') position += 1
    else if (text[position] === '(') depth += 1
    else if (text[position] === ')') {
      if (depth === 0) return { target: removeLinkTitle(text.slice(from, position)), end: position + 1 }
      depth -= 1
    }
  }
  return undefined
}

function removeLinkTitle(destination: string): string {
  return destination
    .trim()
    .replace(/\s+(?:"[^"]*"|'[^']*')$/, '')
    .trim()
}

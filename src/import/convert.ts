import type { ContentFormat } from '@/api/records'
import { stripOwnFrontMatterKeys } from '@/content/frontMatter'
import { hasUnnamedLinks, withLinkTitles } from '@/content/linkTitles'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { richTextToPlainText } from '@/content/noteBlocks'
import { noteLinkRel } from '@/content/noteLink'
import { parseInertHtml } from '@/content/richTextHtml'
import { runConversion } from '@/content/runConversion'
import { t } from '@/i18n'
import { blockNamedIn } from './headingLinks'
import { type ImportedLink, plainDocument } from './importRun'
import type { VaultEntry } from './obsidian/scanVault'
import {
  collectVaultReferences,
  leadsNowhere,
  noteLinksIn,
  resolveReference,
  rewriteVaultReferences,
} from './obsidian/vaultLinks'
import { SAVED_PAGE_SOURCES, savedPageContent } from './readers/savedPage'
import type { ImportFileRecord } from './records'

/** The YAML block at the top of a Markdown file. */
interface FrontMatter {
  title?: string
  createdAt?: string
  updatedAt?: string
  /** Written by our own export: its fields are removed from the text. Front matter of other programs stays in it. */
  isOwn: boolean
  settings: string
  body: string
}

/** Only reads a block at the very top: `---` further down is a horizontal rule. */
export function readFrontMatter(text: string): FrontMatter {
  const [block = '', settings] = /^---[ \t]*\r?\n([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)/.exec(text) ?? []
  if (settings === undefined) return { isOwn: false, settings: '', body: text }
  const value = (name: string) => new RegExp(`^${name}:[ \\t]*(.*?)[ \\t]*$`, 'im').exec(settings)?.[1]
  const isOwn = value('contentformat') !== undefined || value('sourcecontentformat') !== undefined
  return {
    title: isOwn ? unquoteYamlScalar(value('title') ?? '').trim() || undefined : undefined,
    createdAt: value('created'),
    updatedAt: value('updated'),
    isOwn,
    settings,
    body: text.slice(block.length),
  }
}

/** Removes the fields of our own export. Fields of other programs, such as tags, stay in the text. */
export function withoutOwnHead(text: string): string {
  const { isOwn, settings, body } = readFrontMatter(text)
  return isOwn ? stripOwnFrontMatterKeys(settings, body) : text
}

/** Plain text for search and for the excerpt in lists, so the front matter comes last. */
export function plainTextOf(markdown: string): string {
  const { settings, body } = readFrontMatter(markdown)
  return [body, settings]
    .map((part) => markdownToPlainText(part, t('links.defaultLabel')))
    .filter(Boolean)
    .join('\n\n')
}

/** Unwraps a fence around the whole document, except in our own exports, where it is a code block. */
function documentIn(text: string): string {
  return readFrontMatter(text).isOwn ? withoutOwnHead(text) : unwrapWholeDocumentFence(text)
}

function unquoteYamlScalar(text: string): string {
  if (/^'.*'$/s.test(text)) return text.slice(1, -1).replaceAll("''", "'")
  if (!/^".*"$/s.test(text)) return text.trim()
  try {
    return JSON.parse(text) as string
  } catch {
    return text.slice(1, -1).replaceAll('\\"', '"')
  }
}

/** If a single fence without a language, or with `markdown`, contains the whole text, returns its content. */
export function unwrapWholeDocumentFence(text: string): string {
  const lines = text.split('\n')
  const first = lines.findIndex((line) => line.trim())
  const last = lines.findLastIndex((line) => line.trim())
  const [, fence = '', language = ''] = /^\s*(`{3,}|~{3,})\s*(\S*)/.exec(lines[first] ?? '') ?? []
  if (!fence || first === last || (language && !/^(?:markdown|md)$/i.test(language))) return text
  const end = lines[last]?.trim() ?? ''
  const isClosed = end.length >= fence.length && [...end].every((character) => character === fence[0])
  return isClosed ? lines.slice(first + 1, last).join('\n') : text
}

interface ImportedText {
  content: string
  contentText: string
  contentFormat: ContentFormat
}

/** Converts a file's text to `format`; plain text becomes rich text. Returns plain paragraphs if that fails. */
export function convertRecord(
  { source, name }: Pick<ImportFileRecord, 'source' | 'name'>,
  text: string,
  format: 'markdown' | 'tiptap-json',
): ImportedText {
  if (source === 'txt') return { content: plainDocument(text), contentText: text.trim(), contentFormat: 'tiptap-json' }
  if (format === 'markdown' && !isHtml(source)) {
    const content = withoutOwnHead(text).trim()
    return { content, contentText: plainTextOf(content), contentFormat: 'markdown' }
  }
  const job = isHtml(source)
    ? ({ text: isPage(source) ? savedPageContent(text) : text, from: 'html' } as const)
    : ({ text: documentIn(text), from: 'markdown' } as const)
  try {
    return runConversion({ ...job, to: 'tiptap-json' })
  } catch (error) {
    console.warn(`[import] ${name} is kept as plain text:`, error)
    const plain = isHtml(source) ? (parseInertHtml(text).textContent ?? '') : text
    return { content: plainDocument(plain), contentText: plain.trim(), contentFormat: 'tiptap-json' }
  }
}

/** Converts a single note. Links without a label get the titles of their notes, which are stored already. */
export async function convertSingle(...input: Parameters<typeof convertRecord>): Promise<ImportedText> {
  const converted = convertRecord(...input)
  if (converted.contentFormat !== 'tiptap-json' || !hasUnnamedLinks(converted.content)) return converted
  const document = await withLinkTitles(JSON.parse(converted.content))
  return { ...converted, content: JSON.stringify(document), contentText: richTextToPlainText(document) }
}

const isPage = (source: string) => (SAVED_PAGE_SOURCES as readonly string[]).includes(source)

const isHtml = (source: string) => source === 'pdf' || isPage(source)

interface Shown {
  files: VaultEntry[]
  links: ImportedLink[]
  /** Targets that are neither among the files nor among the notes. */
  missing: string[]
}

export function filesShownIn(
  { files, name, source }: Pick<ImportFileRecord, 'files' | 'name' | 'source'>,
  text: string,
): Shown {
  if (!files || source === 'txt') return { files: [], links: [], missing: [] }
  const references = isHtml(source)
    ? namedIn(parseInertHtml(text)).map(({ element, attribute, syntax }) => {
        const rawTarget = element.getAttribute(attribute) ?? ''
        return { rawTarget, syntax, resolution: resolveReference(syntax, rawTarget, name, files) } as const
      })
    : collectVaultReferences(text, name, files)
  // Relative links of a saved page refer to its website, so they aren't reported.
  const missing = references.filter((one) => leadsNowhere(one) && !(isHtml(source) && one.syntax === 'html-asset'))
  return {
    files: [...new Set(references.flatMap(({ resolution: { entry } }) => entry ?? []))],
    links: noteLinksIn(references),
    missing: [...new Set(missing.map(({ rawTarget }) => rawTarget))],
  }
}

/** Replaces references to files and notes by their URLs on the server. `addresses`: URLs by path. */
export function withAddresses(
  { files, name, source }: Pick<ImportFileRecord, 'files' | 'name' | 'source'>,
  text: string,
  addresses: ReadonlyMap<string, string>,
  format: ContentFormat,
): string {
  if (!files || source === 'txt') return text
  if (!isHtml(source)) {
    return rewriteVaultReferences(text, name, files, addresses, { linksSounds: format !== 'markdown' })
  }
  const body = parseInertHtml(text)
  let isChanged = false
  for (const { element, attribute, syntax } of namedIn(body)) {
    const { entry, note } = resolveReference(syntax, element.getAttribute(attribute) ?? '', name, files)
    const address = addresses.get((entry ?? note)?.vaultPath ?? '')
    const written = element.getAttribute(attribute) ?? ''
    if (address) element.setAttribute(attribute, note ? address + blockNamedIn(written, note.fileName) : address)
    if (address && note) element.setAttribute('rel', noteLinkRel('alias'))
    isChanged ||= address !== undefined
  }
  return isChanged ? body.innerHTML : text
}

function namedIn(body: HTMLElement) {
  return [...body.querySelectorAll('[src], a[href]')].map((element) =>
    element.hasAttribute('src')
      ? ({ element, attribute: 'src', syntax: 'markdown-image' } as const)
      : ({ element, attribute: 'href', syntax: 'html-asset' } as const),
  )
}

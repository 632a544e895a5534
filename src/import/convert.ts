import type { ContentFormat } from '@/api/records'
import { stripOwnFrontMatterKeys } from '@/content/frontMatter'
import { hasUnnamedLinks, withLinkTitles } from '@/content/linkTitles'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { richTextToPlainText } from '@/content/noteBlocks'
import { noteLinkRel } from '@/content/noteLink'
import { parseInertHtml } from '@/content/richTextHtml'
import { runConversion } from '@/content/runConversion'
import { t } from '@/i18n'
import { createBlockFragment } from './headingLinks'
import { type ImportedLink, plainDocument } from './importRun'
import type { VaultEntry } from './obsidian/scanVault'
import {
  collectVaultReferences,
  isMissing,
  listNoteLinks,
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
  isOwnExport: boolean
  yaml: string
  body: string
}

/** Only reads a block at the very top: `---` further down is a horizontal rule. */
export function readFrontMatter(text: string): FrontMatter {
  const [block = '', yaml] = /^---[ \t]*\r?\n([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)/.exec(text) ?? []
  if (yaml === undefined) return { isOwnExport: false, yaml: '', body: text }
  const readField = (name: string) => new RegExp(`^${name}:[ \\t]*(.*?)[ \\t]*$`, 'im').exec(yaml)?.[1]
  const isOwnExport = readField('contentformat') !== undefined || readField('sourcecontentformat') !== undefined
  return {
    title: isOwnExport ? unquoteYamlScalar(readField('title') ?? '').trim() || undefined : undefined,
    createdAt: readField('created'),
    updatedAt: readField('updated'),
    isOwnExport,
    yaml,
    body: text.slice(block.length),
  }
}

/** Removes the fields of our own export. Fields of other programs, such as tags, stay in the text. */
export function removeOwnFrontMatter(text: string): string {
  const { isOwnExport, yaml, body } = readFrontMatter(text)
  return isOwnExport ? stripOwnFrontMatterKeys(yaml, body) : text
}

/** Plain text for search and for the excerpt in lists, so the front matter comes last. */
export function markdownToSearchText(markdown: string): string {
  const { yaml, body } = readFrontMatter(markdown)
  return [body, yaml]
    .map((part) => markdownToPlainText(part, t('links.defaultLabel')))
    .filter(Boolean)
    .join('\n\n')
}

/** Unwraps a fence around the whole document, except in our own exports, where it is a code block. */
function extractDocument(text: string): string {
  return readFrontMatter(text).isOwnExport ? removeOwnFrontMatter(text) : unwrapWholeDocumentFence(text)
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
    const content = removeOwnFrontMatter(text).trim()
    return { content, contentText: markdownToSearchText(content), contentFormat: 'markdown' }
  }
  const conversion = isHtml(source)
    ? ({ text: isSavedPage(source) ? savedPageContent(text) : text, from: 'html' } as const)
    : ({ text: extractDocument(text), from: 'markdown' } as const)
  try {
    return runConversion({ ...conversion, to: 'tiptap-json' })
  } catch (error) {
    console.warn(`[import] ${name} is kept as plain text:`, error)
    const plain = isHtml(source) ? (parseInertHtml(text).textContent ?? '') : text
    return { content: plainDocument(plain), contentText: plain.trim(), contentFormat: 'tiptap-json' }
  }
}

/** Converts a single note. Links without a label get the titles of their notes, which are stored already. */
export async function convertNote(...input: Parameters<typeof convertRecord>): Promise<ImportedText> {
  const converted = convertRecord(...input)
  if (converted.contentFormat !== 'tiptap-json' || !hasUnnamedLinks(converted.content)) return converted
  const document = await withLinkTitles(JSON.parse(converted.content))
  return { ...converted, content: JSON.stringify(document), contentText: richTextToPlainText(document) }
}

const isSavedPage = (source: string) => (SAVED_PAGE_SOURCES as readonly string[]).includes(source)

const isHtml = (source: string) => source === 'pdf' || isSavedPage(source)

interface ReferencedFiles {
  files: VaultEntry[]
  links: ImportedLink[]
  /** Targets that are neither among the files nor among the notes. */
  missing: string[]
}

export function findReferencedFiles(
  { files, name, source }: Pick<ImportFileRecord, 'files' | 'name' | 'source'>,
  text: string,
): ReferencedFiles {
  if (!files || source === 'txt') return { files: [], links: [], missing: [] }
  const references = isHtml(source)
    ? findReferenceElements(parseInertHtml(text)).map(({ element, attribute, syntax }) => {
        const rawTarget = element.getAttribute(attribute) ?? ''
        return { rawTarget, syntax, resolution: resolveReference(syntax, rawTarget, name, files) } as const
      })
    : collectVaultReferences(text, name, files)
  // Relative links of a saved page refer to its website, so they aren't reported.
  const missing = references.filter((one) => isMissing(one) && !(isHtml(source) && one.syntax === 'html-asset'))
  return {
    files: [...new Set(references.flatMap(({ resolution: { entry } }) => entry ?? []))],
    links: listNoteLinks(references),
    missing: [...new Set(missing.map(({ rawTarget }) => rawTarget))],
  }
}

/** Replaces references to files and notes by their URLs on the server. `urls`: URLs by path. */
export function replaceReferences(
  { files, name, source }: Pick<ImportFileRecord, 'files' | 'name' | 'source'>,
  text: string,
  urls: ReadonlyMap<string, string>,
  format: ContentFormat,
): string {
  if (!files || source === 'txt') return text
  if (!isHtml(source)) {
    return rewriteVaultReferences(text, name, files, urls, { linksSounds: format !== 'markdown' })
  }
  const body = parseInertHtml(text)
  let isChanged = false
  for (const { element, attribute, syntax } of findReferenceElements(body)) {
    const { entry, note } = resolveReference(syntax, element.getAttribute(attribute) ?? '', name, files)
    const url = urls.get((entry ?? note)?.vaultPath ?? '')
    const rawTarget = element.getAttribute(attribute) ?? ''
    if (url) element.setAttribute(attribute, note ? url + createBlockFragment(rawTarget, note.fileName) : url)
    if (url && note) element.setAttribute('rel', noteLinkRel('alias'))
    isChanged ||= url !== undefined
  }
  return isChanged ? body.innerHTML : text
}

function findReferenceElements(body: HTMLElement) {
  return [...body.querySelectorAll('[src], a[href]')].map((element) =>
    element.hasAttribute('src')
      ? ({ element, attribute: 'src', syntax: 'markdown-image' } as const)
      : ({ element, attribute: 'href', syntax: 'html-asset' } as const),
  )
}

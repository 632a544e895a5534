import type { Note } from '@/api/records'
import { withDerivedIds } from '@/content/derivedIds'
import type { RichTextDocument, RichTextNode } from '@/content/formats'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { formattedTokensOf, isBlank, textOf, wordsOf } from '@/content/mergeBlock'
import { mergeRichText } from '@/content/mergeRichText'
import { richTextToPlainText } from '@/content/noteBlocks'
import { toCanonicalForm } from '@/content/richTextPatch/canonicalForm'
import { isSameJson } from '@/content/richTextPatch/isSameJson'
import { t } from '@/i18n'
import { isWordSubsequence, splitWords } from '@/lib/textWords'
import { getMergedText, mergeTextPieces } from '@/lib/threeWayMerge'
import type { MergeBaseTexts, MergedText, NotePayload, TypedText } from '../mergeBase/ancestryRecords'

type Tokens = Set<string>
type IsTyped = (id: string, line: RichTextNode) => boolean

/** Shorter words may have been written by others too. */
const minWordLength = 2

/**
 * Merges the user's text with others' changes in the server's. Returns null on a conflict, without a merge base, or if
 * the note can't be edited any more. `canOmitConflicts`: blocks that both have changed keep the server's text.
 */
export function mergeWithServerNote(
  mine: NotePayload,
  server: Note,
  { base, sent, typedTexts = [], earlier = [], skipsUnchanged = false }: MergeBaseTexts,
  canOmitConflicts = false,
): MergedText | null {
  const isOpen = !server.isLocked && !server.isTrashed
  if (!isOpen || base === undefined || formatOf(mine) !== formatOf(server)) return null
  if (server.contentFormat === 'markdown') {
    const own = mine.content ?? ''
    const options = { sent: [...sentBefore(own, sent), own], isTyped: createTypedWordCheck(typedTexts) }
    const merged = mergeTextPieces(base, own, server.content, options)
    // Both have replaced the same words.
    if (merged.clashes.some((text) => text.trim())) return null
    const content = getMergedText(merged)
    const contentText = markdownToPlainText(content, t('links.defaultLabel'))
    return { content, contentText, isDelivered: content === server.content }
  }
  const documentOf = (text: string) => parseDocument(server.id, text)
  const [baseDocument, own, stored] = [base, mine.content ?? '', server.content].map(documentOf)
  if (!baseDocument || !own || !stored) return null
  const end = sentBefore(mine.content ?? '', sent).length
  const readAll = (texts: readonly string[]) => texts.flatMap((text) => documentOf(text) ?? [])
  const [past, newer] = [readAll(sent.slice(0, end)), readAll(sent.slice(end))]
  const received = past.findLast((text) => hasArrived(baseDocument, text, stored))
  const mergeBase =
    (received && withNewerLines(received, baseDocument, own)) ??
    withoutRestoredBlocks(baseDocument, own, stored, () =>
      typedTexts
        .filter(({ content }) => sent.includes(content))
        .map((text) => [text.base, text.content].map(documentOf)),
    )
  const isTyped = createTypedLineCheck(typedTexts, documentOf)
  const readEarlier = () => readAll(earlier)
  const mergeWith = (text: RichTextDocument, canOmitConflicts = false) => {
    const other = restoreLineIds(stored, [mergeBase, text, ...past, ...newer])
    const lines = readLines(other)
    const isOwn: IsTyped = (id, line) => isEquivalent(line, lines.get(id)) && isTyped(id, line)
    const ownLines = [...earlierLines(text, past, isOwn), ...earlierLines(text, newer)]
    const sent = skipsUnchanged ? ownLines.map((earlier) => changedLines(earlier, mergeBase, text)) : ownLines
    const mergeVersions: MergeVersions = (mine, theirs) => mergeRichText(mergeBase, mine, theirs, sent, readEarlier)
    const doc = mergeWithOwnWindows(mergeVersions, [mergeBase, text, other], isTyped, canOmitConflicts)
    return doc && { doc, isDelivered: isEquivalent(doc, other) }
  }
  // Others may have added text to a paragraph that this user has cut and pasted: retry with its former id.
  const known = () => restoreLineIds(own, [mergeBase])
  const merged = mergeWith(own) ?? mergeWith(known()) ?? (canOmitConflicts ? mergeWith(known(), true) : null)
  if (!merged) return null
  const { doc, isDelivered } = merged
  return isDelivered
    ? { content: server.content, contentText: server.contentText, isDelivered }
    : { content: JSON.stringify(doc), contentText: richTextToPlainText(doc), isDelivered }
}

/** The texts sent before this one. A save may be late, and texts sent after it aren't its ancestors. */
function sentBefore(text: string, sent: readonly string[]): readonly string[] {
  const at = sent.lastIndexOf(text)
  return at === -1 ? sent : sent.slice(0, at)
}

function createTypedWordCheck(written: readonly TypedText[]): (word: string) => boolean {
  let typed: ReadonlySet<string> | undefined
  return (word) => {
    typed ??= new Set(
      written.flatMap(({ content, base }) => {
        const known = new Set(splitWords(base))
        return splitWords(content).filter((one) => !known.has(one))
      }),
    )
    return typed.has(word)
  }
}

/** Whether the server has all changes of a text whose response was lost. All other differences are later, by others. */
function hasArrived(base: RichTextDocument, text: RichTextDocument, other: RichTextDocument): boolean {
  const [before, now, server] = [base, text, other].map(readNodes) as [Lines, Lines, Lines]
  const changed = [...now].filter(([id, node]) => !isSameJson(node, before.get(id)))
  const isNew = changed.some(([id, node]) => {
    const known = new Set(wordsOf(before.get(id) ?? { type: '' }))
    return isLine(node) && wordsOf(node).some((word) => word.length >= minWordLength && !known.has(word))
  })

  function isInServerText([id, node]: [string, RichTextNode]): boolean {
    const [old, counterpart] = [before.get(id), server.get(id)]
    const hasChildBlocks = node.content?.some(({ attrs }) => attrs?.blockId)
    if (!counterpart) {
      // Others may have joined it to another line, or dissolved a list.
      const text = isLine(node) ? textOf(node).trim() : null
      const isJoined = [...server.values()].some((line) => text !== null && isLine(line) && textOf(line).includes(text))
      return hasChildBlocks || isJoined || isBlank(node) || isEquivalent(node, old)
    }
    if (!hasSameTypeAndAttributes(node, old) && !hasSameTypeAndAttributes(node, counterpart)) return false
    if (hasChildBlocks) return true
    const [oldTokens, sentTokens, serverTokens] = [old, node, counterpart].map(
      (line) => new Set(line && formattedTokensOf(line)),
    ) as [Tokens, Tokens, Tokens]
    return [...oldTokens, ...sentTokens].every(
      (token) => oldTokens.has(token) === sentTokens.has(token) || serverTokens.has(token) === sentTokens.has(token),
    )
  }

  return isNew && changed.every(isInServerText) && [...before.keys()].every((id) => now.has(id) || !server.has(id))
}

function hasSameTypeAndAttributes({ type, attrs }: RichTextNode, other: RichTextNode | undefined): boolean {
  return isEquivalent({ type, attrs }, other && { type: other.type, attrs: other.attrs })
}

/** Takes lines from the base that others had changed by then and that this user hasn't changed. */
function withNewerLines(sent: RichTextDocument, base: RichTextDocument, own: RichTextDocument): RichTextDocument {
  const [earlier, now] = [readLines(sent), readLines(own)]
  const newer = [...readLines(base)].filter(([id, line]) => {
    const older = earlier.get(id)
    return older && isEquivalent(line, now.get(id)) && isWordSubsequence(wordsOf(older), wordsOf(line))
  })
  return newer.length > 0 ? withLines(sent, new Map(newer)) : sent
}

/** Omits blocks that this user removed and restored: the server lacks them because it has received only the removal. */
function withoutRestoredBlocks(
  base: RichTextDocument,
  own: RichTextDocument,
  other: RichTextDocument,
  readTypedTexts: () => (RichTextDocument | null)[][],
): RichTextDocument {
  const [before, mine, theirs] = [base, own, other].map(readNodes) as [Lines, Lines, Lines]
  const missing = new Set([...before.keys()].filter((id) => mine.has(id) && !theirs.has(id)))
  if (missing.size === 0) return base
  const removedIds = readTypedTexts().flatMap(([earlier, text]) => {
    const remaining = text && readNodes(text)
    return earlier && remaining ? [...readNodes(earlier).keys()].filter((id) => !remaining.has(id)) : []
  })
  const restoredIds = new Set(removedIds.filter((id) => missing.has(id)))
  function removeRestored<T extends RichTextNode>(node: T): T {
    const content = node.content?.filter(({ attrs }) => !restoredIds.has(String(attrs?.blockId))).map(removeRestored)
    return { ...node, ...(content && { content }) }
  }
  return restoredIds.size > 0 ? removeRestored(base) : base
}

function readNodes(document: RichTextNode): Lines {
  const nodes = new Map<string, RichTextNode>()
  function visit(node: RichTextNode): void {
    if (node.attrs?.blockId) nodes.set(String(node.attrs.blockId), node)
    node.content?.forEach(visit)
  }
  visit(document)
  return nodes
}

const formatOf = ({ contentFormat }: NotePayload) => contentFormat || 'tiptap-json'

/**
 * From the texts that this user has sent, returns the earlier versions of current lines, and lines that only this user
 * has written: they may have removed text there since, split the line, or joined it to another one.
 */
function earlierLines(
  own: RichTextDocument,
  sent: readonly RichTextDocument[],
  isOwn: IsTyped = () => false,
): RichTextDocument[] {
  const now = readLines(own)
  return sent.map((text) => {
    const lines = [...readLines(text)].filter(([id, line]) => {
      const later = now.get(id)
      return (later && isWordSubsequence(wordsOf(line), wordsOf(later))) || isOwn(id, line)
    })
    return { type: 'doc', content: lines.map(([, line]) => line) }
  })
}

/** Returns the lines of a text that `own` has changed or removed since `base`. */
function changedLines(
  { content = [] }: RichTextDocument,
  base: RichTextDocument,
  own: RichTextDocument,
): RichTextDocument {
  const [before, now] = [readLines(base), readLines(own)]
  function isChanged({ attrs }: RichTextNode): boolean {
    const id = String(attrs?.blockId)
    const line = now.get(id)
    return !line || !isEquivalent(line, before.get(id))
  }
  return { type: 'doc', content: content.filter(isChanged) }
}

/** Returns a function that checks whether a line was typed on this device in exactly this form. */
function createTypedLineCheck(
  written: readonly TypedText[],
  documentOf: (text: string) => RichTextDocument | null,
): IsTyped {
  let typed: ReadonlyMap<string, RichTextNode[]> | undefined
  return (id, line) => {
    typed ??= typedLines(written, documentOf)
    return !!typed.get(id)?.some((known) => isEquivalent(known, line))
  }
}

function typedLines(
  written: readonly TypedText[],
  documentOf: (text: string) => RichTextDocument | null,
): Map<string, RichTextNode[]> {
  const typed = new Map<string, RichTextNode[]>()
  const parseDocument = (text: string) => readLines(toCanonicalForm(documentOf(text) ?? { type: 'doc' }))
  for (const { content, base } of written) {
    const others = parseDocument(base)
    for (const [id, line] of parseDocument(content)) {
      if (!isSameJson(line, others.get(id))) typed.set(id, [...(typed.get(id) ?? []), line])
    }
  }
  return typed
}

type MergeVersions = (own: RichTextDocument, other: RichTextDocument) => ReturnType<typeof mergeRichText>
type Lines = ReadonlyMap<string, RichTextNode>

/**
 * The server may have a line from another window of this device that has continued this text, or has an older state of
 * it. Then one of the two lines contains the other, and is used for both. Text by other users is never treated like
 * that, even if it begins with the same words.
 */
function mergeWithOwnWindows(
  mergeVersions: MergeVersions,
  [base, own, other]: readonly [RichTextDocument, RichTextDocument, RichTextDocument],
  isTyped: IsTyped,
  canOmitConflicts: boolean,
): RichTextDocument | null {
  const firstMerge = mergeVersions(own, other)
  if (!firstMerge.hasConflicts) return firstMerge.doc
  const [old, mine, theirs] = [base, own, other].map(readLines) as [Lines, Lines, Lines]
  const longerLines = new Map<string, RichTextNode>()
  for (const [id, line] of mine) {
    const counterpart = theirs.get(id)
    if (!counterpart || !isTyped(id, counterpart)) continue
    const later = findLongerLine(old.get(id), line, counterpart)
    if (later) longerLines.set(id, later)
  }
  const secondMerge = mergeVersions(withLines(own, longerLines), withLines(other, longerLines))
  if (!secondMerge.hasConflicts) return secondMerge.doc
  return (canOmitConflicts && secondMerge.mergeOtherBlocks?.()) || null
}

/** Returns the line that contains the other one including its formatting, or null. */
function findLongerLine(base: RichTextNode | undefined, own: RichTextNode, other: RichTextNode): RichTextNode | null {
  const before = base ? wordsOf(base) : []
  if (isWordSubsequence(before, wordsOf(own)) && isWordSubsequence(formattedTokensOf(own), formattedTokensOf(other)))
    return other
  return isWordSubsequence(before, wordsOf(other)) &&
    isWordSubsequence(formattedTokensOf(other), formattedTokensOf(own))
    ? own
    : null
}

function isEquivalent(one: RichTextNode, other: RichTextNode | undefined): boolean {
  return !!other && isSameJson(toCanonicalForm(one), toCanonicalForm(other))
}

function readLines(document: RichTextDocument): Lines {
  const lines = new Map<string, RichTextNode>()
  function visit(node: RichTextNode): void {
    if (isLine(node)) lines.set(String(node.attrs?.blockId), node)
    else node.content?.forEach(visit)
  }
  visit(document)
  return lines
}

const isLine = ({ content }: RichTextNode) => !!content?.some(({ type }) => type === 'text')

function withLines<T extends RichTextNode>(node: T, lines: Lines): T {
  const line = isLine(node) ? lines.get(String(node.attrs?.blockId)) : undefined
  if (line) return { ...node, content: line.content }
  return node.content ? { ...node, content: node.content.map((child) => withLines(child, lines)) } : node
}

/** The editor's content for an empty note. */
const blankText = JSON.stringify({ type: 'doc', content: [{ type: 'paragraph' }] })

function parseDocument(noteId: string, text: string): RichTextDocument | null {
  try {
    const document = JSON.parse(text || blankText)
    if (document?.type !== 'doc' || !Array.isArray(document.content)) return null
    return withDerivedIds(noteId, document)
  } catch {
    return null
  }
}

/** Restores ids of lines with unchanged text. They change by cut and paste, or a conversion to Markdown and back. */
function restoreLineIds(document: RichTextDocument, known: readonly RichTextDocument[]): RichTextDocument {
  const present = readLines(document)
  const missing = new Map<string, [id: string, line: RichTextNode][]>()
  const knownIds = new Set<string>()

  function contentKeyOf(node: RichTextNode): string {
    return JSON.stringify(toCanonicalForm(node), (name, value) => {
      if (name === 'blockId') return undefined
      return name === 'text' ? String(value).replace(/\s+/g, ' ').trim() : value
    })
  }

  for (const [id, line] of known.flatMap((text) => [...readLines(text)])) {
    knownIds.add(id)
    if (present.has(id)) continue
    const text = contentKeyOf(line)
    missing.set(text, [...(missing.get(text) ?? []), [id, line]])
  }
  if (missing.size === 0) return document
  const usedIds = new Set<string>()

  function restoreId(node: RichTextNode): RichTextNode {
    if (!isLine(node)) return node.content ? { ...node, content: node.content.map(restoreId) } : node
    if (knownIds.has(String(node.attrs?.blockId))) return node
    const [id, line] = missing.get(contentKeyOf(node))?.find(([id]) => !usedIds.has(id)) ?? []
    if (id === undefined || !line) return node
    usedIds.add(id)
    return line
  }

  return { ...document, content: document.content?.map(restoreId) }
}

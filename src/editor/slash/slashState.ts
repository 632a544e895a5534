import { type EditorState, PluginKey, type Transaction } from '@tiptap/pm/state'

/* Decides when a "/" opens the command menu, and reads the query after it. */

interface SlashState {
  active: boolean
  /** The position of the "/"; 0 while inactive. */
  from: number
  /** The text between the "/" and the caret. */
  query: string
}

export const slashKey = new PluginKey<SlashState>('slashCommands')
/** Placeholder for inline nodes other than text, so that text offsets match document positions. */
const leafCharacter = '\ufffc'

export const createInactiveSlashState = (): SlashState => ({ active: false, from: 0, query: '' })

/** true at the start of a block or after white space, but never in code. */
export function canTriggerSlashAt(state: EditorState, position: number): boolean {
  if (position < 0 || position > state.doc.content.size) return false
  const $position = state.doc.resolve(position)
  const { parent, parentOffset } = $position
  if (!parent.isTextblock || parent.type.spec.code) return false
  const marks = (position === state.selection.from && state.storedMarks) || $position.marks()
  if (marks.some(({ type }) => type.spec.code)) return false
  const before = parent.textBetween(0, parentOffset, undefined, leafCharacter)
  return before.trim() === '' || /\s$/.test(before)
}

export function applySlashState(
  transaction: Transaction,
  previous: SlashState,
  before: EditorState,
  after: EditorState,
): SlashState {
  const requested = normalizeSlashMeta(transaction.getMeta(slashKey))
  if (requested) return requested
  if (previous.active) {
    const from = transaction.mapping.map(previous.from, 1)
    const query = readSlashQuery(after, from, !!transaction.getMeta('composition'))
    if (query === null) return createInactiveSlashState()
    return from === previous.from && query === previous.query ? previous : { active: true, from, query }
  }
  // Input methods and soft keyboards insert the "/" without an input event that could be handled.
  const from = after.selection.from - 1
  const isOwnChange = transaction.docChanged && !transaction.getMeta('preventUpdate')
  const isTyped = isOwnChange && after.selection.empty && charAtPosition(after, from) === '/'
  if (isTyped && canTriggerSlashAt(after, from) && isNewSlashCharacter(transaction, before, from)) {
    return { active: true, from, query: '' }
  }
  return previous
}

function charAtPosition({ doc }: EditorState, position: number): string {
  if (position < 0 || position >= doc.content.size) return ''
  return doc.textBetween(position, position + 1, undefined, leafCharacter)
}

/** Returns null if the "/" was deleted or the caret has left the query: the menu closes. */
function readSlashQuery(state: EditorState, from: number, isComposing = false): string | null {
  const { selection, doc } = state
  if (!selection.empty && !isComposing) return null
  const end = isComposing ? selection.to : selection.from
  if (from < 0 || end < from + 1 || end > doc.content.size) return null
  if (!doc.resolve(from).sameParent(doc.resolve(end)) || charAtPosition(state, from) !== '/') return null
  const query = doc.textBetween(from + 1, end, undefined, leafCharacter)
  // An input method may show its letters with spaces between them: "ren wu". Those that the user types come last.
  return (isComposing ? /\/|\s$/ : /[\s/]/).test(query) ? null : query
}

function isNewSlashCharacter(transaction: Transaction, before: EditorState, position: number): boolean {
  return charAtPosition(before, transaction.mapping.invert().map(position, -1)) !== '/'
}

function normalizeSlashMeta(meta: unknown): SlashState | null {
  if (typeof meta !== 'object' || meta === null) return null
  const { active, from, query } = meta as Record<string, unknown>
  if (typeof active !== 'boolean') return null
  if (!active) return createInactiveSlashState()
  const isPosition = typeof from === 'number' && Number.isFinite(from)
  return { active, from: isPosition ? from : 0, query: typeof query === 'string' ? query : '' }
}

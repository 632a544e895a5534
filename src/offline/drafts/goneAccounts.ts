import type { ContentFormat } from '@/api/records'
import { deriveBlockId } from '@/content/derivedIds'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { removeKey } from '../device/localSpace'
import { type Account, getOfflineScope, getServerScope, isAnonymousScope, scopeOf } from '../device/scope'
import { hasContentFields } from '../origin/ancestry'
import { changeQueue, loadOfflineQueue, queuedPayloadOf, queueKey } from '../queue/items'
import { sharedMarkPrefix } from '../shared/sharedNotes'
import { dropDraftsOf, listAllDrafts } from './drafts'

/*
 * When an older backup comes back, accounts that were made since are gone, and nobody can sign in to them. What their people
 * had typed last still lies on the device that they wrote on, for whoever signs in there next.
 */

export interface LeftText {
  /** Of the note to be made of it: the same whenever it is tried. */
  id: string
  noteId: string
  title: string
  content: string
  contentText: string
  contentFormat: ContentFormat
}

/** All that have left words of notes here, on this server, but for the one in use. */
export function listOtherAccounts(): Account[] {
  const server = getServerScope()
  const start = scopeOf({ server, userId: '' }).split(':')[0]
  const queues = queueKey('')
  const scopes = Object.keys(localStorage).flatMap((key) => {
    const prefix = [queues, sharedMarkPrefix].find((known) => key.startsWith(known))
    return prefix === undefined ? [] : key.slice(prefix.length).split(':', 2).join(':')
  })
  for (const { scope } of listAllDrafts()) if (scope) scopes.push(scope)
  const others = [...new Set(scopes)].filter(
    (scope) => scope.startsWith(`${start}:`) && scope !== getOfflineScope() && !isAnonymousScope(scope),
  )
  return others.map((scope) => ({ server, userId: decodeURIComponent(scope.split(':')[1] ?? '') }))
}

/** The last state of each note that the account has left here. */
export async function readTextsOf(account: Account): Promise<LeftText[]> {
  const scope = scopeOf(account)
  const queued = loadOfflineQueue(scope)
    .filter(({ body }) => hasContentFields(body))
    .map((item) => ({ ...queuedPayloadOf(item), noteId: item.noteId, page: item.page, writtenAt: item.writtenAt }))
  const drafts = listAllDrafts()
    .filter((draft) => draft.scope === scope)
    .map(({ noteId, page, title, content, contentText, editorMode, savedAt }) => {
      const contentFormat: ContentFormat = editorMode === 'md' ? 'markdown' : 'tiptap-json'
      return { noteId, page, title, content, contentText, contentFormat, writtenAt: savedAt }
    })
  const texts = new Map<string, LeftText>()
  for (const { noteId, page, writtenAt: _, ...text } of [...queued, ...drafts].sort(
    (a, b) => a.writtenAt - b.writtenAt,
  )) {
    const id = deriveBlockId(noteId, page ?? '', 1).slice('blk_'.length)
    const empty = { title: '', content: '', contentText: '', contentFormat: 'tiptap-json' } as const
    texts.set(id, { ...empty, ...texts.get(id), ...text, id, noteId })
  }
  for (const text of await readSharedTexts(account)) texts.set(text.id, text)
  // Two windows may have left the same.
  const seen = new Set<string>()
  return [...texts.values()].filter(({ title, content, contentText }) => {
    const key = JSON.stringify([title, content])
    const isNew = !seen.has(key) && !!(title.trim() || contentText.trim() || content.trim())
    seen.add(key)
    return isNew
  })
}

/** Words of notes that are written together are in the browser's copy of their document. */
async function readSharedTexts(account: Account): Promise<LeftText[]> {
  const noteIds = new Set(sharedMarksOf(account).map((key) => key.split(':').at(-2) ?? ''))
  if (noteIds.size === 0) return []
  const [{ Doc }, { buildYjsDatabaseName, LocalCopy }] = await Promise.all([
    import('yjs'),
    import('../shared/localCopy'),
  ])
  const texts: LeftText[] = []
  for (const noteId of noteIds) {
    const doc = new Doc()
    const copy = new LocalCopy(buildYjsDatabaseName(noteId, account.userId), doc)
    try {
      await copy.loaded
      const content = doc.getText('content').toString()
      const id = deriveBlockId(noteId, 'shared', 1).slice('blk_'.length)
      const contentText = markdownToPlainText(content)
      texts.push({ id, noteId, title: copy.title, content, contentText, contentFormat: 'markdown' })
    } finally {
      copy.close()
      doc.destroy()
    }
  }
  return texts
}

function sharedMarksOf(account: Account, noteId?: string): string[] {
  const start = `${sharedMarkPrefix}${scopeOf(account)}:${noteId === undefined ? '' : `${noteId}:`}`
  return Object.keys(localStorage).filter((key) => key.startsWith(start))
}

/** To be called once they are elsewhere. */
export function dropTextsOf(account: Account, noteId: string): void {
  const scope = scopeOf(account)
  changeQueue((items) => items.filter((item) => item.noteId !== noteId), scope)
  dropDraftsOf(noteId, scope)
  for (const key of sharedMarksOf(account, noteId)) removeKey(key)
}

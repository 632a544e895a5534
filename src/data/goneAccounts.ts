/*
 * Looks for texts that accounts now gone have left on this device, and offers them to whoever is
 * signed in. The result of findLeftWords goes to offerLeftWords, which makes notes of the texts,
 * deletes them or puts the question off. A text is dropped only after its note has been made or
 * the user has confirmed the deletion.
 */
import { api } from '@/api'
import { t } from '@/i18n'
import { codeOf, messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { dropTextsOf, type LeftText, listOtherAccounts, readTextsOf } from '@/offline/drafts/goneAccounts'
import { showChoiceDialog, showConfirmDialog, toast } from '@/shell/feedback'
import './texts'

export interface LeftWords {
  account: ReturnType<typeof listOtherAccounts>[number]
  texts: LeftText[]
}

/** Whoever doesn't want them now is asked again by the next window. */
const declinedKey = 'sorna-left-words-declined'
const maxNamed = 5

/** Those of accounts that are there are theirs alone. */
export async function findLeftWords(findGone: (ids: string[]) => Promise<string[]>): Promise<LeftWords[]> {
  // Once the offer has been put off in this session, the list is empty and findGone isn't called.
  const accounts = sessionStorage.getItem(declinedKey) ? [] : listOtherAccounts()
  if (accounts.length === 0) return []
  const gone = new Set(await findGone(accounts.map(({ userId }) => userId)))
  const left = accounts
    .filter(({ userId }) => gone.has(userId))
    .map(async (account) => ({ account, texts: await readTextsOf(account) }))
  return (await Promise.all(left)).filter(({ texts }) => texts.length > 0)
}

export async function offerLeftWords(left: readonly LeftWords[]): Promise<void> {
  const texts = left.flatMap(({ texts }) => texts)
  // Names at most 5 texts: with 7 there are 5 names and an ellipsis, while the count still says 7.
  // A text without a title goes by its first 60 characters.
  const names = texts.slice(0, maxNamed).map(({ title, contentText }) => {
    const name = title.trim() || contentText.trim().slice(0, 60) || t('common.untitledNote')
    return t('leftWords.name', { name })
  })
  const answer = await showChoiceDialog({
    title: t('leftWords.title'),
    description: [
      t('leftWords.text', { count: texts.length }),
      [...names, ...(texts.length > maxNamed ? ['…'] : [])].join('\n'),
    ].join('\n\n'),
    cancelText: t('leftWords.later'),
    choices: [
      { value: 'drop', label: t('leftWords.drop'), variant: 'outline' },
      { value: 'keep', label: t('leftWords.keep'), variant: 'default' },
    ],
  })
  // Backing out of the deletion counts as putting it off, so it too ends in the last branch.
  if (answer === 'keep') await makeNotes(left)
  else if (answer === 'drop' && (await isSure(texts.length))) forget(left)
  else sessionStorage.setItem(declinedKey, '1')
}

const isSure = (count: number) =>
  showConfirmDialog({
    title: t('leftWords.dropTitle'),
    description: t('leftWords.dropText', { count }),
    confirmText: t('leftWords.drop'),
    danger: true,
  })

function forget(left: readonly LeftWords[]): void {
  for (const { account, texts } of left) for (const { noteId } of texts) dropTextsOf(account, noteId)
}

/** Each text goes from here once the server has it. */
async function makeNotes(left: readonly LeftWords[]): Promise<void> {
  let count = 0
  try {
    for (const { account, texts } of left) {
      // One note can have several texts. All of them must be made before dropTextsOf, which works
      // on the whole noteId; a failure in between keeps the group for the next try.
      for (const noteId of new Set(texts.map((text) => text.noteId))) {
        for (const { noteId: _, ...note } of texts.filter((text) => text.noteId === noteId)) {
          await makeNote(note)
          count += 1
        }
        dropTextsOf(account, noteId)
      }
    }
    toast.success(t('leftWords.kept', { count }))
  } catch (error) {
    toast.error(t('leftWords.failed', { reason: messageOf(error) }))
  }
  // Also runs after a failure partway, since the notes made before it do exist.
  if (count > 0) announce('sorna:notes-changed')
}

async function makeNote(note: Omit<LeftText, 'noteId'>): Promise<void> {
  const title = note.title.trim() || t('common.untitledNote')
  try {
    // title follows the spread so that it replaces a blank one. The note keeps its id from try to
    // try, which is why a conflict can be taken as an earlier success.
    await api.createNoteConfirmed({ ...note, title, notebookId: '', workspaceId: null })
  } catch (error) {
    // An earlier try has made it.
    if (codeOf(error) !== 'NOTE_ID_CONFLICT') throw error
  }
}

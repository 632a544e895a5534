/*
 * Generates a title or tags for a note known only by its id, and builds the prompts that the AI
 * dialogs use as well. Both actions flush and read the note, replace links by their titles, ask
 * the model and then change a single field. They turn errors into a toast, so their promises
 * resolve even on failure.
 */
import { aiFailureText } from '@/ai/failure'
import { parseTagList, parseTitle } from '@/ai/text/answers'
import { type AssistAction, buildAssistPrompt } from '@/ai/text/prompts'
import { api } from '@/api'
import type { Note } from '@/api/records'
import { plainTextWithLinkTitles } from '@/content/linkTitles'
import { t } from '@/i18n'
import { tagNote } from '@/notes/ai/tagNote'
import type { NoteContext } from '@/notes/commands'
import { renameNote } from '@/notes/commands/renameNote'
import { updateNoteOnPage } from '@/notes/commands/updateNoteOnPage'
import { toast } from '@/shell/feedback'
import { openNotes } from '@/shell/openNotes'
import '../texts'

/** Builds the prompt for a note. Notifies the user if the note is too long and was truncated. */
export function buildNotePrompt(
  action: AssistAction,
  { title, contentText }: Pick<Note, 'title' | 'contentText'>,
  maxInputTokens: number,
) {
  const prompt = buildAssistPrompt({ action, title, contentText, maxInputTokens })
  if (prompt.notice) toast.info(prompt.notice)
  return prompt
}

export async function applyAiTitle(context: NoteContext, noteId: string): Promise<void> {
  try {
    const original = await readNote(noteId)
    const contentText = await plainTextWithLinkTitles(original)
    const { promptText } = buildNotePrompt('title', { title: original.title, contentText }, 1500)
    const title = parseTitle(await api.aiChat('title', promptText))
    if (!title) throw new Error(t('editor.aiTitleFailed'))
    // The user may have renamed the note while the model was working. If "Draft" became "Trip"
    // meanwhile, the user's title stays and the suggestion appears only in a message.
    const current = await readNote(noteId)
    if (current.title !== original.title) {
      toast.info(t('aiTitles.titleWasChangedMeanwhile', { title }))
      return
    }
    await renameNote(context, current, title, t('editor.aiTitleApplied'))
  } catch (error) {
    console.error('AI title error:', error)
    toast.error(aiFailureText(error, t('editor.aiTitleFailed')))
  }
}

/** Returns the note including unsaved edits, whether or not it is still open. */
async function readNote(noteId: string): Promise<Note> {
  // `flushEdits` may yield no note, for example if it isn't open; then it is fetched through the
  // API.
  return (await openNotes.flushEdits(noteId))?.note ?? (await api.getNote(noteId))
}

export async function applyAiTags(context: NoteContext, noteId: string): Promise<void> {
  try {
    const note = await readNote(noteId)
    const contentText = await plainTextWithLinkTitles(note)
    const { promptText } = buildNotePrompt('tags', { title: note.title, contentText }, 1800)
    const names = parseTagList(await api.aiChat('tags', promptText), 5)
    if (names.length === 0) throw new Error(t('editor.aiTagsFailed'))
    // The update carries only the tags, since `note` was read before the request and its title or
    // text may be outdated.
    updateNoteOnPage(context, { id: noteId, tags: await tagNote(note, names) })
    // The suggested names may be new, so the app's tag list is loaded again.
    context.app.setTags(await api.getTags())
  } catch (error) {
    console.error('AI tags error:', error)
    toast.error(aiFailureText(error, t('editor.aiTagsFailed')))
  }
}

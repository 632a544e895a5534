/*
 * Supplies the note text for prompts: unsaved edits from a mounted editor count, otherwise the
 * `note` record is used.
 */
import { plainTextWithLinkTitles } from '@/content/linkTitles'
import type { NotePanelProps } from '../notePanelProps'

export function readNoteText({ note, controller }: Pick<NotePanelProps, 'note' | 'controller'>): Promise<string> {
  const { content, contentText } = controller.editorRef.current?.getSnapshot() ?? note
  return plainTextWithLinkTitles({ content, contentText, contentFormat: note.contentFormat })
}

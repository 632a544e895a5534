/*
 * Reads a note's plain text with link titles filled in, taking the mounted editor's snapshot over
 * the `note` record when there is one.
 */
import { plainTextWithLinkTitles } from '@/content/linkTitles'
import type { NotePanelProps } from '../notePanelProps'

/** The editor's current content as plain text. */
export function noteText({ note, controller }: Pick<NotePanelProps, 'note' | 'controller'>): Promise<string> {
  const { content, contentText } = controller.editorRef.current?.getSnapshot() ?? note
  return plainTextWithLinkTitles({ content, contentText, contentFormat: note.contentFormat })
}

import type { NotePanelProps } from '../notePanelProps'

/** What the editor shows by now, as plain text. */
export function noteText({ note, controller }: Pick<NotePanelProps, 'note' | 'controller'>): string {
  return (controller.editorRef.current?.getSnapshot()?.contentText ?? note.contentText ?? '').trim()
}

/*
 * Hands out tokens that stop being current as soon as a newer one is requested, the note or editor
 * changes, or the guard is invalidated.
 */
import type { Editor } from '@tiptap/core'

export interface RevisionToken {
  noteId: string
  editor: Editor
  generation: number
  revision: number
}

/** Tells a timer whether the text it was started for is still the newest of the same note. */
export class EditorRevisionGuard {
  private noteId = ''
  private editor: Editor | null = null
  private generation = 0
  private revision = 0

  reset(noteId: string, editor: Editor): void {
    this.noteId = noteId
    this.editor = editor
    this.invalidate()
  }

  next(noteId: string, editor: Editor): RevisionToken {
    if (noteId !== this.noteId || editor !== this.editor) this.reset(noteId, editor)
    this.revision++
    return this.capture()
  }

  /**
   * Doesn't advance the revision, so the latest token stays current. Throws before the first
   * `reset` or `next`.
   */
  capture(): RevisionToken {
    if (!this.editor) throw new Error('EditorRevisionGuard has not been initialized')
    return { noteId: this.noteId, editor: this.editor, generation: this.generation, revision: this.revision }
  }

  isCurrent(token: RevisionToken, noteId: string, editor: Editor): boolean {
    return (
      token.noteId === noteId &&
      token.editor === editor &&
      token.generation === this.generation &&
      token.revision === this.revision
    )
  }

  invalidate(): void {
    // Only ever grows. As revisions restart at 0, an old token with generation 1 and revision 1
    // would otherwise match the first one after a reset.
    this.generation++
    this.revision = 0
  }
}

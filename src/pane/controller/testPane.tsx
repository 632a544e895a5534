/*
 * Mounts the app's provider with a main and an optional side pane, each running the real
 * `useNoteController` over an editor that keeps its text in plain fields. Text leaves the editor
 * through `handleUpdate`, and changes of the note come back through `noteChanged`. `openPane`
 * returns one mutable object whose controller, editor and actions are filled in by layout effects,
 * so read them from it again after a render instead of keeping copies.
 */
import { act, render } from '@testing-library/react'
import { useImperativeHandle, useLayoutEffect } from 'react'
import type { Note } from '@/api/records'
import type { EditorHandle, EditorUpdate, SaveAcknowledgement } from '@/editor/saveContract'
import { TitleDraft } from '@/editor/titleDraft'
import { announce } from '@/lib/events'
import { wait } from '@/lib/wait'
import {
  type AppActions,
  AppProvider,
  mainPane,
  type NotePane,
  sidePane,
  useAppActions,
  useAppSnapshot,
  useAppValue,
} from '@/shell/store'
import { paneKeyOf } from '../editorMode'
import { type NoteController, useNoteController } from '.'

/* A pane with a fake rich-text editor. Import it after `openPage`, so that it belongs to that page. */

class TestEditor implements EditorHandle {
  /**
   * True from `type` until the text is submitted, discarded or replaced by another version of the
   * note.
   */
  private isPending = false
  private generation = 0
  private ack: SaveAcknowledgement | null = null
  /**
   * Lets `noteChanged` recognise the editor's own text when it comes back in the note.
   */
  private lastEmitted: string | null = null
  private readonly typedTitle: TitleDraft
  content: string
  title: string
  /** Set if the text is edited in a shared document. */
  startCollaboration?: EditorHandle['startCollaboration']

  constructor(
    private note: Note,
    private readonly emit: (update: EditorUpdate) => Promise<boolean>,
  ) {
    this.content = note.content
    this.title = note.title
    const write = (title: string) => {
      this.title = title
    }
    this.typedTitle = new TitleDraft({ read: () => this.title, write, isComposing: () => false }, note.title)
  }

  type(content: string): void {
    this.content = content
    this.isPending = true
  }

  /** Simulates a pause in typing, after which the editor submits its text. */
  pause(): Promise<boolean> {
    // Reset before `emit`, so that text typed while the update is being handled is pending again.
    this.isPending = false
    this.lastEmitted = this.content
    const { content } = this
    return this.emit({
      ...this.typedTitle.takeUpdate(),
      content,
      contentText: content,
      _noteId: this.note.id,
      _saveGeneration: ++this.generation,
    })
  }

  typeTitle(title: string): void {
    this.title = title
  }

  /**
   * Pending text goes out through `pause`, which takes the title along. Without it, a changed
   * title is sent alone, with no content and no generation.
   */
  flushSave(): void {
    const typed = this.isPending ? null : this.typedTitle.takeChange()
    if (this.isPending) void this.pause()
    else if (typed) void this.emit({ ...typed, _noteId: this.note.id })
  }

  /**
   * Clears only the mark. The text stays in `content`, and a later `pause` would still submit it.
   */
  discardPending(): void {
    this.isPending = false
  }

  getSnapshot() {
    return { content: this.content, contentText: this.content, title: this.title }
  }

  acknowledgeSave(ack: SaveAcknowledgement): void {
    this.ack = ack
  }

  isReady(): boolean {
    return true
  }

  /**
   * Keeps newer typing when an older save comes back: after "a b" was submitted and "a b c" typed,
   * a note with "a b" equals `lastEmitted`, so the editor stays at "a b c". Content that passes
   * both checks replaces the local text, pending or not. The title is handed to the draft in each
   * case.
   */
  noteChanged(next: Note): void {
    const before = this.note
    this.note = next
    this.typedTitle.applyNoteTitle(next.title)
    if (next.content === before.content || next.content === this.lastEmitted) return
    const { ack } = this
    if (ack?.preserveLocalEditor && ack.version === next.version && ack.content === next.content) return
    this.content = next.content
    this.isPending = false
  }
}

interface TestedPane {
  controller: NoteController
  editor: TestEditor
}

/** The open pane. Properties return the current state. */
export interface TestPane extends TestedPane {
  /**
   * Empty until a note is first shown beside the main one, and not reset when that pane closes, so
   * check `state` before using it.
   */
  sidePane: TestedPane
  actions: AppActions
  state: ReturnType<ReturnType<typeof useAppSnapshot>>
  /** Opens a note like the note list does. */
  open(note: Note | null): Promise<void>
  type(content: string): Promise<boolean>
  settled(): Promise<void>
}

export async function openPane(first: Note): Promise<TestPane> {
  const pane = {
    sidePane: {} as TestedPane,
    settled: () => act(() => wait(60)),
    type: (content) =>
      act(async () => {
        pane.editor.type(content)
        return pane.editor.pause()
      }),
  } as TestPane
  render(
    <AppProvider>
      <Host pane={pane} />
    </AppProvider>,
  )
  // `open` exists only after `render`, since a layout effect of `Host` assigns it.
  await pane.open(first)
  return pane
}

function Host({ pane }: { pane: TestPane }) {
  const actions = useAppActions()
  const getState = useAppSnapshot()
  const key = useAppValue(({ activeNote }) => activeNote && paneKeyOf(activeNote))
  const id = useAppValue((state) => state.activeNote?.id)
  const besideId = useAppValue((state) => state.editorSplit?.note?.id)
  useLayoutEffect(() => {
    // The effect can run again, and redefining the property with another getter would throw if it
    // were not configurable.
    Object.defineProperty(pane, 'state', { get: getState, configurable: true })
    pane.actions = actions
    pane.open = (note) =>
      act(async () => {
        // Sent while the previous note is still the active one.
        announce('sorna:before-note-switch')
        actions.setActiveNote(note)
      })
  }, [pane, actions, getState])
  return (
    <>
      <Pane key={key ?? 'empty'} pane={pane} place={mainPane} />
      {besideId && besideId !== id && <Pane key={`beside ${besideId}`} pane={pane.sidePane} place={sidePane} />}
    </>
  )
}

function Pane({ pane, place }: { pane: TestedPane; place: NotePane }) {
  const controller = useNoteController(place)
  // Has no dependency list, so `pane.controller` is renewed after each render.
  useLayoutEffect(() => {
    pane.controller = controller
  })
  return controller.note && <Editor pane={pane} controller={controller} />
}

function Editor({ pane, controller }: { pane: TestedPane; controller: NoteController }) {
  const { note, handleUpdate, editorRef } = controller as NoteController & { note: Note }
  // biome-ignore lint/correctness/useExhaustiveDependencies: one editor for the pane's whole life
  useLayoutEffect(() => {
    // Must stay the first effect, since the two below read `pane.editor` when they run on mount.
    // Its cleanup submits what is still unsent when the pane goes away.
    const editor = new TestEditor(note, handleUpdate)
    pane.editor = editor
    return () => editor.flushSave()
  }, [])
  useLayoutEffect(() => pane.editor.noteChanged(note), [pane, note])
  useImperativeHandle(editorRef, () => pane.editor, [pane])
  return null
}

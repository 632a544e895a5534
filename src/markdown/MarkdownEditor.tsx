import '@/editor/texts'
import type { Ref } from 'react'
import { postBlockPatch } from '@/content/blockPatchRequest'
import { computeMarkdownBlockPatch } from '@/content/markdownBlocks'
import { useEditorReadyWatchdog } from '@/content/runtime'
import type { BlockFormat } from '@/editor/blockSaver'
import type { EditorHandle, EditorUpdate, NoteEditorInputs } from '@/editor/saveContract'
import { useNoteSaver } from '@/editor/useNoteSaver'
import { MarkdownEditorOfSize } from './large/MarkdownEditorOfSize'
import type { Handover } from './source/handover'

export interface MarkdownEditorInputs extends NoteEditorInputs {
  ref?: Ref<EditorHandle>
  /** The editor's current text, a moment after each pause in typing; for whoever mirrors the note. */
  onLocalUpdate?(update: EditorUpdate): void
  /** Guests of a shared note have no tags. */
  isGuest?: boolean
  /** The text may soon be that of a document shared with others: see `EditorHandle.joinText`. */
  mayJoin?: boolean
  /** Nothing that the editor has handed over is still on its way. */
  isIdle?(): boolean
  /** The words that the note was found by. */
  searchQuery?: string
  /** From the editor that showed this note until now, and to the next one. */
  handover?: Handover
}

const markdownBlocks: BlockFormat = {
  editorMode: 'md',
  logTag: '[markdown-block-patch]',
  plan: computeMarkdownBlockPatch,
  send: postBlockPatch,
}

/** What the note pane mounts for a note stored as Markdown. */
export function MarkdownEditorInitializationRuntime({ onEditorReady, ...inputs }: MarkdownEditorInputs) {
  const reportReady = useEditorReadyWatchdog({ noteId: inputs.note.id, engine: 'markdown', onEditorReady })
  return <MarkdownEditor {...inputs} onEditorReady={reportReady} />
}

export function MarkdownEditor(inputs: MarkdownEditorInputs) {
  return <SavingEditor key={inputs.note.id} {...inputs} />
}

function SavingEditor(inputs: MarkdownEditorInputs) {
  const { note, onUpdate, editable, isGuest } = inputs
  const savesBlocks = note.contentFormat === 'markdown' && editable && !isGuest
  const saver = useNoteSaver(note, markdownBlocks, { onUpdate, savesBlocks })
  return (
    <MarkdownEditorOfSize
      {...inputs}
      onUpdate={(update) => saver.save(update)}
      onKeep={(update) => saver.keep(update)}
      onFlush={() => saver.flush()}
      isIdle={() => saver.isIdle}
    />
  )
}

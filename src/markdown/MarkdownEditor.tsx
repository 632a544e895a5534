/*
 * Connects the Markdown editor to the saving of notes. Inputs pass through to
 * `MarkdownEditorBySize`, while its updates, drafts and flushes go to a saver that belongs to one
 * note. The outermost component also routes the ready signal through a watchdog.
 */
import { postBlockPatch } from '@/api/routes/blockPatches'
import { computeMarkdownBlockPatch } from '@/content/markdownBlocks'
import { useEditorReadyWatchdog } from '@/content/runtime/useEditorReadyWatchdog'
import type { BlockFormat } from '@/editor/noteSaver'
import { useNoteSaver } from '@/editor/useNoteSaver'
import type { MarkdownEditorInputs } from './editorInputs'
import { MarkdownEditorBySize } from './large/MarkdownEditorBySize'

const markdownBlocks: BlockFormat = {
  editorMode: 'md',
  logTag: '[markdown-block-patch]',
  plan: computeMarkdownBlockPatch,
  send: postBlockPatch,
}

export function MarkdownEditorInitializationRuntime({ onEditorReady, ...inputs }: MarkdownEditorInputs) {
  const reportReady = useEditorReadyWatchdog({ noteId: inputs.note.id, engine: 'markdown', onEditorReady })
  return <MarkdownEditor {...inputs} onEditorReady={reportReady} />
}

export function MarkdownEditor(inputs: MarkdownEditorInputs) {
  // The key mounts a new editor and saver for each note. Without it, React would keep the state of
  // the previous note.
  return <SavingEditor key={inputs.note.id} {...inputs} />
}

function SavingEditor(inputs: MarkdownEditorInputs) {
  const { note, onUpdate, editable, isGuest } = inputs
  // All three must hold, so guests and read-only views never save by blocks.
  const savesBlocks = note.contentFormat === 'markdown' && editable && !isGuest
  const saver = useNoteSaver(note, markdownBlocks, { onUpdate, savesBlocks })
  return (
    <MarkdownEditorBySize
      {...inputs}
      onUpdate={(update) => saver.save(update)}
      onSaveDraft={(update) => saver.saveDraft(update)}
      onFlush={() => saver.flush()}
      isIdle={() => saver.isIdle}
    />
  )
}

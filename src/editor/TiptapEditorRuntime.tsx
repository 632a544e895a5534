/*
 * Chooses how a note's changes reach storage and connects the editor to that path. For guests and
 * presentations, updates go straight to the host. Otherwise a saver sits in between: it takes
 * updates and drafts from the editor and sends acknowledgements back through the editor's handle.
 * That branch also chooses between the plain editor and one that works on sections, and hands both
 * the same state transfer.
 */
import { useCallback, useImperativeHandle, useRef, useState } from 'react'
import { postBlockPatch } from '@/api/routes/blockPatches'
import { computeBlockPatch } from '@/content/richTextPatch'
import { getEditorRuntimeState } from '@/content/runtime'
import { readLocalStorage } from '@/lib/localStorage'
import { useLatest } from '@/lib/useLatest'
import { lazyComponent } from '@/ui/lazyComponent'
import type { RichTextEditorInputs } from './editorInputs'
import { createEditorStateTransfer } from './editorStateTransfer'
import type { BlockFormat } from './noteSaver'
import type { EditorHandle, EditorUpdate } from './saveContract'
import { TiptapEditor } from './TiptapEditor'
import { useNoteSaver } from './useNoteSaver'
import { useNoteSections } from './windowed/useNoteSections'

const richTextBlocks: BlockFormat = {
  editorMode: 'tiptap',
  logTag: '[tiptap-block-patch]',
  plan: computeBlockPatch,
  send: postBlockPatch,
}

const WindowedEditor = lazyComponent(
  async () => (await import('./windowed/WindowedTiptapEditor')).WindowedTiptapEditor,
  {
    Waiting: () => null,
  },
)

const blockSavingKey = 'sorna.tiptap_block_patch_v1'

/** Decides how changes are saved: by blocks or as a whole note. Guests always save the whole note. */
export function TiptapEditorRuntime(inputs: RichTextEditorInputs) {
  const { isGuest, presentationMode, note } = inputs
  // The key gives each note its own saver, sections and state transfer. Without it, they would
  // carry over when another note is opened.
  return isGuest || presentationMode ? <WholeNoteEditor {...inputs} /> : <BlockSavingEditor key={note.id} {...inputs} />
}

function WholeNoteEditor({ onUpdate, ...inputs }: RichTextEditorInputs) {
  const latest = useLatest(onUpdate)
  // The callback keeps its identity while `latest` supplies the host's newest function.
  const saveUpdate = useCallback((update: EditorUpdate) => saveWhole(latest.current, update), [])
  return <TiptapEditor {...inputs} onUpdate={saveUpdate} />
}

/** Returns false if the text wasn't saved. The host component reports the error to the user. */
async function saveWhole(save: RichTextEditorInputs['onUpdate'], update: EditorUpdate): Promise<boolean> {
  try {
    // Only an explicit false counts as a failure, so a host function that returns nothing is taken
    // as success. A throw or rejection ends in false as well.
    return (await save(update)) !== false
  } catch (error) {
    console.warn('[tiptap-block-patch] whole-save fallback failed', error)
    return false
  }
}

function BlockSavingEditor({ ref, ...inputs }: RichTextEditorInputs) {
  const { note, onUpdate } = inputs
  const editor = useRef<EditorHandle>(null)
  const saver = useNoteSaver(note, richTextBlocks, {
    onUpdate,
    savesBlocks: savesByBlocks(inputs),
    acknowledge: (ack) => editor.current?.acknowledgeSave?.(ack),
  })
  const saveUpdate = useCallback((update: EditorUpdate) => saver.save(update), [saver])
  const saveDraft = useCallback((update: EditorUpdate) => saver.saveDraft(update), [saver])

  useImperativeHandle(
    ref,
    () => ({
      flushSave: async () => {
        // The editor's flush is started first, so that updates it emits at once are with the saver
        // before `saver.flush()` runs. Awaiting it on this line would hold back the saver.
        const flushed = editor.current?.flushSave()
        saver.flush()
        await flushed
      },
      discardPending: () => editor.current?.discardPending(),
      getSnapshot: () => editor.current?.getSnapshot() ?? null,
      acknowledgeSave: (ack) => editor.current?.acknowledgeSave?.(ack),
      isReady: () => editor.current?.isReady() ?? false,
      appendMarkdown: (markdown) => editor.current?.appendMarkdown?.(markdown) ?? false,
      // Text counts as unsaved as long as either the saver or the inner editor still holds some.
      isSavingText: () => saver.holdsText || !!editor.current?.isSavingText?.(),
    }),
    [saver],
  )
  const [splitNote, joinSections] = useNoteSections(note)
  const [stateTransfer] = useState(createEditorStateTransfer)
  const saveInputs = { onUpdate: saveUpdate, onSaveDraft: saveDraft, stateTransfer }
  if (!splitNote) return <TiptapEditor {...inputs} {...saveInputs} ref={editor} />
  return (
    <WindowedEditor
      {...inputs}
      {...saveInputs}
      ref={editor}
      splitNote={splitNote}
      onFallback={() => {
        // The capture has to come first: joining the sections replaces this editor with the plain
        // one, which restores the captured state when it mounts.
        stateTransfer.capture()
        joinSections()
      }}
    />
  )
}

/** Only long notes are saved by blocks, unless a setting on this device says otherwise: short ones gain nothing. */
function savesByBlocks({ note, editable }: RichTextEditorInputs): boolean {
  const { noteId, decision } = getEditorRuntimeState()
  // The setting can't override these checks. A decision made for another note is ignored, and a
  // note without a format counts as 'tiptap-json'.
  if (!editable || noteId !== note.id || (note.contentFormat || 'tiptap-json') !== 'tiptap-json') return false
  // Case and outer spaces don't matter: " Off " becomes "off" and turns block saving off. A value
  // in neither list, such as "auto", leaves the choice to the runtime's decision.
  const setting = (readLocalStorage(blockSavingKey) ?? '').trim().toLowerCase()
  if (['0', 'off', 'false', 'disabled'].includes(setting)) return false
  if (['1', 'on', 'true', 'enabled'].includes(setting)) return true
  return decision.mode === 'viewport-optimized' || decision.mode === 'lightweight-edit'
}

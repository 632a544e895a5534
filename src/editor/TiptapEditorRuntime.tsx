import { useCallback, useEffect, useRef } from 'react'
import type { RichTextEditorInputs } from './RichTextNoteEditor'
import type { EditorUpdate } from './saveContract'
import { TiptapEditor } from './TiptapEditor'

/** Decides how each change of the editor is saved. Every update takes the road of `saveUpdate`. */
export function TiptapEditorRuntime({ onUpdate, ...inputs }: RichTextEditorInputs) {
  const latest = useRef(onUpdate)
  useEffect(() => {
    latest.current = onUpdate
  }, [onUpdate])

  const saveUpdate = useCallback((update: EditorUpdate) => saveWhole(latest.current, update), [])
  return <TiptapEditor {...inputs} onUpdate={saveUpdate} />
}

/** The pane reports its own failures; the editor only learns that the text isn't confirmed. */
async function saveWhole(save: RichTextEditorInputs['onUpdate'], update: EditorUpdate): Promise<boolean> {
  try {
    return (await save(update)) !== false
  } catch (error) {
    console.warn('[tiptap-block-patch] whole-save fallback failed', error)
    return false
  }
}

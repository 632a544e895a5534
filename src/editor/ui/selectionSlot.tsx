import type { ComponentType, ReactNode } from 'react'
import { createObservableValue, useObservableValue } from '@/lib/observableValue'
import { findMountedEditor, type MountedEditor } from '../focusedEditor'

/* The last place of the bars over selected text, for a tool of a feature above the editors. */

export interface SelectionToolProps {
  editor: MountedEditor
  /** The bar's own button, which keeps the selection. It takes marks, too. */
  Button: ComponentType<{ title: string; onClick(): void; children: ReactNode }>
}

type SelectionTool = ComponentType<SelectionToolProps>

const filled = createObservableValue<{ Tool: SelectionTool } | null>(null)

/** The function returned leaves the place empty again. */
export function fillSelectionSlot(Tool: SelectionTool): () => void {
  filled.set({ Tool })
  return () => filled.set(null)
}

/** `editor`: the object that joined the editors. */
export function SelectionSlot({ editor, Button }: { editor: object } & Pick<SelectionToolProps, 'Button'>) {
  const Tool = useObservableValue(filled)?.Tool
  const known = findMountedEditor(editor)
  return Tool && known && <Tool editor={known} Button={Button} />
}

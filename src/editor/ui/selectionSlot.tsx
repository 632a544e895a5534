import type { ComponentType, ReactNode } from 'react'
import { createObservableValue, useObservableValue } from '@/lib/observableValue'
import { findMountedEditor, type MountedEditor } from '../focusedEditor'

/* A slot at the end of the selection toolbars, for a tool of a feature that the editors can't import. */

export interface SelectionToolProps {
  editor: MountedEditor
  /** The toolbar's button component, which keeps the selection. */
  Button: ComponentType<{ title: string; onClick(): void; children: ReactNode }>
}

type SelectionTool = ComponentType<SelectionToolProps>

const currentTool = createObservableValue<{ Tool: SelectionTool } | null>(null)

export function fillSelectionSlot(Tool: SelectionTool): () => void {
  currentTool.set({ Tool })
  return () => currentTool.set(null)
}

export function SelectionSlot({ editor, Button }: { editor: object } & Pick<SelectionToolProps, 'Button'>) {
  const Tool = useObservableValue(currentTool)?.Tool
  const mountedEditor = findMountedEditor(editor)
  return Tool && mountedEditor && <Tool editor={mountedEditor} Button={Button} />
}

import type { EditorSplitState } from '@/shell/store'
import { SecondaryEditorPane } from './SecondaryEditorPane'
import { SplitSeparator, type SplitSeparatorProps } from './SplitSeparator'

/** The second note and the separator. Loaded together, so that the separator never appears without the note. */
export function SecondPane({ split, ...separator }: SplitSeparatorProps & { split: EditorSplitState }) {
  return (
    <>
      <SplitSeparator {...separator} />
      <div className="flex min-h-0 min-w-0 grow-[calc(1-var(--split-ratio))] basis-0 flex-col">
        <SecondaryEditorPane split={split} />
      </div>
    </>
  )
}

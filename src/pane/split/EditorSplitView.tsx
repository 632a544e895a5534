import clsx from 'clsx'
import { type CSSProperties, useRef, useState } from 'react'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import { type EditorSplitState, useAppValue } from '@/shell/store'
import { lazyComponent } from '@/ui/lazyComponent'
import { useIsPhone } from '@/ui/useIsPhone'
import { NoteEditorHost } from '../NoteEditorHost'
import { readSplitRatio, writeSplitRatio } from './splitRatio'

export const SecondPane = lazyComponent(async () => (await import('./SecondPane')).SecondPane)
const Tabs = lazyComponent(async () => (await import('../tabs/NoteTabsBar')).NoteTabsBar, { Waiting: () => null })

/** The editor column with one or two notes. Opening or closing the second pane doesn't remount the first. */
export function EditorSplitView() {
  const split = useAppValue(({ editorSplit }) => editorSplit)
  const { prefs } = useUserPreferences()
  const isPhone = useIsPhone()
  const direction = isPhone ? 'down' : (split?.direction ?? 'right')
  const container = useRef<HTMLDivElement>(null)
  const { ratio, setRatio } = useRatio(direction)
  const isDown = direction === 'down'
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      {split && prefs.enableNoteTabs && !isPhone && <Tabs />}
      <div
        ref={container}
        style={{ '--split-ratio': ratio } as CSSProperties}
        className={clsx('flex min-h-0 min-w-0 flex-1', isDown && 'flex-col')}
      >
        <div className={clsx('flex min-h-0 min-w-0 basis-0 flex-col', split ? 'grow-(--split-ratio)' : 'grow')}>
          <NoteEditorHost />
        </div>
        {split && (
          <SecondPane
            split={split}
            direction={direction}
            container={container}
            ratio={ratio}
            onPreview={(previewRatio) => container.current?.style.setProperty('--split-ratio', String(previewRatio))}
            onChange={setRatio}
          />
        )}
      </div>
    </div>
  )
}

function useRatio(direction: EditorSplitState['direction']) {
  const [state, setState] = useState(() => ({ direction, ratio: readSplitRatio(direction) }))
  const current = state.direction === direction ? state : { direction, ratio: readSplitRatio(direction) }
  if (current !== state) setState(current)
  return {
    ratio: current.ratio,
    setRatio: (ratio: number) => setState({ direction, ratio: writeSplitRatio(direction, ratio) }),
  }
}

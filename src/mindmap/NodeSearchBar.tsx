/*
 * Lets the user search the nodes of a map and step through the matches. The query, the results and
 * the current position live in the editor's state, so the bar only displays them and sends
 * operations back. Closing is left to `onClose`, which must also end the search in the editor,
 * since this component doesn't.
 */
import { ChevronDown, ChevronUp, Search, X } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '@/lib/isComposing'
import { IconButton } from '@/ui/IconButton'
import { type MindMapEditor, useEditor } from './editor/createEditor'
import * as ops from './editor/operations'
import './texts'

export function NodeSearchBar({ editor, onClose }: { editor: MindMapEditor; onClose(): void }) {
  const { t } = useTranslation()
  const search = useEditor(editor, ({ search }) => search)
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => field.current?.focus(), [])
  // No search counts as zero matches, which disables both arrows. The index starts at 0, so index
  // 2 of 5 results reads '3 / 5'. A query of spaces alone shows no message.
  const count = search?.results.length ?? 0
  return (
    <search className="flex shrink-0 items-center gap-1 border-line border-b px-3 py-1.5">
      <Search className="size-3.5 text-faint" />
      <input
        ref={field}
        aria-label={t('mindMap.searchNodes')}
        placeholder={t('mindMap.searchNodes')}
        value={search?.query ?? ''}
        onChange={(event) => editor.run(ops.searchNodes(event.target.value))}
        onKeyDown={(event) => {
          // During text composition, Enter confirms the composed characters and must not move to
          // another match.
          if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
          event.preventDefault()
          // Enter steps forward, Shift+Enter back.
          editor.run(ops.stepToMatch(event.shiftKey ? -1 : 1))
        }}
        className="h-7 min-w-0 flex-1 bg-transparent px-1 outline-none"
      />
      <span role="status" className="text-sm text-tertiary tabular-nums">
        {count > 0 ? `${(search?.currentIndex ?? 0) + 1} / ${count}` : search?.query.trim() && t('mindMap.noResults')}
      </span>
      <IconButton
        label={t('mindMap.previousMatch')}
        disabled={count === 0}
        onClick={() => editor.run(ops.stepToMatch(-1))}
      >
        <ChevronUp />
      </IconButton>
      <IconButton label={t('mindMap.nextMatch')} disabled={count === 0} onClick={() => editor.run(ops.stepToMatch(1))}>
        <ChevronDown />
      </IconButton>
      <IconButton label={t('mindMap.closeSearch')} onClick={onClose}>
        <X />
      </IconButton>
    </search>
  )
}

/*
 * Connects the open state of the note search, an observable in the editor session, with a toolbar
 * button that toggles it and a panel that shows it. Both read the same observable, so the button
 * looks active however the search was opened. The panel's host also turns the search key and the
 * app's search event into requests to the panel.
 */
import { Search } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { on } from '@/lib/events'
import { useObservableValue } from '@/lib/observableValue'
import { useRichTextEditor } from '../editorContext'
import { isSearchCommandTarget } from '../focusedEditor'
import { ToolbarButton } from '../ui/ToolbarButton'
import { SearchReplacePanel } from './SearchReplacePanel'
import { onSearchKey } from './searchKey'
import '../texts'

/** Toolbar button of the search. On phones, the search is in the note's menu instead. */
export function SearchButton() {
  const { t } = useTranslation()
  const { isPhone, session } = useRichTextEditor()
  const isSearching = useObservableValue(session.isSearching)
  if (isPhone) return null
  return (
    <ToolbarButton
      title={t('searchReplace.toolbarTitle')}
      active={isSearching}
      onClick={() => session.isSearching.set(!isSearching)}
    >
      <Search />
    </ToolbarButton>
  )
}

/** The search panel: over the top right corner of the text, on phones above the text. */
export function SearchPanelHost() {
  const { editor, session, editable } = useRichTextEditor()
  const { isSearching } = session
  const isOpen = useObservableValue(isSearching)
  const [requestCount, setRequestCount] = useState(0)

  useEffect(() => {
    const open = () => {
      isSearching.set(true)
      // Counts even if the panel is already open: `isSearching` doesn't change then, and the new
      // count alone makes the panel select its field again.
      setRequestCount((before) => before + 1)
    }
    const removeKeyListener = onSearchKey(editor, editor.view.dom, open)
    // The event names no editor, so the host checks whether its own one is meant.
    const unsubscribe = on('sorna:open-search', () => isSearchCommandTarget(editor) && open())
    return () => {
      removeKeyListener()
      unsubscribe()
    }
  }, [editor, isSearching])
  return (
    <div className="relative z-20 flex-none md:h-0">
      <SearchReplacePanel
        open={isOpen}
        requestCount={requestCount}
        editable={editable}
        onClose={() => isSearching.set(false)}
      />
    </div>
  )
}

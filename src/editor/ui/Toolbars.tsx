import clsx from 'clsx'
import { ChevronDown } from 'lucide-react'
import { Fragment, useLayoutEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { createObservableValue, useObservableValue } from '@/lib/observableValue'
import { useRichTextEditor } from '../editorContext'
import { EntryButton, ToolbarButton, ToolbarDivider, ToolbarRow } from './ToolbarButton'
import { phoneGroups, tableEntries, toolbarGroups } from './toolbarEntries'
import { rememberToolbarHeight } from './toolbarHeight'
import { findBlockAround, useEditorSelector } from './useEditorSelector'
import '../texts'

const foldedKey = 'sorna-editor-tools-folded'
/** Whoever folds the tools wants that in the next note and beside it as well. null: as it was kept on this device. */
const foldedNow = createObservableValue<boolean | null>(null)
/** Beside another note there is no room for three rows of them. */
const minWideRow = 620
/** What the phone's first row lacks. */
const phoneNames = new Set<string>(phoneGroups.flat().map(({ name }) => name))
const unfoldedOnPhones = toolbarGroups
  .map((group) => group.filter(({ name }) => !phoneNames.has(name)))
  .filter((group) => group.length > 0)

const shadow = 'shadow-[0_8px_12px_-12px_var(--color-backdrop)]'

/** The phone's row. "More" unfolds the whole toolbar over the text. */
export function PhoneToolbar() {
  const { t } = useTranslation()
  const { session, isToolbarExpanded, setToolbarExpanded } = useRichTextEditor()
  const isScrolled = useObservableValue(session.isScrolled)
  return (
    <ToolbarRow
      ref={rememberToolbarHeight}
      label={t('editor.toolbar')}
      data-mobile-editor-toolbar="compact"
      className={clsx(
        'z-10 flex flex-none select-none items-center gap-px overflow-x-auto border-b bg-bg px-2 py-0.5 [scrollbar-width:none]',
        isScrolled && shadow,
      )}
    >
      {phoneGroups.map((group, index) => (
        <Fragment key={group[0]?.name}>
          {index > 0 && <ToolbarDivider />}
          {group.map((entry) => (
            <EntryButton key={entry.name} entry={entry} isLarge />
          ))}
        </Fragment>
      ))}
      <ToolbarButton
        title={t('tiptap.moreMenu')}
        isLarge
        aria-expanded={isToolbarExpanded}
        onClick={() => setToolbarExpanded(!isToolbarExpanded)}
      >
        <ChevronDown className={clsx('size-5 transition-transform', isToolbarExpanded && 'rotate-180')} />
      </ToolbarButton>
    </ToolbarRow>
  )
}

/** All tools; folded, one calm row with what writers need all the time. */
export function FullToolbar() {
  const { t } = useTranslation()
  const { session, isPhone } = useRichTextEditor()
  const isScrolled = useObservableValue(session.isScrolled)
  const row = useObservableValue(session.topOverlay)
  const [isFolded, fold] = useFoldedTools(row)
  useLayoutEffect(() => (isPhone ? undefined : rememberToolbarHeight(row as HTMLElement | null)), [row, isPhone])
  const isWhole = !isFolded || isPhone
  const isInTable = useEditorSelector(({ state }) => findBlockAround(state.selection, 'table') !== null)
  const onlyWide = isWhole ? '' : '@max-[1380px]:hidden'
  return (
    <ToolbarRow
      ref={session.topOverlay.set}
      label={t('editor.toolbar')}
      data-mobile-editor-toolbar="expanded"
      className={clsx(
        'editor-toolbar-scroll-fade select-none @container z-10 bg-bg',
        isPhone
          ? 'absolute inset-x-0 top-[45px] max-h-[38vh] overflow-y-auto border-b px-2 py-1.5 shadow-floating'
          : 'flex-none border-b px-4 py-1',
        !isPhone && isScrolled && shadow,
      )}
    >
      <div className="flex flex-wrap items-center gap-px">
        {(isPhone ? unfoldedOnPhones : toolbarGroups).map((group, index) => {
          const isFoldedAway = !group.some(({ isEssential }) => isEssential)
          return (
            <Fragment key={group[0]?.name}>
              {index > 0 && (
                <span className={clsx('contents', isFoldedAway && onlyWide)}>
                  <ToolbarDivider />
                </span>
              )}
              {group.map((entry) => (
                <span key={entry.name} className={clsx('contents', !entry.isEssential && onlyWide)}>
                  {'Menu' in entry ? <entry.Menu /> : <EntryButton entry={entry} />}
                </span>
              ))}
            </Fragment>
          )
        })}
        {isInTable && (
          <>
            <ToolbarDivider />
            {tableEntries.map((entry) => (
              <EntryButton
                key={entry.name}
                entry={entry}
                className={clsx('w-auto! min-w-[26px] px-1', entry.danger && 'text-danger')}
              />
            ))}
          </>
        )}
        {!isPhone && (
          <span className="contents @min-[1380px]:hidden">
            <ToolbarButton
              title={t(isWhole ? 'editor.fewerTools' : 'editor.moreTools')}
              aria-expanded={isWhole}
              onClick={() => fold(isWhole)}
            >
              <ChevronDown className={clsx('transition-transform', isWhole && 'rotate-180')} />
            </ToolbarButton>
          </span>
        )}
      </div>
    </ToolbarRow>
  )
}

function useFoldedTools(row: Element | null): [isFolded: boolean, fold: (isFolded: boolean) => void] {
  const [isNarrow, setNarrow] = useState(false)
  useLayoutEffect(() => {
    if (!row || typeof ResizeObserver === 'undefined') return
    const measure = () => setNarrow(row.clientWidth > 0 && row.clientWidth < minWideRow)
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(row)
    return () => observer.disconnect()
  }, [row])

  const fold = (isFolded: boolean) => {
    writeLocalStorage(foldedKey, isFolded ? '1' : '0')
    foldedNow.set(isFolded)
  }

  const chosen = useObservableValue(foldedNow) ?? readLocalStorage(foldedKey)
  return [chosen === null ? isNarrow : chosen === true || chosen === '1', fold]
}

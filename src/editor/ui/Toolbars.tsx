/*
 * Lays out the editor's toolbars: a compact row for phones, and a full toolbar that on phones
 * holds the tools the compact row leaves out. Both draw their buttons from the shared entry
 * groups. Folding applies to the full toolbar outside phones; it is shared by all editors of the
 * page through an observable value and kept in local storage. Hiding by width is left to container
 * queries, so the code only marks which tools may disappear.
 */
import clsx from 'clsx'
import { ChevronDown } from 'lucide-react'
import { Fragment, useLayoutEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { createObservableValue, useObservableValue } from '@/lib/observableValue'
import { useRichTextEditor } from '../editorContext'
import { EntryButton, ToolbarButton, ToolbarDivider, ToolbarRow } from './ToolbarButton'
import { phoneGroups, tableEntries, toolbarGroups } from './toolbarEntries'
import { trackToolbarHeight } from './toolbarHeight'
import { findBlockAround, useEditorSelector } from './useEditorSelector'
import '../texts'

/**
 * Holds "1" for folded and "0" for unfolded. A missing entry counts as unfolded.
 */
const foldedKey = 'sorna-editor-tools-folded'
/** Whether the toolbars are folded, for all editors of the page. null: not changed yet, the stored setting applies. */
const foldedState = createObservableValue<boolean | null>(null)
/** Names of the entries in the phone's first row. */
const phoneNames = new Set<string>(phoneGroups.flat().map(({ name }) => name))
/**
 * Entries of the first row are taken out, then groups with nothing left. An empty group would
 * still draw its divider: if two of three entries are in the first row, the group stays with one;
 * if all three are, it goes.
 */
const morePhoneGroups = toolbarGroups
  .map((group) => group.filter(({ name }) => !phoneNames.has(name)))
  .filter((group) => group.length > 0)

const shadowClass = 'shadow-[0_8px_12px_-12px_var(--color-backdrop)]'

/** The toolbar on phones. "More" opens the other tools over the text. */
export function PhoneToolbar() {
  const { t } = useTranslation()
  // The expanded state belongs to the editor context; this row only toggles it and turns its
  // arrow.
  const { session, isToolbarExpanded, setToolbarExpanded } = useRichTextEditor()
  const isScrolled = useObservableValue(session.isScrolled)
  return (
    <ToolbarRow
      ref={trackToolbarHeight}
      label={t('editor.toolbar')}
      data-mobile-editor-toolbar="compact"
      className={clsx(
        'z-10 flex flex-none select-none items-center gap-px overflow-x-auto border-b bg-bg px-2 py-0.5 [scrollbar-width:none]',
        isScrolled && shadowClass,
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

/**
 * The whole toolbar, in several rows if needed; folded, only the essential tools. The space for the table buttons is
 * always reserved: an additional row would shift the text when the user clicks into a table.
 */
export function FullToolbar() {
  const { t } = useTranslation()
  const { session, isPhone } = useRichTextEditor()
  const isScrolled = useObservableValue(session.isScrolled)
  // The row's ref is this value's setter, so mounting the element renders the toolbar again and
  // lets the effect below run with it.
  const toolbar = useObservableValue(session.topOverlay)
  // The comparison binds tighter than `??`: the stored setting is consulted only while the shared
  // value is null, and a shared false is respected.
  const isFolded = useObservableValue(foldedState) ?? readLocalStorage(foldedKey) === '1'
  // The return value of trackToolbarHeight serves as the cleanup. Phones are left out because
  // there PhoneToolbar tracks its own height, and this toolbar lies over the text.
  useLayoutEffect(() => (isPhone ? undefined : trackToolbarHeight(toolbar as HTMLElement | null)), [toolbar, isPhone])
  // The fold setting has no effect on phones, where this toolbar shows all its tools.
  const isExpanded = !isFolded || isPhone
  // On phones this decides whether the table buttons are rendered at all; elsewhere it only makes
  // them visible in their reserved space.
  const isInTable = useEditorSelector(({ state }) => findBlockAround(state.selection, 'table') !== null)
  // Even when folded, a toolbar at least 1450px wide shows all tools, and the fold button
  // disappears at that same width. The two limits must stay equal.
  const wideOnlyClass = isExpanded ? '' : '@max-[1450px]:hidden'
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
        !isPhone && isScrolled && shadowClass,
      )}
    >
      <div className="flex flex-wrap items-center gap-px">
        {(isPhone ? morePhoneGroups : toolbarGroups).map((group, index) => {
          // A divider disappears with its group, or a folded toolbar would show dividers with
          // nothing between them. One essential entry is enough to keep it.
          const isHiddenWhenFolded = !group.some(({ isEssential }) => isEssential)
          return (
            <Fragment key={group[0]?.name}>
              {index > 0 && (
                <span className={clsx('contents', isHiddenWhenFolded && wideOnlyClass)}>
                  <ToolbarDivider />
                </span>
              )}
              {group.map((entry) => (
                <span key={entry.name} className={clsx('contents', !entry.isEssential && wideOnlyClass)}>
                  {'Menu' in entry ? <entry.Menu /> : <EntryButton entry={entry} />}
                </span>
              ))}
            </Fragment>
          )
        })}
        {!isPhone && (
          <span className="contents @min-[1450px]:hidden">
            <ToolbarButton
              title={t(isExpanded ? 'editor.fewerTools' : 'editor.moreTools')}
              aria-expanded={isExpanded}
              onClick={() => setFolded(isExpanded)}
            >
              <ChevronDown className={clsx('transition-transform', isExpanded && 'rotate-180')} />
            </ToolbarButton>
          </span>
        )}
        {(isInTable || !isPhone) && (
          <span className={clsx('contents', !isInTable && 'invisible', wideOnlyClass)}>
            <ToolbarDivider />
            {tableEntries.map((entry) => (
              <EntryButton
                key={entry.name}
                entry={entry}
                className={clsx('w-auto! min-w-[26px] px-1', entry.danger && 'text-danger')}
              />
            ))}
          </span>
        )}
      </div>
    </ToolbarRow>
  )
}

/**
 * The button passes the current isExpanded, so an expanded toolbar folds. Storage keeps the choice
 * for later page loads, and the shared value updates the toolbars that are already open.
 */
function setFolded(isFolded: boolean): void {
  writeLocalStorage(foldedKey, isFolded ? '1' : '0')
  foldedState.set(isFolded)
}

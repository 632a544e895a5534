/*
 * Puts together the screens of the app and decides when their code is loaded. `getPage` maps a
 * view mode to a page that fills the main area, or to nothing if the columns are shown instead.
 * `appWideComponents` run beside the main area, and several of them render nothing and exist only
 * to run a hook. Large screens are wrapped by `lazyComponent`, whose `load` functions are also
 * entries of `preloaders`, so a screen is fetched either when it is first shown or earlier, during
 * idle time.
 */
import { type ComponentProps, type ComponentType, useEffect } from 'react'
import { loadCodeHighlighter } from '@/content/runtime/loadCodeHighlighter'
import { NoteImageExportHost } from '@/export/image/NoteImageExportHost'
import { PackageExportOptionsHost } from '@/export/package/PackageExportOptionsHost'
import { PackageImportHost } from '@/import/package/PackageImportHost'
import { on } from '@/lib/events'
import { LazyLivePreview } from '@/markdown/live/LazyLivePreview'
import { LazyPreview } from '@/markdown/shell/LazyPreview'
import { useOpenNote } from '@/notes/commands/openNote'
import { NoteIconDialogHost } from '@/notes/icons/setIcon'
import { MoveNotesDialog, NoteCalendar, NoteList, RenameNoteDialog } from '@/notes/NoteList'
import { NoteScreen } from '@/pane/EditorPane'
import { HtmlPreview, MarkdownEditor, RichTextEditor } from '@/pane/editors'
import { EditorSplitView, SecondPane } from '@/pane/split/EditorSplitView'
import { isNativeApp } from '@/platform/nativeApp'
import { WhatsNew } from '@/settings/about/WhatsNew'
import { SettingsHost } from '@/settings/SettingsHost'
import { SettingsContent } from '@/settings/SettingsModal'
import { InlineComments } from '@/share/comments/InlineComments'
import { NoteShareHost } from '@/share/links/NoteShareHost'
import { NotebookShareHost } from '@/share/notebook/NotebookShareHost'
import { isPageViewMode, type PageViewMode, useAppActions, useAppSnapshot, type ViewMode } from '@/shell/store'
import { TaskQuickCapture } from '@/tasks/capture/TaskQuickCapture'
import { taskOffline } from '@/tasks/offline/install'
import { ReminderWatch } from '@/tasks/reminders/ReminderWatch'
import { TaskDataTransfer } from '@/tasks/transfer/TaskDataTransfer'
import { NoteTransferHost } from '@/transfer/NoteTransferHost'
import { FolderUnlockHost } from '@/tree/FolderUnlockHost'
import { NavigatorKnowledgeTree, Sidebar } from '@/tree/Sidebar'
import { TagColorPicker } from '@/tree/TagList'
import { SharedNotebookWatch } from '@/tree/useSharedNotebooks'
import { lazyComponent } from '@/ui/lazyComponent'
import { WorkspaceWatch } from '@/workspace/workspaces'
import { openNoteTransfer, openPublicSpace, type SpaceAction, SpacesMenu } from '../rail/SpacesMenu'
import { useSplashRemoval } from '../startup/splash'
import { useStartupView } from '../startup/useStartupView'
import { AttachmentDetailDrawer, FileDialogHost } from './FileDialogHost'
import { FolderSyncScheduler } from './FolderSyncScheduler'
import { MobileViewHeader } from './MobileViewHeader'
import { OfflineIndicator, UnsyncedPanel } from './offline/OfflineIndicator'
import { CommandPalette, ShortcutDialogs } from './ShortcutDialogs'
import { useNewNote } from './useNewNote'
import { VersionWatch } from './VersionWatch'

/* A new screen also needs a name in `src/shell/store/state.ts` and a button in `../rail/railItems.ts`. */

const SearchCenter = lazyComponent(async () => (await import('@/notes/SearchCenter')).SearchCenter, {
  Header: MobileViewHeader,
})

/** Sidebar, note list and editor. In the view mode "search", the search replaces list and editor. */
export const columns = { Sidebar, NoteList, EditorPane: EditorSplitView, SearchCenter }

/**
 * Serves both as an entry of `pages` and, through `Tasks.load`, as a preloader, so both share one
 * component.
 */
export const Tasks = lazyComponent(
  async () => {
    // Its first request needs this code. After a failure, that loads it again.
    taskOffline()?.catch(() => {})
    // Doesn't wait for the offline code requested above, so a failure there can't keep the page
    // from loading.
    return (await import('@/tasks/page/TaskCenterHost')).TaskCenterHost
  },
  { Header: MobileViewHeader },
)

/**
 * A constant of its own, because `preloaders` needs its `load`. The pages defined inline in
 * `pages` are preloaded by `preloadRemainingCode` instead.
 */
const MindMaps = lazyComponent(async () => (await import('@/mindmap/MindMapPage')).MindMapPage, {
  Header: MobileViewHeader,
})

const Diary = lazyComponent(async () => (await import('@/diary/DailyRecordsHub')).DailyRecordsHub, {
  Header: MobileViewHeader,
})

/** Views that fill the main area. */
const pages: Record<PageViewMode, ComponentType> = {
  tasks: Tasks,
  mindmaps: MindMaps,
  shares: lazyComponent(async () => (await import('@/share/links/ShareManagementPage')).ShareManagementPage, {
    Header: MobileViewHeader,
  }),
  'ai-chat': lazyComponent(async () => (await import('./AiChatPage')).AiChatPage, { Header: MobileViewHeader }),
  files: lazyComponent(async () => (await import('./FilesPage')).FilesPage, { Header: MobileViewHeader }),
  diary: Diary,
}

/** Mounted while a user is signed in, after the main area: indicators, banners, shortcuts. */
export const appWideComponents: readonly ComponentType[] = [
  WorkspaceWatch,
  OfflineIndicator,
  VersionWatch,
  SplashRemover,
  NewNoteHandler,
  SharedNotebookWatch,
  StartupViewRestorer,
  OpenNoteHandler,
  PhoneAppIntegration,
  FolderSyncScheduler,
  NoteIconDialogHost,
  FileDialogHost,
  ShortcutDialogs,
  TaskQuickCapture,
  TaskDataTransfer,
  ReminderWatch,
  SettingsHost,
  WhatsNew,
  InlineComments,
  FolderUnlockHost,
  NoteShareHost,
  NotebookShareHost,
  NoteImageExportHost,
  PackageExportOptionsHost,
  NoteTransferHost,
  PackageImportHost,
]

/**
 * Shows nothing while it loads, since it is mounted beside the main area and a placeholder would
 * appear there.
 */
const PhoneShell = lazyComponent(async () => (await import('./PhoneShell')).PhoneShell, { Waiting: () => null })
/** Entries of the rail's "Spaces" menu, in display order. */
const spaceActions: readonly SpaceAction[] = [openNoteTransfer, openPublicSpace]

/** The last entry of the rail. */
export function SpacesEntry(props: Omit<ComponentProps<typeof SpacesMenu>, 'actions'>) {
  // `actions` comes after the spread props and is left out of their type, so a caller can't
  // replace the entries.
  return <SpacesMenu {...props} actions={spaceActions} />
}

/**
 * A component instead of a hook call in a parent, so that the hook runs exactly while
 * `appWideComponents` are mounted, and its state changes don't render anything else again.
 */
function SplashRemover() {
  useSplashRemoval()
  return null
}

function NewNoteHandler() {
  useNewNote()
  return null
}

function StartupViewRestorer() {
  useStartupView()
  return null
}

function PhoneAppIntegration() {
  // In a browser this gives false, which React renders as nothing, and `PhoneShell` isn't
  // rendered, so rendering doesn't request its code.
  return isNativeApp() && <PhoneShell />
}

/** Handles `sorna:open-note`, and leaves pages that fill the main area. */
function OpenNoteHandler() {
  // Anything that announces `sorna:open-note` ends up here, so the sender needs to know neither
  // the current view nor how a note is opened.
  const openNote = useOpenNote()
  const { setViewMode } = useAppActions()
  // A function instead of the state itself: the listener reads the view mode when the event
  // arrives. It needn't be added again whenever the mode changes, and never acts on an old one.
  const getState = useAppSnapshot()
  useEffect(
    () =>
      on('sorna:open-note', (request) => {
        // Ignores events without a note, before the view is changed.
        if (!request?.noteId) return
        // Only a page such as tasks or files hides the editor in this way, so only then does the
        // mode change to "all". In other modes `getPage` gives undefined, and the list the user
        // was looking at stays as it is. The switch comes first, so that the note is opened in a
        // view with an editor.
        if (getPage(getState().viewMode)) setViewMode('all')
        openNote(request.noteId)
      }),
    [openNote, setViewMode, getState],
  )
  return null
}

/**
 * Loaded in this order when the browser is idle after the start, so that notes and tasks work offline. Formulas and
 * diagrams load their libraries themselves, and show their source without them.
 */
export const preloaders: readonly (() => Promise<unknown>)[] = [
  CommandPalette.load,
  NavigatorKnowledgeTree.load,
  NoteScreen.load,
  RichTextEditor.load,
  MarkdownEditor.load,
  async () => (await import('./preloadCode')).preloadNoteCode(),
  HtmlPreview.load,
  SecondPane.load,
  UnsyncedPanel.load,
  loadCodeHighlighter,
  LazyPreview.load,
  LazyLivePreview.load,
  AttachmentDetailDrawer.load,
  NoteCalendar.load,
  MoveNotesDialog.load,
  RenameNoteDialog.load,
  TagColorPicker.load,
  Tasks.load,
  Diary.load,
  MindMaps.load,
  SearchCenter.load,
  SettingsContent.load,
  async () => (await import('./preloadCode')).preloadRemainingCode(),
]

/**
 * Undefined means that no page fills the main area. The check also narrows the type, so that
 * `pages` is only read with keys it has. A mode added to `PageViewMode` without an entry in
 * `pages` is a type error.
 */
export const getPage = (viewMode: ViewMode) => (isPageViewMode(viewMode) ? pages[viewMode] : undefined)

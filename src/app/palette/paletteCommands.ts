/*
 * Holds a fixed table of commands and turns it into the list that the palette shows. For each
 * entry, `findPaletteCommands` asks for its appearance in the current state, drops it if there is
 * none, translates its texts and compares them with the filter. The result carries finished texts
 * and the entry's own `run`, which gets the app's actions and state only when the command is
 * chosen.
 */
import { Columns2, type LucideIcon, Maximize, Minimize, Rows2, X } from 'lucide-react'
import { type TextKey, t } from '@/i18n'
import { getShortcutLabel } from '@/shell/shortcuts'
import type { AppActions, AppState } from '@/shell/store'
import './texts'

/**
 * A command as declared in the table. Its texts are keys rather than strings, so they are
 * translated at each search and follow the current language.
 */
interface PaletteCommand {
  /** Id in the shortcut registry. */
  id: string
  /** More search terms in both languages. */
  keywords: string[]
  /** The current label and icon. null: not available now. */
  getAppearance(state: AppState): { label: TextKey; description: TextKey; icon: LucideIcon } | null
  run(app: AppActions, state: AppState): void
}

/**
 * A command that can run in the state it was built from. It is made anew at each search, so
 * neither its identity nor its label should be relied on later.
 */
export interface AvailableCommand {
  id: string
  label: string
  description: string
  icon: LucideIcon
  /** The current shortcut, or ''. */
  shortcut: string
  run(app: AppActions, state: AppState): void
}

/** In display order. */
const paletteCommands: readonly PaletteCommand[] = [
  {
    id: 'toggle-editor-fullscreen',
    keywords: ['全屏', '专注', '编辑器', 'fullscreen', 'focus', 'editor'],
    getAppearance(state) {
      if (!isNoteOnScreen(state)) return null
      // One id and one toggle serve both directions; only the texts and the icon depend on the
      // state.
      return state.editorFullscreen
        ? { label: 'palette.fullscreen.leave', description: 'palette.fullscreen.leaveHint', icon: Minimize }
        : { label: 'palette.fullscreen.enter', description: 'palette.fullscreen.enterHint', icon: Maximize }
    },
    run: (app) => app.toggleEditorFullscreen(),
  },
  {
    id: 'split-right',
    keywords: ['分屏', '右侧', '左右', 'split'],
    getAppearance: (state) =>
      isNoteOnScreen(state)
        ? { label: 'palette.split.right', description: 'palette.split.rightHint', icon: Columns2 }
        : null,
    // `getAppearance` has already asked for a note, but `run` gets a state of its own whose note
    // may be null by type. Without one, nothing happens.
    run: (app, { activeNote }) => activeNote && app.splitEditor({ noteId: activeNote.id, direction: 'right' }),
  },
  {
    id: 'split-down',
    keywords: ['分屏', '下方', '上下', 'split'],
    getAppearance: (state) =>
      isNoteOnScreen(state)
        ? { label: 'palette.split.down', description: 'palette.split.downHint', icon: Rows2 }
        : null,
    run: (app, { activeNote }) => activeNote && app.splitEditor({ noteId: activeNote.id, direction: 'down' }),
  },
  {
    id: 'close-split',
    keywords: ['分屏', '关闭', 'split'],
    getAppearance: (state) =>
      state.editorSplit && isNoteOnScreen(state)
        ? { label: 'palette.split.close', description: 'palette.split.closeHint', icon: X }
        : null,
    run: (app) => app.closeEditorSplit(),
  },
]

/** Available commands with `filter` in their name, description or search terms. */
export function findPaletteCommands(state: AppState, filter: string): AvailableCommand[] {
  // An empty filter is contained in any text, so it lists all commands available at the moment.
  const query = filter.trim().toLowerCase()
  // The functions are taken off their entry here, so an entry must not use `this` in them.
  return paletteCommands.flatMap(({ id, keywords, getAppearance, run }) => {
    const appearance = getAppearance(state)
    if (!appearance) return []
    const label = t(appearance.label)
    const description = t(appearance.description)
    // The filter has to occur in one piece. In English, "split r" finds "Split right", but "right
    // split" finds nothing. The search terms of both languages count whatever the current language
    // is.
    if (![label, description, ...keywords].join(' ').toLowerCase().includes(query)) return []
    return [{ id, label, description, icon: appearance.icon, shortcut: getShortcutLabel(id), run }]
  })
}

/**
 * A note can stay active while a page such as 'tasks' is shown; the editor commands are not
 * offered then.
 */
function isNoteOnScreen({ activeNote, viewMode }: AppState): boolean {
  return activeNote !== null && ['all', 'notebook', 'favorites', 'tag', 'trash'].includes(viewMode)
}

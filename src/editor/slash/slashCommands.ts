/*
 * Watches an editor for a typed "/" and reports the start, the changing query and the end of a
 * slash command as window events. The plugin state decides whether a command is active; the
 * plugin's view compares it before and after an update and calls the bridge, which dispatches the
 * events. The menu's position is computed once, on activation.
 */
import { type Editor, Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { clamp } from '@/lib/clamp'
import { getPageHeight, getVisibleHeight } from '@/platform/visibleHeight'
import { applySlashState, canTriggerSlashAt, createInactiveSlashState, slashKey } from './slashState'

/* Typing "/" opens the command menu. The menu is notified by events with the id of the editor. */

export interface SlashMenuPosition {
  top: number
  left: number
  /** Used instead of `top` if there is no space below the line: distance from the bottom of the window. */
  bottom?: number
}

export interface SlashMenuEvents {
  'slash-activate': { query: string; from: number; sourceId: string } & SlashMenuPosition
  'slash-deactivate': { sourceId: string }
  'slash-query': { query: string; sourceId: string }
}

interface SlashEventBridge {
  onActivate(query: string, position: SlashMenuPosition & { from: number }, sourceId: string): void
  onDeactivate(sourceId: string): void
  onQueryChange(query: string, sourceId: string): void
}

const menuWidth = 280
/**
 * Together with `menuWidth`, has to match the size that `SlashCommandMenu` gives its panel, or the
 * space is calculated wrongly.
 */
const menuHeight = 320
const margin = 8
/**
 * Weak, so that an id doesn't keep a removed editor in memory.
 */
const sourceIds = new WeakMap<Editor, string>()
let sourceCount = 0

export function createSlashEventBridge(): SlashEventBridge {
  return {
    onActivate: (query, position, sourceId) => dispatchMenuEvent('slash-activate', { query, ...position, sourceId }),
    onDeactivate: (sourceId) => dispatchMenuEvent('slash-deactivate', { sourceId }),
    onQueryChange: (query, sourceId) => dispatchMenuEvent('slash-query', { query, sourceId }),
  }
}

function dispatchMenuEvent<T extends keyof SlashMenuEvents>(name: T, detail: SlashMenuEvents[T]): undefined {
  window.dispatchEvent(new CustomEvent(name, { detail }))
}

/**
 * Creates the id on the first call, so the extension and the menu's host get the same one, whoever
 * asks first.
 */
export function getSlashSourceId(editor: Editor): string {
  const existing = sourceIds.get(editor)
  if (existing) return existing
  sourceCount += 1
  const id = `slash-editor-${sourceCount}`
  sourceIds.set(editor, id)
  return id
}

export function closeSlashMenu(editor: Editor | null): void {
  // Without an active command nothing is dispatched, so this can be called repeatedly.
  if (!editor || editor.isDestroyed || !slashKey.getState(editor.state)?.active) return
  editor.view.dispatch(editor.state.tr.setMeta(slashKey, createInactiveSlashState()))
}

export function createSlashCommandsExtension({ onActivate, onDeactivate, onQueryChange }: SlashEventBridge) {
  return Extension.create({
    name: 'slashCommands',

    addProseMirrorPlugins() {
      const sourceId = getSlashSourceId(this.editor)
      return [
        new Plugin({
          key: slashKey,
          state: { init: createInactiveSlashState, apply: applySlashState },
          props: {
            handleTextInput(view, from, to, text) {
              const { state } = view
              if (text !== '/' || view.composing || slashKey.getState(state)?.active) return false
              if (!canTriggerSlashAt(state, from)) return false
              // Inserts the slash itself, so that text and active state change in one transaction.
              // `from` is the position in front of the slash; selected text up to `to` is
              // replaced.
              view.dispatch(state.tr.insertText('/', from, to).setMeta(slashKey, { active: true, from, query: '' }))
              // Tells ProseMirror that the input is handled; otherwise it would insert a second
              // slash.
              return true
            },
          },
          view: (view) => ({
            update(_view, previous) {
              const before = slashKey.getState(previous)
              const after = slashKey.getState(view.state)
              // The same state object means that nothing has changed for the menu.
              if (!after || before === after) return
              if (after.active && !before?.active) {
                // The view has already been updated at this point, so the caret can be measured
                // behind the new slash.
                onActivate(after.query, { ...computeSlashMenuPosition(view), from: after.from }, sourceId)
              } else if (!after.active && before?.active) onDeactivate(sourceId)
              else if (after.active && after.query !== before?.query) onQueryChange(after.query, sourceId)
            },
            destroy() {
              // The menu is outside the editor's element and would stay open without this event.
              if (slashKey.getState(view.state)?.active) onDeactivate(sourceId)
            },
          }),
        }),
      ]
    },
  })
}

/** Positions the menu below the caret's line, or above it if there is too little space. */
function computeSlashMenuPosition(view: EditorView): SlashMenuPosition {
  const height = getVisibleHeight()
  const line = getCaretRect(view)
  // With a height of 800, a line ending at 300 gives 304, directly below it. For a line at
  // 600–620, the limit of 460 applies; it is above the line's end, so the menu doesn't fit below.
  const top = clamp(line.bottom + 4, margin, height - menuHeight - 20)
  const left = clamp(line.left, margin, window.innerWidth - menuWidth - 20)
  if (top >= line.bottom) return { top, left }
  // With a phone's keyboard, the menu doesn't fit on either side: it scrolls, and the line stays visible.
  if (line.top < height - line.bottom) return { top: line.bottom + 4, left }
  // `bottom` takes precedence over `top` in the menu. Anchored by its lower edge, the menu stays
  // next to the line when filtering makes it shorter.
  return { top, left, bottom: getPageHeight() - line.top + 4 }
}

function getCaretRect(view: EditorView): { top: number; bottom: number; left: number } {
  try {
    return view.coordsAtPos(view.state.selection.from)
  } catch {
    // Not rendered yet: uses the top left corner of the text.
    const { top, left } = view.dom.getBoundingClientRect()
    return { top, bottom: top + 20, left: left + 12 }
  }
}

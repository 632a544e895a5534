/*
 * Detects a slash command at the caret and reports its query and screen position. The plugin
 * checks again after edits and selection changes, and sends the inactive state once when the
 * command ends or the plugin is destroyed.
 */
import type { EditorState, Extension } from '@codemirror/state'
import { type EditorView, type Rect, ViewPlugin, type ViewUpdate } from '@codemirror/view'
import { isInCode } from '../source/isInCode'

export interface SlashQueryState {
  active: boolean
  query: string
  /**
   * Position of the slash itself, so the range from here to the caret covers the whole command.
   */
  from: number
  coords: Pick<Rect, 'top' | 'left' | 'bottom'> | null
}

export const inactiveSlashQuery: SlashQueryState = { active: false, query: '', from: 0, coords: null }

/** Finds a slash before the caret, at the start of the line or after a space, but not in code. */
export function findSlashQuery(state: EditorState): { query: string; from: number } | null {
  const { head, empty } = state.selection.main
  if (!empty) return null
  const line = state.doc.lineAt(head)
  const match = /(?:^|\s)\/([A-Za-z0-9_\u4e00-\u9fff\u3400-\u4dbf]*)$/.exec(line.text.slice(0, head - line.from))
  if (match?.[1] === undefined || isInCode(state, head)) return null
  // The space before the slash is left out: for `a /h1` with the caret at 5, this gives 5 - 2 - 1
  // = 2.
  return { query: match[1], from: head - match[1].length - 1 }
}

/** Reports while a slash command is being typed. */
export function slashQueryPlugin(onChange: (state: SlashQueryState) => void): Extension {
  return ViewPlugin.fromClass(
    class {
      private isActive = false

      constructor(view: EditorView) {
        this.detect(view)
      }

      update({ docChanged, selectionSet, viewportChanged, view }: ViewUpdate) {
        // Scrolling changes only the coordinates, which matter just while a command is active.
        if (docChanged || selectionSet || (viewportChanged && this.isActive)) this.detect(view)
      }

      destroy() {
        if (this.isActive) onChange(inactiveSlashQuery)
      }

      private detect(view: EditorView) {
        const found = findSlashQuery(view.state)
        if (!found && !this.isActive) return
        this.isActive = found !== null
        if (!found) {
          onChange(inactiveSlashQuery)
          return
        }
        // Layout can't be read during an update, so the coordinates are measured afterwards. The
        // shared key lets a newer request replace a pending one.
        view.requestMeasure({
          key: this,
          read: () => view.coordsAtPos(found.from),
          write: (coords) => {
            // The command may have ended before the measurement.
            if (this.isActive) onChange({ active: true, ...found, coords })
          },
        })
      }
    },
  )
}

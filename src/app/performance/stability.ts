/** Caret and scroll position, to compare before and after a save. */
export interface EditorStabilitySnapshot {
  /**
   * Belongs to the DOM element: an editor mounted in a new element gets a new id, even for the
   * same note.
   */
  editorInstanceId: string | null
  noteId: string | null
  selection: SelectionPaths | null
  scrollTop: number | null
}

interface SelectionPaths {
  /**
   * Child indexes from the editor root down to the node, joined by dots.
   */
  anchorPath: string
  anchorOffset: number
  focusPath: string
  focusOffset: number
}

const editorRoots = '.ProseMirror, .cm-editor'
/**
 * Used if the focus is outside an editor. A read-only ProseMirror isn't picked then.
 */
const editableRoots = '.ProseMirror[contenteditable="true"], .cm-editor'
/**
 * Weak, so that removed editors can be garbage-collected.
 */
const instanceIds = new WeakMap<Element, string>()
let lastInstance = 0

export function captureEditorStabilitySnapshot(): EditorStabilitySnapshot {
  const editor = findActiveEditorElement()
  return {
    editorInstanceId: editorInstanceIdOf(editor),
    noteId: editor?.closest<HTMLElement>('[data-note-id]')?.dataset.noteId ?? null,
    selection: captureSelectionPaths(editor),
    scrollTop: findScrollContainer(editor)?.scrollTop ?? null,
  }
}

function findActiveEditorElement(): Element | null {
  return document.activeElement?.closest(editorRoots) ?? document.querySelector(editableRoots)
}

function editorInstanceIdOf(element: Element | null): string | null {
  if (!element) return null
  // The counter rises only for an element not seen before.
  const id = instanceIds.get(element) ?? `editor-${++lastInstance}`
  instanceIds.set(element, id)
  return id
}

function captureSelectionPaths(root: Element | null): SelectionPaths | null {
  const selection = getSelection()
  if (!root || !selection || selection.rangeCount === 0) return null
  const anchorPath = childIndexPath(root, selection.anchorNode)
  const focusPath = childIndexPath(root, selection.focusNode)
  // A selection that is partly outside the editor counts as none.
  if (anchorPath === null || focusPath === null) return null
  return { anchorPath, anchorOffset: selection.anchorOffset, focusPath, focusOffset: selection.focusOffset }
}

function childIndexPath(root: Element, node: Node | null): string | null {
  if (!node || !root.contains(node)) return null
  // The editor itself has no index path; the offset then counts its children.
  if (node === root) return 'root'
  const path: number[] = []
  for (let current: Node = node; current !== root; ) {
    const parent: ParentNode | null = current.parentNode
    if (!parent) return null
    // Walks upwards from the node, so each index goes in front. The first child of the root's
    // second child gets 1.0.
    path.unshift(Array.prototype.indexOf.call(parent.childNodes, current))
    current = parent
  }
  return path.join('.')
}

function findScrollContainer(element: Element | null): Element | null {
  for (let current = element?.parentElement; current; current = current.parentElement) {
    const isScrollable = /^(?:auto|scroll|overlay)$/.test(getComputedStyle(current).overflowY)
    // More than one pixel of overflow is needed: a scroll height of 501 in a client height of 500
    // doesn't count.
    if (isScrollable && current.scrollHeight > current.clientHeight + 1) return current
  }
  return document.scrollingElement
}

export function isSameSelectionSnapshot(a: SelectionPaths | null, b: SelectionPaths | null): boolean {
  // Two missing selections are equal; one missing and one present are not.
  if (!a || !b) return a === b
  return (
    a.anchorPath === b.anchorPath &&
    a.focusPath === b.focusPath &&
    a.anchorOffset === b.anchorOffset &&
    a.focusOffset === b.focusOffset
  )
}

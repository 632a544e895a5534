import type { Editor, NodeViewRenderer, NodeViewRendererProps } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { NodeSelection } from '@tiptap/pm/state'
import type { Decoration } from '@tiptap/pm/view'
import { type Editor as MountedEditor, ReactRenderer } from '@tiptap/react'
import type { ComponentType, RefCallback } from 'react'
import { isEditorWritable } from '../isEditorWritable'

export interface NodeViewProps {
  node: Node
  editor: Editor
  /** The node itself is selected, not a text range that includes it. */
  selected: boolean
  decorations: readonly Decoration[]
  /** Returns undefined after the node was removed from the document. */
  getPos(): number | undefined
  updateAttributes(attributes: Record<string, unknown>): void
  deleteNode(): void
  contentRef: RefCallback<HTMLElement>
}

const unmountedEditors = new WeakSet<Editor>()

/** true if node views were created before the editor was mounted, and so have no component yet. */
export const awaitsComponents = (editor: Editor) => unmountedEditors.has(editor)

interface Options {
  as?: 'div' | 'span'
  contentAs?: 'div' | 'pre' | 'code' | 'span'
  className?: string
}

/**
 * Creates a node view that renders a React component. It renders again only when its node changes or is selected: a
 * note may contain hundreds, and moving the caret must stay fast.
 */
export function componentNodeView(Component: ComponentType<NodeViewProps>, options: Options = {}): NodeViewRenderer {
  return (props) => {
    // All node views are created again when the editor is mounted. Until then, plain elements are used: the
    // elements of the schema would already load videos and embedded pages.
    if (!(props.editor as { contentComponent?: unknown }).contentComponent) {
      unmountedEditors.add(props.editor)
      const placeholder = { dom: document.createElement(props.node.isInline ? 'span' : 'div') }
      return (options.contentAs ? {} : placeholder) as ReturnType<NodeViewRenderer>
    }
    return mount(Component, options, props)
  }
}

function mount(Component: ComponentType<NodeViewProps>, options: Options, props: NodeViewRendererProps) {
  const { editor, getPos } = props
  let node = props.node
  const contentDOM = options.contentAs ? document.createElement(options.contentAs) : undefined

  /** The node's position; undefined if it can't be changed. For a removed node, `getPos` may return a neighbour's. */
  function getWritablePosition({ type }: Node): number | undefined {
    const position = getPos()
    if (position === undefined || !isEditorWritable(editor)) return undefined
    return editor.state.doc.nodeAt(position)?.type === type ? position : undefined
  }

  const renderer = new ReactRenderer<unknown, NodeViewProps>(Component, {
    editor: editor as MountedEditor,
    as: options.as ?? (node.isInline ? 'span' : 'div'),
    className: options.className,
    props: {
      node,
      editor,
      selected: false,
      decorations: props.decorations as readonly Decoration[],
      getPos,
      updateAttributes(attributes: Record<string, unknown>) {
        const position = getWritablePosition(node)
        if (position === undefined) return
        const { tr } = editor.state
        for (const [name, value] of Object.entries(attributes)) tr.setNodeAttribute(position, name, value)
        editor.view.dispatch(tr)
      },
      deleteNode() {
        const position = getWritablePosition(node)
        if (position === undefined) return
        editor.view.dispatch(editor.state.tr.delete(position, position + node.nodeSize))
      },
      contentRef(element: HTMLElement | null) {
        if (element && contentDOM && contentDOM.parentElement !== element) moveContent(contentDOM, element)
      },
    },
  })
  const dom = renderer.element
  let isPressInControl = false
  dom.addEventListener('mousedown', ({ target }) => {
    isPressInControl = isControl(target)
  })
  dom.addEventListener('dragstart', (event) => {
    // The user moves a slider, not the node.
    if (isPressInControl) event.preventDefault()
  })
  // The component renders later, but the caret may be placed in the content at once.
  if (contentDOM) dom.append(contentDOM)
  else dom.contentEditable = 'false'

  return {
    dom,
    contentDOM,
    update(next: Node, decorations: readonly Decoration[]) {
      if (next.type !== node.type) return false
      node = next
      renderer.updateProps({ node, decorations })
      return true
    },
    selectNode: () => renderer.updateProps({ selected: true }),
    deselectNode: () => renderer.updateProps({ selected: false }),
    /** Fields and buttons in the view handle their own events. */
    stopEvent({ target, type }: Event) {
      if (!(target instanceof Element) || contentDOM?.contains(target)) return false
      if (type === 'dragstart') return isPressInControl
      return !type.startsWith('drag') && type !== 'drop' && isControl(target)
    },
    /** ProseMirror observes only the editable content; React renders the rest, including the element's class. */
    ignoreMutation({ type, target }: { type: string; target: globalThis.Node }) {
      if (type === 'selection') return false
      return !contentDOM?.contains(target) || (type === 'attributes' && target === contentDOM)
    },
    destroy: () => renderer.destroy(),
  }
}

function isControl(target: EventTarget | null): boolean {
  return (
    target instanceof Element && target.closest('input, textarea, select, button, video, [data-node-control]') !== null
  )
}

/** Moves the content element and restores the DOM selection, which the browser would lose. */
function moveContent(content: HTMLElement, target: HTMLElement): void {
  const selection = document.getSelection()
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection ?? {}
  target.append(content)
  if (!anchorNode || !focusNode || !(content.contains(anchorNode) || content.contains(focusNode))) return
  selection?.setBaseAndExtent(anchorNode, anchorOffset ?? 0, focusNode, focusOffset ?? 0)
}

export function selectNode({ editor, getPos }: Pick<NodeViewProps, 'editor' | 'getPos'>): void {
  const position = getPos()
  if (position === undefined) return
  const { state, view } = editor
  view.dispatch(state.tr.setSelection(NodeSelection.create(state.doc, position)))
}

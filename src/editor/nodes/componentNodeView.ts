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
  /** The node itself is selected, not only text around it. */
  selected: boolean
  /** What plugins say about the node. */
  decorations: readonly Decoration[]
  /** undefined once the node has left the document. */
  getPos(): number | undefined
  updateAttributes(attributes: Record<string, unknown>): void
  deleteNode(): void
  /** Marks the element that holds the node's own text; only for nodes with content. */
  contentRef: RefCallback<HTMLElement>
}

const waiting = new WeakSet<Editor>()

/** Nodes of this editor were drawn before the page took it in, and have no component yet. */
export const awaitsComponents = (editor: Editor) => waiting.has(editor)

interface Options {
  /** The element around the component, which the editor owns. */
  as?: 'div' | 'span'
  /** The element of the node's own text; without it the node is one piece. */
  contentAs?: 'div' | 'pre' | 'code' | 'span'
  className?: string
}

/**
 * Draws a node with a component. The component is drawn again when its node changes or is selected, and at no other
 * time: a note may hold hundreds, and moving the caret must not cost a visit to each.
 */
export function componentNodeView(Component: ComponentType<NodeViewProps>, options: Options = {}): NodeViewRenderer {
  return (props) => {
    // All views are made again when the page takes the editor in. Until then plain elements hold the text, and empty
    // ones the place of the rest: the schema's own would already load videos and pages.
    if (!(props.editor as { contentComponent?: unknown }).contentComponent) {
      waiting.add(props.editor)
      const place = { dom: document.createElement(props.node.isInline ? 'span' : 'div') }
      return (options.contentAs ? {} : place) as ReturnType<NodeViewRenderer>
    }
    return mount(Component, options, props)
  }
}

function mount(Component: ComponentType<NodeViewProps>, options: Options, props: NodeViewRendererProps) {
  const { editor, getPos } = props
  let node = props.node
  const contentDOM = options.contentAs ? document.createElement(options.contentAs) : undefined

  /** Where the node may be changed. A view that is on its way out can point at a neighbour. */
  function placeOf({ type }: Node): number | undefined {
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
        const position = placeOf(node)
        if (position === undefined) return
        const { tr } = editor.state
        for (const [name, value] of Object.entries(attributes)) tr.setNodeAttribute(position, name, value)
        editor.view.dispatch(tr)
      },
      deleteNode() {
        const position = placeOf(node)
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
    // A slider is being moved, not the node.
    if (isPressInControl) event.preventDefault()
  })
  // The component is drawn a moment later, and the caret may have to stand in the text before.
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
    /** Fields and buttons inside the view keep their own keys and clicks. */
    stopEvent({ target, type }: Event) {
      if (!(target instanceof Element) || contentDOM?.contains(target)) return false
      if (type === 'dragstart') return isPressInControl
      return !type.startsWith('drag') && type !== 'drop' && isControl(target)
    },
    /** Only the node's own text is the editor's business; the rest, its element's class too, is drawn here. */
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

/** Takes the caret along, which the page would otherwise put elsewhere. */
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

/*
 * Runs the note editor through its public component and handle, and the link click handler on a
 * bare session. The editor tests mount a note, act through the DOM or the live Tiptap instance,
 * then check the reported updates, the handle's answers or the DOM. The link tests build an anchor
 * from HTML and pass the handler a minimal event.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { createRef, StrictMode } from 'react'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { AppProvider } from '@/shell/store'
import { editableState } from './editableState'
import { handleLinkClick } from './linkClicks'
import { storeBlockNavigation, takePendingBlockNavigation } from './nodes/links/blockNavigation'
import { RichTextNoteEditor } from './RichTextNoteEditor'
import type { EditorHandle, EditorUpdate } from './saveContract'
import { doc, openEditor, outline, p, testNote, type } from './testEditor'

/**
 * Tiptap keeps its editor instance on the root DOM element, which lets a test reach it although
 * the component doesn't expose it.
 */
const liveEditor = () => {
  const { editor } = document.querySelector('.ProseMirror') as HTMLElement & {
    editor: ReturnType<typeof openEditor>['editor']
  }
  return editor
}

/**
 * Strict mode makes React run each effect, its cleanup and the effect again on mount, so the tests
 * also cover an editor that was destroyed and rebuilt. `redraw` starts from the default props each
 * time: changes from an earlier call are dropped unless they are passed again.
 */
function mount(content = doc(p('text'))) {
  const updates: EditorUpdate[] = []
  const ref = createRef<EditorHandle>()
  const note = testNote(content, { updatedAt: '2026-01-01 00:00:00' })
  const draw = (changes = {}) => (
    <StrictMode>
      <RichTextNoteEditor
        ref={ref}
        note={note}
        editable
        onUpdate={(update) => void updates.push(update)}
        {...changes}
      />
    </StrictMode>
  )
  const { rerender, unmount } = render(draw(), { wrapper: AppProvider })
  return { updates, ref, note, unmount, redraw: (changes: object) => rerender(draw(changes)) }
}

afterEach(cleanup)

describe('the note editor', () => {
  it('reports title and text, and the last typed text when it unmounts', async () => {
    const { updates, ref, unmount } = mount()
    const title = screen.getByRole('textbox', { name: /标题|title/i })
    fireEvent.change(title, { target: { value: 'New title' } })
    fireEvent.blur(title)
    expect(updates).toEqual([{ title: 'New title', _baseTitle: 'Title', _noteId: 'n1' }])

    act(() => {
      liveEditor().commands.focus('end')
      type(liveEditor(), '!')
    })
    expect(ref.current?.getSnapshot()).toMatchObject({ contentText: 'text!', title: 'New title' })
    unmount()
    // Index 0 is the title update from the blur, so the typed text has to arrive as the second
    // update.
    expect(updates[1]).toMatchObject({ contentText: 'text!', title: 'New title', _noteId: 'n1' })
  })

  it('appends Markdown, reports the outline, and becomes read-only without write access', async () => {
    const onHeadingsChange = vi.fn()
    const { ref, redraw } = mount()
    redraw({ onHeadingsChange })
    act(() => {
      expect(ref.current?.appendMarkdown?.('## Added\n\n- item')).toBe(true)
    })
    expect(outline(liveEditor())).toBe('paragraph("text"), heading("Added"), bulletList(listItem(paragraph("item")))')
    // The paragraph "text" takes 4 characters plus its two boundaries, so the heading after it
    // starts at position 6.
    await waitFor(() => expect(onHeadingsChange).toHaveBeenCalledWith([{ id: 'h-0', level: 2, text: 'Added', pos: 6 }]))
    redraw({ editable: false })
    expect(liveEditor().isEditable).toBe(false)
    expect(editableState(liveEditor()).get()).toBe(false)
  })

  it('keeps the node views when it is mounted again', () => {
    mount(doc({ type: 'paragraph', content: [{ type: 'image', attrs: { src: 'data:,' } }] }))
    expect(document.querySelector('.resizable-image-wrapper')).not.toBeNull()
  })

  it('selects the whole text of a read-only note with Ctrl+A', () => {
    // The test DOM does no layout, so one fake rectangle is returned for every element.
    vi.spyOn(Element.prototype, 'getClientRects').mockReturnValue([{}] as unknown as DOMRectList)
    const formula = { type: 'mathBlock', attrs: { latex: 'a' } }
    const { redraw } = mount(doc(formula, p('text'), formula))
    const selectAll = () => fireEvent.keyDown(document.body, { key: 'a', ctrlKey: true })
    // `fireEvent` returns false once a handler has prevented the default action. True therefore
    // means that Ctrl+A was left to the browser or to ProseMirror's own handling, false that the
    // read-only handler took it.
    expect(selectAll()).toBe(true)
    redraw({ editable: false })
    expect(selectAll()).toBe(false)
    const { state } = liveEditor()
    // The formulas at both ends hold no text, so a selection that ran only from the first to the
    // last letter would fail here.
    expect(state.selection.content().content.eq(state.doc.content)).toBe(true)
    expect(fireEvent.keyDown(screen.getByRole('textbox', { name: /标题|title/i }), { key: 'a', ctrlKey: true })).toBe(
      true,
    )
    vi.restoreAllMocks()
  })

  it('scrolls to the block that a link points to, text or code, and highlights it', async () => {
    const scrolled = vi.fn()
    Element.prototype.scrollIntoView = scrolled
    const named = (type: string, blockId: string) => ({
      type,
      attrs: { blockId },
      content: [{ type: 'text', text: 'a' }],
    })
    // Stored before the mount, this target covers a jump that waits for its note to open. The
    // event below covers a jump inside a note that is already open.
    storeBlockNavigation({ noteId: 'n1', blockId: 'blk_code', createdAt: Date.now() })
    mount(doc(named('paragraph', 'blk_text'), named('codeBlock', 'blk_code')))
    await waitFor(() => expect(scrolled).toHaveBeenCalledOnce())
    expect(document.querySelector('.block-link-highlight')?.querySelector('code')).toBeTruthy()

    const detail = { noteId: 'n1', blockId: 'blk_text', createdAt: Date.now() }
    act(() => void window.dispatchEvent(new CustomEvent('sorna:block-navigation', { detail })))
    await waitFor(() => expect(scrolled).toHaveBeenCalledTimes(2))
    await waitFor(() => expect(document.querySelector('p.block-link-highlight')?.textContent).toBe('a'))
  })
})

describe('a click on a link', () => {
  const click = (html: string) => {
    const { session } = openEditor(doc(p('a')))
    const openNote = vi.spyOn(session, 'openNote')
    const openWindow = vi.spyOn(window, 'open').mockReturnValue(null)
    const holder = document.createElement('div')
    holder.innerHTML = html
    // With a `<b>` inside the link, the event's target is the nested element, so the handler has
    // to find the anchor around it.
    const target = holder.querySelector('b') ?? holder.firstChild
    const event = { target, preventDefault: vi.fn() } as unknown as MouseEvent
    const handled = handleLinkClick(session, event)
    return { handled, openNote, openWindow, session }
  }
  const id = '0b54a3a4-58e6-4d5b-9c4e-0d1f6a8b7c9d'

  it('opens notes, and scrolls to the linked block', () => {
    expect(click(`<a href="note:${id}#blk:blk_abcdef"><b>x</b></a>`).openNote).toHaveBeenCalledWith(id)
    expect(takePendingBlockNavigation(id)?.blockId).toBe('blk_abcdef')
    click(`<a href="note:${id}#top">x</a>`)
    expect(takePendingBlockNavigation(id)).toBeNull()
    // The link names n1, and its target is expected on the session itself, not in the store of
    // pending jumps.
    const { session } = click('<a href="note:n1#blk:blk_abcdef">x</a>')
    expect(session.blockTarget.get()).toMatchObject({ targetNoteId: 'n1', blockId: 'blk_abcdef' })
  })

  it('opens attachments, but not web addresses', () => {
    expect(click(`<a href="/api/attachments/${id}">x</a>`).openWindow).toHaveBeenCalledOnce()
    expect(click('<a href="https://a.b">x</a>').handled).toBe(false)
  })

  it('copies an email address, also on pages without a secure connection', () => {
    // Browsers offer `navigator.clipboard` only in secure contexts, so the copy has to work
    // through the older command.
    document.execCommand = vi.fn(() => true)
    click('<a href="mailto:a@b.c?subject=x">x</a>')
    expect(document.execCommand).toHaveBeenCalledWith('copy')
  })
})

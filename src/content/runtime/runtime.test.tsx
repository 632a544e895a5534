/*
 * Tests the runtime from the choice of a mode to its effects: decisions for sample contents,
 * escalation on a slow page, the watchdog, heavy nodes and highlighting. The current decision is
 * shared by the whole page, so it is reset before each test, and tests change it through the same
 * functions as the application. Time is either passed to recordLongTasks as a number or moved by
 * fake timers. Most sample sizes lie at a limit or just beside it.
 */
import { act, render, renderHook } from '@testing-library/react'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createCodeHighlighter, gateHighlighterByRuntime } from './codeHighlighter'
import { normalizeCodeLanguage } from './codeLanguageLabel'
import { decideEditorRuntime, formatDocumentSize, isNearlyTooLong } from './decideEditorRuntime'
import {
  escalateEditorRuntime,
  getEditorRuntimeDecision,
  recordLongTasks,
  setEditorRuntimeDecision,
} from './runtimeState'
import { useEditorReadyWatchdog } from './useEditorReadyWatchdog'
import { useHeavyNodeRendering } from './useHeavyNodeRendering'

/**
 * A bare array without a document around it is enough, since the profile only searches for "type"
 * values.
 */
const nodes = (type: string, count: number) => JSON.stringify(Array.from({ length: count }, () => ({ type })))
/** Paragraphs as the editor stores them, each with about 150 characters of attributes. */
const short = (count: number) => {
  const attrs = { textAlign: null, indent: 0, lineHeight: null, blockId: 'blk_11111111-1111-4111-8111-111111111111' }
  const paragraph = { type: 'paragraph', attrs, content: [{ type: 'text', text: 'A line of plain text, as it came.' }] }
  return JSON.stringify({ type: 'doc', content: Array(count).fill(paragraph) })
}

/**
 * Exactly the length at which rich text becomes lightweight-edit.
 */
const light = decideEditorRuntime({ content: 'x'.repeat(350_000) })
const normal = decideEditorRuntime({ content: '' })

// Other functions can only raise the mode, so a test would otherwise inherit it from the one
// before. This call also clears the recorded long tasks.
beforeEach(() => setEditorRuntimeDecision('n1', normal))
// Runs after a failed test too, so fake timers can't leak into the next one.
afterEach(() => vi.useRealTimers())

describe('the decision for a note', () => {
  // Limits are inclusive: 99,999 characters are normal, 100,000 aren't. The 6000 short paragraphs
  // have about 1.2 million characters, above the read-only limit of a million, but only about
  // 620,000 without ids and default attributes. Their 12,001 nodes lie between the limits of 8000
  // and 20,000, so the note stays editable.
  it.each([
    ['nothing', {}, 'normal', []],
    ['just below the bound', { content: 'x'.repeat(99_999) }, 'normal', []],
    ['at the bound', { content: 'x'.repeat(100_000) }, 'viewport-optimized', ['serialized-size']],
    ['seven pictures', { content: nodes('image', 7) }, 'normal', []],
    ['eight pictures', { content: nodes('image', 8) }, 'viewport-optimized', ['media-count']],
    ['code blocks alone', { content: nodes('codeBlock', 20) }, 'viewport-optimized', ['code-block-count']],
    [
      'everything too much',
      { content: nodes('paragraph', 30_000) + 'x'.repeat(600_000) },
      'emergency-readonly',
      ['serialized-size', 'node-count'],
    ],
    [
      'short paragraphs, however much each carries beside',
      { content: short(6000) },
      'lightweight-edit',
      ['serialized-size', 'node-count'],
    ],
    [
      'long Markdown',
      { content: 'word\n'.repeat(400_000), contentFormat: 'markdown' },
      'lightweight-edit',
      ['serialized-size', 'line-count'],
    ],
    ['HTML', { content: '<img>'.repeat(8), contentFormat: 'html' }, 'viewport-optimized', ['media-count']],
    ['plain text in place of content', { contentText: 'x'.repeat(350_000) }, 'lightweight-edit', ['serialized-size']],
  ])('%s', (_, note, mode, reasons) => {
    // Arrays must match in length and order, so the reasons have to appear in the order of the
    // checks, without extra ones.
    expect(decideEditorRuntime(note)).toMatchObject({ mode, reasons })
  })

  it('warns shortly before a note becomes read-only', () => {
    const isNear = (content: string) => isNearlyTooLong(decideEditorRuntime({ content }).profile)
    // Each paragraph holds one text node: 6000 paragraphs make 12,001 nodes with the document,
    // 9500 make 19,001, which is above 18,000. The plain text is near the limit by its length.
    expect([short(6000), short(9500), 'x'.repeat(950_000)].map(isNear)).toEqual([false, true, true])
  })

  it('lists the capabilities that a lightweight note lacks', () => {
    expect(light.disabledCapabilities.join()).toBe(
      'live-preview,syntax-highlight,eager-heavy-nodes,whole-document-analysis,realtime-decorations,rich-node-toolbars',
    )
    expect([1023, 1536, 1_048_576].map(formatDocumentSize)).toEqual(['1023 B', '1.5 KB', '1.0 MB'])
  })

  it('counts images, attachments, code blocks and tables in Markdown', () => {
    // Eight lines, one of them blank, give 7 blocks. Two fences make one code block, three table
    // rows make one table (3 / 2, rounded down), and the image is also an attachment because of
    // its path.
    const content = '![a](/api/attachments/1)\n\n```js\nx\n```\n| a | b |\n|---|---|\n| 1 | 2 |'
    expect(decideEditorRuntime({ content, contentFormat: 'markdown' }).profile).toMatchObject({
      lines: 8,
      topLevelBlocks: 7,
      imageCount: 1,
      attachmentCount: 1,
      codeBlockCount: 1,
      tableCount: 1,
    })
  })
})

describe('the current decision', () => {
  it('rises, sends one event, and is never lowered by an escalation', () => {
    const listener = vi.fn()
    // Added after the reset in beforeEach, whose event therefore isn't counted.
    window.addEventListener('sorna:editor-runtime-change', listener)
    escalateEditorRuntime('lightweight-edit', 'runtime-long-task')
    expect(document.documentElement.dataset).toMatchObject({
      sornaEditorRuntimeMode: 'lightweight-edit',
      sornaEditorRuntimeNote: 'n1',
      sornaEditorRuntimeReasons: 'runtime-long-task',
    })
    // Ranks below the current mode, so the call returns early and no second event is sent.
    escalateEditorRuntime('viewport-optimized', 'initialization-timeout')
    expect(listener).toHaveBeenCalledTimes(1)
    window.removeEventListener('sorna:editor-runtime-change', listener)
  })

  it('ignores long tasks while the note is small', () => {
    // An empty note would be normal at four times its size too, so these tasks are dropped before
    // they are recorded. For a larger note, two would suffice.
    recordLongTasks([250, 250, 250], 1000)
    expect(getEditorRuntimeDecision().mode).toBe('normal')
  })

  it('rises after several long tasks within five seconds', () => {
    // Normal at 60,000 characters, but not at four times as many, so long tasks count for this
    // note.
    setEditorRuntimeDecision('n1', decideEditorRuntime({ content: 'x'.repeat(60_000) }))
    // 199 ms is below the minimum of 200, so only one task is recorded.
    recordLongTasks([199, 250], 1000)
    // The first task is now 5001 ms old and has expired, which leaves one again.
    recordLongTasks([250], 6001)
    expect(getEditorRuntimeDecision().mode).toBe('normal')
    // The previous task is exactly 5000 ms old and still counts, which makes two.
    recordLongTasks([250], 11_001)
    expect(getEditorRuntimeDecision().mode).toBe('viewport-optimized')
    // The escalation emptied the list, and the next step needs three tasks. These are two, and the
    // one at 11,200 is the third.
    recordLongTasks([250, 250], 11_100)
    expect(getEditorRuntimeDecision().mode).toBe('viewport-optimized')
    recordLongTasks([250], 11_200)
    expect(getEditorRuntimeDecision().mode).toBe('lightweight-edit')
  })
})

it('raises the mode only for the note whose editor was late', () => {
  vi.useFakeTimers()
  const { result, rerender } = renderHook(
    ({ noteId }) => useEditorReadyWatchdog<[number]>({ noteId, engine: 'tiptap' }),
    { initialProps: { noteId: 'n1' } },
  )
  vi.advanceTimersByTime(1400)
  // The decision must be set before the hook renders with the new note, since its effect only
  // starts a timer if the current decision belongs to that note.
  setEditorRuntimeDecision('n2', normal)
  rerender({ noteId: 'n2' })
  // 2800 ms have passed since n1 was opened, so its timer would have fired by now. The timer of n2
  // has run for 1400 of its 1500 ms.
  vi.advanceTimersByTime(1400)
  expect(getEditorRuntimeDecision().mode).toBe('normal')
  vi.advanceTimersByTime(200)
  expect(getEditorRuntimeDecision().reasons).toEqual(['initialization-timeout'])

  setEditorRuntimeDecision('n3', normal)
  rerender({ noteId: 'n3' })
  // Reports the editor as ready. Without this call, the 2000 ms below would raise the mode.
  result.current(0)
  vi.advanceTimersByTime(2000)
  expect(getEditorRuntimeDecision().mode).toBe('normal')
})

it('renders heavy nodes of a lightweight note only after a click', () => {
  const { result } = renderHook(() => useHeavyNodeRendering({ manualInLightweight: true }))
  expect(result.current).toMatchObject({ lazyEnabled: false, shouldRenderHeavyContent: true })
  // The hook follows the current decision, and act applies the resulting render before the next
  // expectation.
  act(() => setEditorRuntimeDecision('n1', light))
  expect(result.current).toMatchObject({ requiresInteraction: true, shouldRenderHeavyContent: false })
  act(() => result.current.requestRender())
  expect(result.current).toMatchObject({ requiresInteraction: false, shouldRenderHeavyContent: true })
})

/**
 * Records every render, so that even a single early one with heavy content is noticed.
 */
const renderings: boolean[] = []

/**
 * Never calls back, as if the observed node stayed away from the viewport.
 */
class NothingIsNear {
  observe() {}
  disconnect() {}
}

function HeavyNode() {
  const { observeRef, shouldRenderHeavyContent } = useHeavyNodeRendering()
  renderings.push(shouldRenderHeavyContent)
  return <div ref={observeRef} />
}

it('never renders a heavy node far below the viewport', () => {
  vi.stubGlobal('IntersectionObserver', NothingIsNear)
  // Reaches viewport-optimized, the first mode without eager heavy nodes.
  setEditorRuntimeDecision('n1', decideEditorRuntime({ content: 'x'.repeat(100_000) }))
  render(<HeavyNode />)
  expect(renderings).not.toContain(true)
  vi.unstubAllGlobals()
})

describe('code highlighting', () => {
  // Holds an example for each scope checked below, such as 2.5f for a number, #{1..4} for a
  // literal and 'string' for a built-in.
  const source = 'fn grow size:2.5f = (\n  -- bigger\n  for b in $Box*/Arm do b.scale = #{1..4} as string\n)'

  it('highlights MAXScript by name, but never detects it', () => {
    const highlighter = createCodeHighlighter()
    const scopes = JSON.stringify(highlighter.highlight('ms', source))
    for (const scope of ['keyword', 'title', 'comment', 'variable', 'number', 'literal', 'built_in']) {
      expect(scopes).toContain(scope)
    }
    expect(highlighter.highlightAuto(source).data?.language).not.toBe('maxscript')
    expect([undefined, 'MS', 'PlainText', 'SQL'].map(normalizeCodeLanguage)).toEqual([
      'auto',
      'MAXScript',
      'text',
      'sql',
    ])
  })

  it('is disabled in lightweight mode', () => {
    // Gating twice checks that a gated highlighter can be wrapped again. The same object is used
    // in both modes, so the gate has to consult the current decision on each call.
    const highlighter = gateHighlighterByRuntime(gateHighlighterByRuntime(createCodeHighlighter()))
    setEditorRuntimeDecision('n1', light)
    expect(highlighter.highlight('sql', 'select 1').children).toEqual([])
    setEditorRuntimeDecision('n1', normal)
    expect(highlighter.highlight('sql', 'select 1').children).not.toEqual([])
  })
})

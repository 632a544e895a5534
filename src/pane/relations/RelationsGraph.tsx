/*
 * Loads a graph of linked notes, filters it by link type and draws it as circles joined by lines.
 * The scope decides what is requested, while the link type is applied to the answer already here,
 * so changing it needs no request. Each answer passes through filterGraph and then layOutGraph,
 * whose coordinates serve both the SVG lines and the HTML buttons above them. Failure, loading and
 * an empty result are told apart in that order before anything is drawn.
 */
import clsx from 'clsx'
import { Waypoints } from 'lucide-react'
import { useLayoutEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { KnowledgeGraph } from '@/api/routes/blocks'
import { noteLinkHref } from '@/content/noteLink'
import { sliceText } from '@/lib/sliceText'
import { useLoad } from '@/lib/useLoad'
import { EmptyState } from '@/ui/EmptyState'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { RelationsFailed } from './RelationsFailed'
import { filterGraph, type GraphLinkType, layOutGraph } from './relations'
import './texts'

interface RelationsGraphProps {
  noteId: string
  /**
   * Receives the link built by noteLinkHref, not a bare note id.
   */
  onOpen(href: string): void
}

export function RelationsGraph({ noteId, onOpen }: RelationsGraphProps) {
  const { t } = useTranslation()
  const [scope, setScope] = useState<'local' | 'global'>('local')
  const [linkType, setLinkType] = useState<GraphLinkType>('all')
  // The global scope passes undefined instead of an id. Switching scope changes the argument,
  // which is what makes useGraph load again.
  const { graph, hasFailed, load } = useGraph(scope === 'local' ? noteId : undefined)
  // Stays null until an answer is here, which shows the spinner. Since filterGraph keeps the open
  // note, a link type without matches still draws that note's circle if the answer contains it.
  const filteredGraph = useMemo(() => graph && filterGraph(graph, linkType, noteId), [graph, linkType, noteId])
  return (
    <>
      <div className="flex shrink-0 gap-2 px-4 py-3">
        <Select<'local' | 'global'>
          aria-label={t('relations.scope')}
          value={scope}
          options={[
            { value: 'local', label: t('relations.local') },
            { value: 'global', label: t('relations.global') },
          ]}
          onValueChange={setScope}
          className="min-w-0 flex-1"
        />
        <Select<GraphLinkType>
          aria-label={t('relations.linkType')}
          value={linkType}
          options={[
            { value: 'all', label: t('relations.allLinks') },
            { value: 'note', label: t('relations.noteLinks') },
            { value: 'block', label: t('relations.blockLinks') },
          ]}
          onValueChange={setLinkType}
          className="min-w-0 flex-1"
        />
      </div>
      {hasFailed ? (
        <RelationsFailed onRetry={load} />
      ) : !filteredGraph ? (
        <Spinner className="m-auto size-5 text-tertiary" />
      ) : filteredGraph.nodes.length === 0 ? (
        <EmptyState icon={<Waypoints />} title={t('relations.nothingToShow')} className="m-auto" />
      ) : (
        <>
          <Drawing graph={filteredGraph} noteId={noteId} onOpen={onOpen} />
          <p className="flex shrink-0 items-center gap-4 border-line border-t px-4 py-2.5 text-sm text-tertiary">
            <span>{t('relations.solid')}</span>
            <span>{t('relations.dashed')}</span>
            <span className="ml-auto tabular-nums">
              {t('relations.size', { nodes: filteredGraph.nodes.length, edges: filteredGraph.edges.length })}
            </span>
          </p>
        </>
      )}
    </>
  )
}

/**
 * Exactly one of three situations holds after a load starts: graph and hasFailed both unset means
 * loading, otherwise one of them is set. The returned load serves as the retry.
 */
function useGraph(noteId: string | undefined) {
  const [graph, setGraph] = useState<KnowledgeGraph | null>(null)
  const [hasFailed, setFailed] = useState(false)
  const load = useLoad(
    async (isLatest) => {
      // Clearing both first brings the spinner back and keeps the graph of the previous scope from
      // showing under the new selection.
      setGraph(null)
      setFailed(false)
      try {
        const answer = await api.getKnowledgeGraph(noteId)
        // A slow answer for an earlier scope may arrive after a newer request has started, so it
        // must not replace the newer graph.
        if (isLatest()) setGraph(answer)
      } catch (error) {
        // The failure of an outdated request is dropped too, or it would hide a newer graph behind
        // the error message.
        if (!isLatest()) return
        console.error('[pane] graph not loaded:', error)
        setFailed(true)
      }
    },
    [noteId],
  )

  return { graph, hasFailed, load }
}

interface DrawingProps extends RelationsGraphProps {
  graph: KnowledgeGraph
}

function Drawing({ graph: { nodes, edges }, noteId, onOpen }: DrawingProps) {
  const { t } = useTranslation()
  // Depends on the nodes array alone, so a render with the same filtered graph keeps the
  // positions. A filter change yields a new array and arranges the remaining nodes afresh.
  const { width, height, positions } = useMemo(() => layOutGraph(nodes), [nodes])
  const frame = useRef<HTMLDivElement>(null)
  // One circle of up to 16 nodes has width 420 and shrinks with a narrow pane. From 17 nodes on
  // the width is at least 710, and the drawing keeps that size in pixels and scrolls, so the
  // circles stay legible.
  const isWide = width > 420
  // biome-ignore lint/correctness/useExhaustiveDependencies: centers the graph again when its size changes
  useLayoutEffect(() => {
    const { current: element } = frame
    if (!element) return
    // Half of the overflow lies on each side: a drawing 710 wide in a frame of 400 scrolls to 155.
    // Without overflow the result is 0.
    element.scrollLeft = (element.scrollWidth - element.clientWidth) / 2
    element.scrollTop = (element.scrollHeight - element.clientHeight) / 2
  }, [width])

  // Buttons are placed in percent so that they scale together with the SVG's viewBox. In a drawing
  // 420 wide, x = 210 becomes 50%, whatever width is on screen.
  const percent = (part: number, whole: number) => `${(part / whole) * 100}%`
  return (
    <div ref={frame} className="flex min-h-0 flex-1 overflow-auto">
      <div
        style={{ width: isWide ? width : 'min(100%, 420px)', aspectRatio: `${width} / ${height}` }}
        className="relative m-auto shrink-0"
      >
        <svg aria-hidden viewBox={`0 0 ${width} ${height}`} className="absolute inset-0 size-full">
          {edges.map(({ sourceNoteId, targetNoteId, linkType }) => {
            // An edge may name a note that isn't among the nodes. It then has no position for that
            // end, and no line is drawn.
            const [from, to] = [positions.get(sourceNoteId), positions.get(targetNoteId)]
            // Block links are thicker and dashed, matching the legend below the drawing. The type
            // is also part of the key, so a note link and a block link between the same two notes
            // stay separate lines.
            const isBlock = linkType === 'block'
            return (
              from &&
              to && (
                <line
                  key={`${sourceNoteId} ${targetNoteId} ${linkType}`}
                  x1={from.x}
                  y1={from.y}
                  x2={to.x}
                  y2={to.y}
                  strokeWidth={isBlock ? 2 : 1}
                  strokeDasharray={isBlock ? '4 3' : undefined}
                  className="stroke-line-strong"
                />
              )
            )
          })}
        </svg>
        {nodes.map(({ id, title }) => {
          // The position is the centre of the circle; the negative translations in the class name
          // move the button back by half its size.
          const { x, y } = positions.get(id) ?? { x: 0, y: 0 }
          const isCurrent = id === noteId
          return (
            <button
              key={id}
              type="button"
              title={title || t('relations.untitled')}
              aria-label={title || t('relations.untitled')}
              aria-current={isCurrent || undefined}
              onClick={() => onOpen(noteLinkHref(id))}
              style={{
                left: percent(x, width),
                top: percent(y, height),
                width: percent(2 * (isCurrent ? 28 : 23), width),
              }}
              className={clsx(
                'absolute grid aspect-square -translate-x-1/2 -translate-y-1/2 place-items-center overflow-hidden rounded-full border p-0.5 text-center text-2xs leading-tight',
                isCurrent
                  ? 'border-transparent bg-accent-strong text-inverse'
                  : 'border-line-strong bg-bg text-secondary hover:border-accent hover:text-primary',
              )}
            >
              <span className="w-full break-words">{sliceText(title, 0, 8) || t('relations.untitled')}</span>
            </button>
          )
        })}
      </div>
    </div>
  )
}

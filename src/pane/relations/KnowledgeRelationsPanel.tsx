/*
 * Shows which notes link to the open one, as a list grouped by source note or as a graph.
 * `useBacklinks` loads the list when the panel appears and offers the same function for a retry;
 * the graph gets only the note id. Choosing an entry in either view goes through `open`, which
 * closes the panel and follows the link.
 */
import { ChevronDown, ChevronRight, FileText, Link2, Waypoints, X } from 'lucide-react'
import { Dialog as Radix } from 'radix-ui'
import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { NoteBacklink } from '@/api/routes/notes'
import { noteLinkHref } from '@/content/noteLink'
import { openNoteLink } from '@/editor/nodes/links/openNoteLink'
import { Badge } from '@/ui/Badge'
import { EmptyState } from '@/ui/EmptyState'
import { focusPanel } from '@/ui/focusField'
import { IconButton } from '@/ui/IconButton'
import { useLayer } from '@/ui/layers'
import { ScrollArea } from '@/ui/ScrollArea'
import { Spinner } from '@/ui/Spinner'
import { TabPanel, Tabs } from '@/ui/Tabs'
import { RelationsFailed } from './RelationsFailed'
import { RelationsGraph } from './RelationsGraph'
import { type BacklinkGroup, groupBacklinks } from './relations'
import './texts'

interface KnowledgeRelationsPanelProps {
  noteId: string
  noteTitle: string
  onClose(): void
}

/**
 * Upper limit sent with the request. The number in the tab counts the loaded links, so it does not
 * reveal whether there are more.
 */
const maxBacklinks = 200

export function KnowledgeRelationsPanel({ noteId, noteTitle, onClose }: KnowledgeRelationsPanelProps) {
  const { t } = useTranslation()
  const [tab, setTab] = useState<'links' | 'graph'>('links')
  const { backlinks, hasFailed, load } = useBacklinks(noteId)
  // The panel is open for as long as it is mounted, hence the constant `true` here and the fixed
  // `open` on the dialog. The parent closes it by no longer rendering it.
  useLayer(true, onClose)
  // Closes the panel before navigating, so the target does not open behind it.
  const open = (href: string) => {
    onClose()
    openNoteLink(href)
  }
  // A failure is checked before the list, so the retry view wins even if links from an earlier
  // load exist. With neither a failure nor a list, the spinner is shown.
  return (
    <Radix.Root open onOpenChange={onClose}>
      <Radix.Portal>
        <Radix.Overlay className="fixed inset-0 z-dialog animate-fade-in bg-backdrop" />
        <Radix.Content
          aria-describedby={undefined}
          onOpenAutoFocus={focusPanel}
          className="fixed inset-y-0 right-0 z-dialog flex w-full animate-slide-in-right flex-col border-line border-l bg-surface pt-(--safe-area-top,0px) pb-(--safe-area-bottom,0px) shadow-floating md:w-[430px]"
        >
          <header className="flex shrink-0 items-start gap-2.5 pt-3 pr-2 pb-2 pl-5 max-md:pl-4">
            <Waypoints className="mt-0.5 size-[18px] shrink-0 text-tertiary" />
            <div className="min-w-0 flex-1">
              <Radix.Title className="font-semibold text-lg leading-5">{t('relations.title')}</Radix.Title>
              <p className="truncate text-sm text-tertiary">{noteTitle || t('relations.untitledNote')}</p>
            </div>
            <IconButton size="md" label={t('common.close')} title="" onClick={onClose} className="max-md:size-11">
              <X />
            </IconButton>
          </header>
          <Tabs<'links' | 'graph'>
            label={t('relations.title')}
            value={tab}
            onValueChange={setTab}
            tabs={[
              { value: 'links', label: t('relations.backlinks', { count: backlinks?.length ?? 0 }) },
              { value: 'graph', label: t('relations.graph') },
            ]}
            className="flex-1"
          >
            <TabPanel value="links" className="flex flex-col">
              {hasFailed ? (
                <RelationsFailed onRetry={load} />
              ) : backlinks ? (
                <BacklinkList backlinks={backlinks} onOpen={open} />
              ) : (
                <Spinner className="m-auto size-5 text-tertiary" />
              )}
            </TabPanel>
            <TabPanel value="graph" className="flex flex-col">
              <RelationsGraph noteId={noteId} onOpen={open} />
            </TabPanel>
          </Tabs>
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  )
}

function useBacklinks(noteId: string) {
  // Null means not loaded yet, while an empty array means that no note links here. The first shows
  // a spinner, the second an explanation.
  const [backlinks, setBacklinks] = useState<readonly NoteBacklink[] | null>(null)
  const [hasFailed, setFailed] = useState(false)
  const load = useCallback(async () => {
    // Clearing the failure first replaces the retry view with the spinner while a new attempt
    // runs.
    setFailed(false)
    try {
      // A response without `backlinks` counts as an empty list, since null would keep the spinner
      // turning.
      setBacklinks((await api.getBacklinks(noteId, maxBacklinks)).backlinks ?? [])
    } catch (error) {
      console.error('[pane] backlinks not loaded:', error)
      setFailed(true)
    }
  }, [noteId])

  // `load` changes with `noteId`, so another note triggers a new request. `void` keeps the promise
  // from being returned, as React expects a cleanup function or nothing. `load` catches its own
  // errors, so no rejection is lost.
  useEffect(() => void load(), [load])
  return { backlinks, hasFailed, load }
}

function BacklinkList({ backlinks, onOpen }: { backlinks: readonly NoteBacklink[]; onOpen(href: string): void }) {
  const { t } = useTranslation()
  // Handled here rather than in the panel, which only tells loaded from not loaded.
  if (backlinks.length === 0) {
    return (
      <EmptyState
        icon={<Link2 />}
        title={t('relations.none')}
        description={t('relations.noneHint')}
        className="m-auto"
      />
    )
  }
  // Several links from one note share a card. The source note's id is the key, so a card keeps its
  // expanded state when the list renders again.
  return (
    <ScrollArea className="min-h-0 flex-1 px-3 py-2 max-md:px-2">
      {groupBacklinks(backlinks).map((group) => (
        <GroupCard key={group.sourceNoteId} group={group} onOpen={onOpen} />
      ))}
    </ScrollArea>
  )
}

function GroupCard({ group, onOpen }: { group: BacklinkGroup; onOpen(href: string): void }) {
  const { t } = useTranslation()
  const { sourceNoteId, title, backlinks } = group
  // Each card has its own state, so expanding one leaves the others as they are.
  const [isExpanded, setExpanded] = useState(false)
  // A single link is always visible, as hiding it would save no space. A card with three links
  // starts closed and shows just their number.
  const isOpen = isExpanded || backlinks.length === 1
  const Chevron = isOpen ? ChevronDown : ChevronRight
  // Each link leads to the source note and passes the block id along, so the target can be the
  // very place of the link. Its text is the excerpt, then the link text, then a note that there is
  // no context.
  return (
    <section className="border-line border-b py-1 last:border-b-0">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setExpanded(!isExpanded)}
        className="ui-row font-medium text-primary"
      >
        <Chevron aria-hidden className="size-3.5 shrink-0 text-faint" />
        <FileText className="size-4 shrink-0 text-faint" />
        <span className="min-w-0 flex-1 truncate">{title || t('relations.untitledNote')}</span>
        <span className="text-quaternary text-xs tabular-nums">{backlinks.length}</span>
      </button>
      {isOpen &&
        backlinks.map(({ sourceBlockId, linkType, excerpt, linkText }, index) => (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: a note may link twice from one place, and the list never changes
            key={index}
            type="button"
            onClick={() => onOpen(noteLinkHref(sourceNoteId, sourceBlockId))}
            className="block w-full rounded-button py-1.5 pr-2 pl-[30px] text-left hover:bg-hover"
          >
            <span className="flex items-center gap-2 text-quaternary text-xs">
              <Badge tone={linkType === 'block' ? 'accent' : 'plain'}>
                {t(linkType === 'block' ? 'relations.blockLink' : 'relations.noteLink')}
              </Badge>
              {sourceBlockId && <span className="truncate font-mono">{sourceBlockId}</span>}
            </span>
            <span className="mt-1 line-clamp-3 text-secondary">{excerpt || linkText || t('relations.noContext')}</span>
          </button>
        ))}
    </section>
  )
}

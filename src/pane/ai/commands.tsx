/*
 * Defines four AI commands for a note through one factory, so they share the same rules for being
 * offered. Title and tags run in the background under `runOnce`, whose record of running actions
 * also drives the spinner. Summary and mind map only open a panel, which makes the request itself.
 */
import { AlignLeft, Network, Tags, WandSparkles } from 'lucide-react'
import type { ReactNode } from 'react'
import { isWritableNote } from '@/api/records'
import { type TextKey, t } from '@/i18n'
import type { CommandNote, NoteCommand, NoteContext } from '@/notes/commands'
import { loadCode } from '@/shell/feedback'
import { Spinner } from '@/ui/Spinner'
import { openNotePanel } from '../openNotePanel'
import { type AiAction, isAiRunning, runOnce } from './running'
import '../texts'

/* A result applies to the note for which the command was started, even if another is open, and only to one field. */

export const aiTitle = aiCommand(
  'ai_title',
  'editor.aiGenerateTitle',
  <WandSparkles />,
  (context, [note]) => note && runAiAction('title', context, note.id),
  'title',
)

export const aiTags = aiCommand(
  'ai_tags',
  'editor.aiSuggestTags',
  <Tags />,
  (context, [note]) => note && runAiAction('tags', context, note.id),
  'tags',
)

export const aiSummary = aiCommand(
  'ai_summary',
  'editor.aiSummary',
  <AlignLeft />,
  (_, [note]) => note && openNotePanel(note.id, 'summary'),
)

export const aiMindMap = aiCommand(
  'ai_mind_map',
  'editor.aiGenMindMap',
  <Network />,
  (_, [note]) => note && openNotePanel(note.id, 'mindMap'),
)

/**
 * Pass `action` only for commands that work in the background. Without it the command never counts
 * as running, so it keeps its icon and stays enabled.
 */
function aiCommand(
  id: string,
  labelKey: TextKey,
  icon: ReactNode,
  run: NoteCommand['run'],
  action?: AiAction,
): NoteCommand {
  const isRunning = ([note]: readonly CommandNote[]) => !!(action && note && isAiRunning(action, note.id))
  return {
    id,
    label: () => t(labelKey),
    icon: (notes) => (isRunning(notes) ? <Spinner /> : icon),
    // A missing or trashed note hides the command. A read-only, locked or blank note, or an action
    // already running for it, shows it disabled.
    isOffered(notes) {
      const [note] = notes
      if (!note || note.isTrashed) return false
      return isEditable(note) && hasText(note) && !isRunning(notes) ? true : 'disabled'
    },
    run,
  }
}

function runAiAction(action: AiAction, context: NoteContext, noteId: string): Promise<void> {
  return runOnce(action, noteId, async () => {
    // Loaded inside `runOnce`, so a second click during loading is ignored too. If loading yields
    // no module, nothing is applied and the command becomes available again.
    const actions = await loadCode(() => import('./titleAndTags'))
    // These actions report their own errors.
    await actions?.[action === 'title' ? 'applyAiTitle' : 'applyAiTags'](context, noteId)
  })
}

const isEditable = (note: CommandNote) => isWritableNote(note) && !note.isLocked

const hasText = ({ contentText }: CommandNote) => !!contentText?.trim()

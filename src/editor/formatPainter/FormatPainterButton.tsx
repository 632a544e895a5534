/*
 * Splits the format painter's interface in two: a button that only toggles the session's armed
 * state, and a component without output that ties this state to the editor. Both read the same
 * `isArmed` value, so the button also changes when the painter is cancelled elsewhere.
 */
import { Paintbrush } from 'lucide-react'
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { useObservableValue } from '@/lib/observableValue'
import { useLayer } from '@/ui/layers'
import { useRichTextEditor } from '../editorContext'
import { ToolbarButton } from '../ui/ToolbarButton'
import '../texts'

export function FormatPainterButton() {
  const { t } = useTranslation()
  const { session, editable, isGuest } = useRichTextEditor()
  const isArmed = useObservableValue(session.formatPainter.isArmed)
  return (
    <ToolbarButton
      title={t(isArmed ? 'tiptap.formatPainterCancel' : 'tiptap.formatPainter')}
      active={isArmed}
      disabled={!editable || isGuest}
      onClick={session.formatPainter.toggle}
    >
      <Paintbrush />
    </ToolbarButton>
  )
}

/** Connects the format painter to the editor while it is armed. Render once per editor. */
export function FormatPainterMode() {
  const { editor, session, note, editable, isGuest } = useRichTextEditor()
  const { formatPainter } = session
  const isArmed = useObservableValue(formatPainter.isArmed)
  useLayer(isArmed, formatPainter.cancel)
  // `attach` returns its own detach function, which React calls as cleanup when the painter is
  // disarmed, the editor changes or the component unmounts.
  useEffect(() => (isArmed ? formatPainter.attach(editor) : undefined), [editor, formatPainter, isArmed])
  // biome-ignore lint/correctness/useExhaustiveDependencies: cancels when the note or the access rights change
  useEffect(() => () => formatPainter.cancel('silent'), [formatPainter, note.id, editable, isGuest])
  return null
}

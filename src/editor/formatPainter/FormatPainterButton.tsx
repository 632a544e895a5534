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

/** Stands once beside the text: lets the painter follow the writer while it is armed. */
export function FormatPainterMode() {
  const { editor, session, note, editable, isGuest } = useRichTextEditor()
  const { formatPainter } = session
  const isArmed = useObservableValue(formatPainter.isArmed)
  useLayer(isArmed, formatPainter.cancel)
  useEffect(() => (isArmed ? formatPainter.follow(editor) : undefined), [editor, formatPainter, isArmed])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another note, or other rights, end what was begun
  useEffect(() => () => formatPainter.cancel('silent'), [formatPainter, note.id, editable, isGuest])
  return null
}

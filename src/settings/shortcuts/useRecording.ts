/*
 * While a command is being recorded, this intercepts key events on the window and passes chords to
 * the caller. It doesn't stop after a chord; the caller has to call `stop`.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { type Chord, chordFromKeyEvent, detectShortcutPlatform } from '@/shell/shortcuts'
import { useLayer } from '@/ui/layers'

/** Records a shortcut. Until Escape, `onPress` gets all keys: a chord, or undefined for a modifier alone. */
export function useRecording(onPress: (id: string, chord: Chord | undefined) => void) {
  const [recordingId, setRecordingId] = useState<string | null>(null)
  const stop = () => setRecordingId(null)
  useLayer(recordingId !== null, stop)
  // Sees the current `onPress` and id without being a dependency, so a new render doesn't attach
  // the listeners again and lose `lastKey`.
  const reportChord = useEffectEvent((chord?: Chord) => {
    if (recordingId) onPress(recordingId, chord)
  })

  const isRecording = recordingId !== null
  useEffect(() => {
    if (!isRecording) return
    const platform = detectShortcutPlatform()
    let lastKey = ''
    const handleKey = (event: KeyboardEvent) => {
      event.preventDefault()
      event.stopImmediatePropagation()
      if (event.type === 'keydown') {
        lastKey = event.key
        const chord = chordFromKeyEvent(event, platform)
        if (chord && !event.repeat) reportChord(chord)
      } else if (event.key === lastKey && !chordFromKeyEvent(event, platform)) {
        // A modifier alone may be the beginning of a chord.
        reportChord()
      }
    }
    // Capturing on the window comes before the handlers of the page's elements.
    window.addEventListener('keydown', handleKey, true)
    window.addEventListener('keyup', handleKey, true)
    return () => {
      window.removeEventListener('keydown', handleKey, true)
      window.removeEventListener('keyup', handleKey, true)
    }
  }, [isRecording])

  return { recordingId, setRecordingId, stop }
}

import { useEffect, useEffectEvent, useState } from 'react'
import { type Chord, chordFromKeyEvent, detectShortcutPlatform } from '@/shell/shortcuts'
import { useLayer } from '@/ui/layers'

/** Until Escape, key presses only go to `onPress`: as a chord, or undefined for a modifier alone. */
export function useRecording(onPress: (id: string, chord: Chord | undefined) => void) {
  const [recordedId, record] = useState<string | null>(null)
  const stop = () => record(null)
  useLayer(recordedId !== null, stop)
  const notify = useEffectEvent((chord?: Chord) => {
    if (recordedId) onPress(recordedId, chord)
  })

  const isRecording = recordedId !== null
  useEffect(() => {
    if (!isRecording) return
    const platform = detectShortcutPlatform()
    let last = ''
    const listen = (event: KeyboardEvent) => {
      event.preventDefault()
      event.stopImmediatePropagation()
      if (event.type === 'keydown') {
        last = event.key
        const chord = chordFromKeyEvent(event, platform)
        if (chord && !event.repeat) notify(chord)
      } else if (event.key === last && !chordFromKeyEvent(event, platform)) {
        // A modifier alone may be the beginning of a chord.
        notify()
      }
    }
    window.addEventListener('keydown', listen, true)
    window.addEventListener('keyup', listen, true)
    return () => {
      window.removeEventListener('keydown', listen, true)
      window.removeEventListener('keyup', listen, true)
    }
  }, [isRecording])

  return { recordedId, record, stop }
}

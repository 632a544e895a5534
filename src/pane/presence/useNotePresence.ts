import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { type PresenceUser, realtimeClient } from '@/api/realtime'

export interface NotePresence {
  /** The others who have the note open, those who write in it first. */
  users: readonly PresenceUser[]
  isConnected: boolean
  /** Somebody has changed the note here. */
  showEditing(): void
}

/** Whoever rests for so long is no longer writing. */
const editingDelay = 1500

/** Tells the others that the note is open here, and who else has it open. */
export function useNotePresence(noteId: string): NotePresence {
  const [users, setUsers] = useState<readonly PresenceUser[]>([])
  const isConnected = useSyncExternalStore(subscribeToLine, () => realtimeClient.isOpen())
  const editingTimer = useRef<ReturnType<typeof setTimeout> | undefined>(undefined)

  useEffect(() => {
    const room = `note:${noteId}`
    const stops = [
      realtimeClient.on('presence', (message) => {
        if (message.noteId === noteId && !message.cursorUpdate) setUsers(othersOf(message.users ?? []))
      }),
      realtimeClient.on('close', () => setUsers([])),
    ]
    realtimeClient.subscribe(room)
    realtimeClient.setPresence(noteId)
    return () => {
      for (const stop of stops) stop()
      clearTimeout(editingTimer.current)
      editingTimer.current = undefined
      realtimeClient.unsubscribe(room)
      realtimeClient.setPresence(null)
      setUsers([])
    }
  }, [noteId])

  const showEditing = useCallback(() => {
    if (editingTimer.current === undefined) realtimeClient.setEditing(noteId, true)
    clearTimeout(editingTimer.current)
    editingTimer.current = setTimeout(() => {
      editingTimer.current = undefined
      realtimeClient.setEditing(noteId, false)
    }, editingDelay)
  }, [noteId])

  return { users, isConnected, showEditing }
}

function subscribeToLine(listener: () => void): () => void {
  const stops = [realtimeClient.on('open', listener), realtimeClient.on('close', listener)]
  return () => {
    for (const stop of stops) stop()
  }
}

/** Other windows and devices of the same person are nobody else. */
function othersOf(users: readonly PresenceUser[]): PresenceUser[] {
  const self = realtimeClient.getSelfUserId()
  const connection = realtimeClient.getConnectionId()
  return users
    .filter(({ userId, connectionId }) => userId !== self && connectionId !== connection)
    .sort((a, b) => Number(b.editing) - Number(a.editing) || a.username.localeCompare(b.username))
}

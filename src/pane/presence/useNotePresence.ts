/*
 * Joins the presence room of a note, tracks who else is there and tells others when this user
 * types. Messages from `realtimeClient` pass through `selectOtherUsers` into state, and leaving or
 * changing the note undoes the subscription. `reportEditing` turns a stream of calls into one
 * start and one stop.
 */
import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { type PresenceUser, realtimeClient } from '@/api/realtime'

export interface NotePresence {
  /** Other users who have the note open, those who are typing first. */
  users: readonly PresenceUser[]
  isConnected: boolean
  /**
   * Meant to be called for each edit; repeated calls are cheap.
   */
  reportEditing(): void
}

/** After this pause in ms, a user no longer counts as typing. */
const editingDelay = 1500

export function useNotePresence(noteId: string): NotePresence {
  const [users, setUsers] = useState<readonly PresenceUser[]>([])
  const isConnected = useSyncExternalStore(subscribeToConnection, () => realtimeClient.isOpen())
  const editingTimer = useRef<ReturnType<typeof setTimeout> | undefined>(undefined)

  useEffect(() => {
    const room = `note:${noteId}`
    const unsubscribers = [
      realtimeClient.on('presence', (message) => {
        // A cursor update must not reach `setUsers`, since a message without `users` would clear
        // the list.
        if (message.noteId === noteId && !message.cursorUpdate) setUsers(selectOtherUsers(message.users ?? []))
      }),
      realtimeClient.on('close', () => setUsers([])),
    ]
    realtimeClient.subscribe(room)
    realtimeClient.setPresence(noteId)
    return () => {
      for (const stop of unsubscribers) stop()
      clearTimeout(editingTimer.current)
      // Resetting it matters for the next note: with an old timer id left, `reportEditing` would
      // not announce the start of typing.
      editingTimer.current = undefined
      realtimeClient.unsubscribe(room)
      realtimeClient.setPresence(null)
      setUsers([])
    }
  }, [noteId])

  const reportEditing = useCallback(() => {
    // Announced only if no timer is running. Calls at 0, 1000 and 2000 ms send true at 0 and false
    // at 3500.
    if (editingTimer.current === undefined) realtimeClient.setEditing(noteId, true)
    clearTimeout(editingTimer.current)
    editingTimer.current = setTimeout(() => {
      editingTimer.current = undefined
      realtimeClient.setEditing(noteId, false)
    }, editingDelay)
  }, [noteId])

  return { users, isConnected, reportEditing }
}

/**
 * Both events can change the result of `isOpen`, so React has to read it again after either one.
 */
function subscribeToConnection(listener: () => void): () => void {
  const unsubscribers = [realtimeClient.on('open', listener), realtimeClient.on('close', listener)]
  return () => {
    for (const stop of unsubscribers) stop()
  }
}

/** Leaves out other windows and devices of the same user. */
function selectOtherUsers(users: readonly PresenceUser[]): PresenceUser[] {
  const self = realtimeClient.getSelfUserId()
  const connection = realtimeClient.getConnectionId()
  // `filter` returns a new array, so sorting does not touch the list in the message.
  return users
    .filter(({ userId, connectionId }) => userId !== self && connectionId !== connection)
    .sort((a, b) => Number(b.editing) - Number(a.editing) || a.username.localeCompare(b.username))
}

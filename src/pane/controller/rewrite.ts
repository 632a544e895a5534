import type { Note } from '@/api/records'
import { announce } from '@/lib/events'
import { confirmNoteSave, isTextQueued, sendWaitingNotes } from '@/offline'
import { clearDraft } from '@/offline/openNote'
import { settle } from './leave'
import { showServerNote } from './remote'
import { saveAgain } from './save'
import { type NoteSession, readUncommittedText, reportSyncStatus } from './state'

/* For operations that replace a note's whole text: conversion, restoring a version, splitting by headings. */

export async function saveAllToServer(session: NoteSession): Promise<void> {
  await settle(session)
  if (session.collaboration?.isDirty) await session.collaboration.sendUnsentText()
  const isSaved = await saveAgain(session, { mayBeQueued: true })
  // Text of an earlier visit may be queued without counting as unsaved here.
  if (isSaved && isTextQueued(session.noteId)) await sendWaitingNotes()
  if (!isSaved || isTextQueued(session.noteId) || readUncommittedText(session) || session.collaboration?.isDirty) {
    throw new Error('The text has not reached the server')
  }
}

export function showReplacedText(session: NoteSession, saved: Note, reason: string): void {
  confirmNoteSave(saved)
  clearDraft(saved.id)
  session.editor?.discardPending()
  showServerNote(session, saved)
  reportSyncStatus(session, 'saved')
  session.store.actions.refreshNotes()
  announce('sorna:knowledge-tree-changed', { reason, noteId: saved.id })
}

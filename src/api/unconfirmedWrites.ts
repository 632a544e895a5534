import { createListeners } from '@/lib/listeners'

/*
 * A write that got no answer may be done all the same. Nothing calls it failed, and lists are read again: of this page's own
 * changes, only answers tell.
 */

const errors = new WeakSet<object>()
const listeners = createListeners()

/** Calls the listener whenever the server may hold something that this page doesn't know of. */
export const onUnconfirmedWrite = listeners.add

export const notifyUnconfirmedWrite = listeners.tell

export function markUnconfirmed<Failure extends object>(error: Failure): Failure {
  errors.add(error)
  return error
}

/** Its message says what happened, in words for people. */
export const isMarkedUnconfirmed = (error: unknown): error is Error =>
  typeof error === 'object' && error !== null && errors.has(error)

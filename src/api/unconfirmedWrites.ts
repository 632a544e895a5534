import { createListeners } from '@/lib/listeners'

/*
 * A write without a response may have been applied. It is not reported as failed; instead, lists are loaded again,
 * since the server doesn't notify a page of its own changes.
 */

const errors = new WeakSet<object>()
const listeners = createListeners()

/** The listener runs when the server may hold a change that this page doesn't know about. */
export const onUnconfirmedWrite = listeners.add

export const notifyUnconfirmedWrite = listeners.notify

export function markUnconfirmed<Failure extends object>(error: Failure): Failure {
  errors.add(error)
  return error
}

/** Whether the error was marked as unconfirmed. Its message can be shown to the user. */
export const isMarkedUnconfirmed = (error: unknown): error is Error =>
  typeof error === 'object' && error !== null && errors.has(error)

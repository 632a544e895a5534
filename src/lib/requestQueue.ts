import { createListeners } from './listeners'

export interface QueuedRequest<Question, Answer> {
  /** Counted from 1. */
  id: number
  question: Question
  answer(answer: Answer): void
}

/**
 * Questions of code without a screen of its own. They are answered one after the other by whatever screen subscribes,
 * and wait as long as nobody does.
 */
export function createRequestQueue<Question, Answer>() {
  let count = 0
  let open: readonly QueuedRequest<Question, Answer>[] = []
  const listeners = createListeners()

  function change(next: typeof open): void {
    open = next
    listeners.tell()
  }

  return {
    ask(question: Question): Promise<Answer> {
      return new Promise((resolve) => {
        count += 1
        const id = count
        function answer(given: Answer): void {
          change(open.filter((request) => request.id !== id))
          resolve(given)
        }
        change([...open, { id, question, answer }])
      })
    },
    /** For `useSyncExternalStore`, together with the next one. */
    subscribe(listener: () => void): () => void {
      return listeners.add(listener)
    },
    /** The question whose turn it is. */
    first: () => open[0],
  }
}

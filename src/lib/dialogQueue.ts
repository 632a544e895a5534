import { createObservableValue } from './observableValue'

export interface QueuedDialog<Question, Answer> {
  /** Counted from 1. */
  id: number
  question: Question
  answer(answer: Answer): void
}

/**
 * Questions of code without a screen of its own. They are answered one after the other by whatever screen subscribes,
 * and wait as long as nobody does.
 */
export function createDialogQueue<Question, Answer>() {
  let count = 0
  const open = createObservableValue<readonly QueuedDialog<Question, Answer>[]>([])
  return {
    ask(question: Question): Promise<Answer> {
      return new Promise((resolve) => {
        count += 1
        const id = count
        function answer(given: Answer): void {
          open.set(open.get().filter((request) => request.id !== id))
          resolve(given)
        }
        open.set([...open.get(), { id, question, answer }])
      })
    },
    /** For `useSyncExternalStore`, together with the next one. */
    subscribe: open.subscribe,
    /** The question whose turn it is. */
    first: () => open.get()[0],
  }
}

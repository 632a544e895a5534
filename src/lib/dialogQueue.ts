import { createObservableValue } from './observableValue'

export interface QueuedDialog<Question, Answer> {
  /** Counted from 1. */
  id: number
  question: Question
  answer(answer: Answer): void
}

/**
 * Lets code without a component ask the user something. The component that subscribes shows one question at a time;
 * without one, questions wait.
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
    /** For `useSyncExternalStore`, with `first` as the snapshot. */
    subscribe: open.subscribe,
    /** The question to show now. */
    first: () => open.get()[0],
  }
}

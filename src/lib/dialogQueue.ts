import { createObservableValue } from './observableValue'

export interface QueuedDialog<Question, Answer> {
  /** Counted from 1. */
  id: number
  question: Question
  answer(answer: Answer): void
}

/** Lets code without a component ask the user something. Questions wait until a component subscribes. */
export function createDialogQueue<Question, Answer>() {
  let lastId = 0
  const queue = createObservableValue<readonly QueuedDialog<Question, Answer>[]>([])
  return {
    ask(question: Question): Promise<Answer> {
      return new Promise((resolve) => {
        lastId += 1
        const id = lastId
        function answer(value: Answer): void {
          queue.set(queue.get().filter((request) => request.id !== id))
          resolve(value)
        }
        queue.set([...queue.get(), { id, question, answer }])
      })
    },
    /** For `useSyncExternalStore`, with `getCurrent` as the snapshot. */
    subscribe: queue.subscribe,
    /** The question to show now. */
    getCurrent: () => queue.get()[0],
  }
}

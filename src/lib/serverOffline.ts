import { createObservableValue } from './observableValue'

/** Whether the page considers the server unreachable. The next response resets it. */
export const isServerOffline = createObservableValue(false)

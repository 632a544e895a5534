import { createObservableValue } from './observableValue'

/** What the page says of the server. An answer that comes all the same knows better. */
export const isServerOffline = createObservableValue(false)

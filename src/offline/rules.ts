/*
 * The way of a saved text, from the keys to the server and back, as a list of all that is decided about it. A note's trace
 * (`trace.ts`) names these rules, one line for each time that one of them has decided, with the fingerprints of the texts that
 * it looked at.
 */

/** A text meets a newer one on the server. Asked for the title, then for the text, in this order (`ancestry.ts`). */
export type MeetingRule =
  /** The server's text is one that this one has passed through: it was this writer's own, and the newer one takes its place. */
  | 'goesOn'
  /** It says what it began with, but words that stood there in between may have arrived: they are taken back. */
  | 'takenBack'
  /** It says what it began with: only others have changed something, and theirs stays. */
  | 'untouched'
  /** Both have changed it, and both changes count. */
  | 'joined'
  /** All that was changed here is there already. */
  | 'arrived'
  /** Both have put something in the same place, or nobody knows what this text grew from. It becomes a copy. */
  | 'clashes'
  /** The same of a title. */
  | 'unknown'

export type Rule =
  // ---- the pane ----
  | 'pane.typed'
  | 'pane.named'
  /** The note has got another format, and the words that wait here move into the new text. */
  | 'pane.takesAlong'
  | 'pane.showsServer'
  /** The server has a newer text, but something here is still on its way. */
  | 'pane.keepsOwn'
  // ---- long notes, of which only changed blocks are sent ----
  | 'blocks.sent'
  | 'blocks.confirmed'
  /** The server's text is not the writer's yet: the rest follows. */
  | 'blocks.incomplete'
  /** The whole text goes instead. */
  | 'blocks.refused'
  // ---- one save ----
  | 'save.sent'
  /** With what others have changed meanwhile. */
  | 'save.sentJoined'
  | 'save.confirmed'
  /** The server lacks words of other windows that this text grew from, though it says the same version. */
  | 'save.aheadOfServer'
  /** Left to the queue. */
  | 'save.waits'
  /** The queue has newer words, which hold these. */
  | 'save.overtaken'
  // ---- the server has a newer version ----
  | `meet.${MeetingRule}`
  // ---- a text joins the queue ----
  | 'queue.joinsCreate'
  | 'queue.heldInConflict'
  /** It was written before the one that waits, on an older state of the note. */
  | 'queue.goesFirst'
  /** It goes on from the one that waits, and takes its place. */
  | 'queue.merged'
  /** It doesn't, and stands beside it. */
  | 'queue.added'
  // ---- and leaves it ----
  | 'queue.sent'
  | 'queue.delivered'
  /** Newer words have come to it meanwhile, and wait on. */
  | 'queue.typedOn'
  | 'queue.unanswered'
  | 'queue.refused'
  /** The note has another format: whoever writes in it brings the words along. */
  | 'queue.leftToPane'
  | 'queue.filed'
  // ---- drafts ----
  /** The server has a text that has grown from this one. */
  | 'draft.outgrown'
  /** It was written before a save left that has arrived. */
  | 'draft.typedBefore'
  | 'draft.takenOver'
  | 'draft.dropped'
  | 'draft.discarded'
  /** Its writer is asked. */
  | 'draft.offered'
  /** Its window is gone: it joins the queue. */
  | 'draft.queued'
  // ---- a note is opened while words wait ----
  | 'open.onQueued'
  | 'open.withWaiting'
  /** These words clash with others that wait, and are not shown. */
  | 'open.withoutClashing'
  /** With the words that wait in the note's document. */
  | 'open.withDocument'
  /** The server has a newer text, but something here has yet to get there. */
  | 'open.keepsOwn'
  /** Another window has taken the words that this one was to go on with. */
  | 'open.again'
  // ---- conflicts ----
  | 'conflict.filed'
  /** Typed on in a text that is in conflict. */
  | 'conflict.held'
  | 'conflict.outgrown'
  | 'conflict.same'
  | 'conflict.saysNothingNew'
  | 'conflict.copied'
  | 'conflict.restBrought'
  | 'copy.made'
  | 'copy.grows'
  // ---- notes that are written together ----
  | 'document.joined'
  | 'document.inStep'
  | 'document.bringsWords'
  | 'document.exchanged'
  | `document.left.${string}`
  | 'document.leftAsWhole'

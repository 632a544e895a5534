// Texts that belong to one screen only, looked up as `fixed.<area>.<key>`.
// Add yours to your area here and in ./zh-CN.ts, under the same key; areas stay in alphabetical order.
export const fixed = {
  editor: {},
  feedback: {},
  login: {},
  notes: {},
  offline: {},
  pane: {},
  shortcuts: {},
  tabs: {},
  tree: {
    rename: 'Rename',
  },
}

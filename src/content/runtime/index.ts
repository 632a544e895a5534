// All that is listed here comes with the page's first load: what only editors need, they import from its own file.
export {
  decideEditorRuntime,
  type EditorRuntimeDecision,
  type EditorRuntimeMode,
  type EditorRuntimeReason,
  formatDocumentSize,
  isFarBeyondMode,
} from './decideEditorRuntime'
export {
  escalateEditorRuntime,
  getEditorRuntimeDecision,
  getEditorRuntimeState,
  isEditorCapabilityEnabled,
  setEditorRuntimeDecision,
  startEditorRuntime,
  subscribeEditorRuntime,
} from './runtimeState'

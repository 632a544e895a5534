/*
 * Keeps a failure in the editor from taking down the rest of the app. An error thrown while the
 * children render is stored in the state, and `render` then draws the caller's fallback or the
 * built-in explanation in their place. The children come back when the error is cleared, either by
 * the retry callback or by a new `resetKey`. The explanation depends on the error message: an
 * outdated web view gets other advice than a note with damaged content.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import './texts'

interface EditorErrorBoundaryProps {
  children: ReactNode
  /** The open note's id. A new value clears the error and renders the editor again. */
  resetKey: string
  fallback?(error: Error, retry: () => void): ReactNode
}

interface EditorErrorBoundaryState {
  error: Error | null
  resetKey: string
}

/** Array methods that web views of old phones lack. */
const missingArrayMethod = /\.(findLast(Index)?|toSorted|toReversed)\s+is not a function/i

/** Shows an explanation and a retry button when the editor fails to render a note. */
export class EditorErrorBoundary extends Component<EditorErrorBoundaryProps, EditorErrorBoundaryState> {
  override state: EditorErrorBoundaryState = { error: null, resetKey: this.props.resetKey }

  /**
   * Any value can be thrown, while `render` needs an object that is truthy and has a message. A
   * thrown null, for example, becomes an error with the message "null".
   */
  static getDerivedStateFromError(error: unknown): Partial<EditorErrorBoundaryState> {
    return { error: error instanceof Error ? error : new Error(String(error)) }
  }

  /**
   * React calls this before every render, including the one that follows an error. The key is
   * therefore kept in the state and compared: clearing the error unconditionally would render the
   * broken children again at once.
   */
  static getDerivedStateFromProps({ resetKey }: EditorErrorBoundaryProps, state: EditorErrorBoundaryState) {
    return resetKey === state.resetKey ? null : { error: null, resetKey }
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo) {
    console.error('[EditorErrorBoundary] caught:', error, componentStack)
    if ('__lastDirtyDoc' in window) {
      console.error('[EditorErrorBoundary] window.__lastDirtyDoc 存在 —— 可在 console 直接查看脏 JSON')
    }
  }

  /**
   * An arrow function keeps `this` when it is passed on as a callback. If the cause is still
   * there, the children throw again and the explanation returns.
   */
  private readonly retry = () => this.setState({ error: null })

  override render() {
    const { error } = this.state
    if (!error) return this.props.children
    // A fallback that returns null or undefined counts as none, and the built-in explanation is
    // shown.
    return this.props.fallback?.(error, this.retry) ?? <EditorFailure error={error} onRetry={this.retry} />
  }
}

function EditorFailure({ error, onRetry }: { error: Error; onRetry(): void }) {
  const { t } = useTranslation()
  // A message such as "items.toSorted is not a function" points to the web view. Every other
  // message is treated as a problem with the content.
  const isOldWebView = missingArrayMethod.test(error.message)
  return (
    <div role="alert" className="flex flex-1 flex-col items-center justify-center gap-3 p-6 text-center">
      <span aria-hidden className="grid size-10 place-items-center rounded-full bg-danger-muted text-danger text-xl">
        !
      </span>
      <h2 className="font-semibold text-lg text-primary">{t('pane.crash.title')}</h2>
      <p className="max-w-md break-words text-tertiary">
        {t(isOldWebView ? 'pane.crash.oldWebView' : 'pane.crash.badContent')}
        <br />
        <code className="font-mono text-sm">{error.message}</code>
      </p>
      <Button variant="outline" onClick={onRetry}>
        {t('pane.crash.retry')}
      </Button>
      <p className="max-w-md text-quaternary text-sm">
        {isOldWebView ? t('pane.crash.oldWebViewHint') : <BadContentHint />}
      </p>
    </div>
  )
}

/**
 * The sentence is split into two texts so that the name of the variable can stand between them in
 * its own font, outside the translations.
 */
function BadContentHint() {
  const { t } = useTranslation()
  return (
    <>
      {t('pane.crash.badContentHintBefore')} <code className="font-mono">window.__lastDirtyDoc</code>{' '}
      {t('pane.crash.badContentHintAfter')}
    </>
  )
}

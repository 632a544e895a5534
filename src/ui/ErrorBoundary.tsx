import { TriangleAlert } from 'lucide-react'
import { Component, type ComponentType, type ErrorInfo, type ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from './Button'
import { EmptyState } from './EmptyState'

export interface ErrorFallbackProps {
  error: Error
  /** Draws the part anew. */
  onRetry(): void
}

interface ErrorBoundaryProps {
  children: ReactNode
  /** Another value draws the part anew after a failure. */
  resetKey?: string
  /** What stands in its place; without it a message with a way to try again. */
  Failed?: ComponentType<ErrorFallbackProps>
}

interface ErrorBoundaryState {
  error: Error | null
  resetKey: string | undefined
}

/** A part of the page that can't be drawn takes no other with it. Each page and each dialog stands in one. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, ErrorBoundaryState> {
  override state: ErrorBoundaryState = { error: null, resetKey: this.props.resetKey }

  static getDerivedStateFromError(error: unknown): Partial<ErrorBoundaryState> {
    return { error: error instanceof Error ? error : new Error(String(error)) }
  }

  static getDerivedStateFromProps({ resetKey }: ErrorBoundaryProps, state: ErrorBoundaryState) {
    return resetKey === state.resetKey ? null : { error: null, resetKey }
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo) {
    console.error('[ui] a part of the page failed:', error, componentStack)
  }

  private readonly retry = () => this.setState({ error: null })

  override render() {
    const { error } = this.state
    const { children, Failed = ErrorFallback } = this.props
    return error ? <Failed error={error} onRetry={this.retry} /> : children
  }
}

/** Says so, with a way to try again. */
export function ErrorFallback({ onRetry }: ErrorFallbackProps) {
  const { t } = useTranslation()
  return (
    <div className="grid min-w-0 flex-1 place-items-center text-tertiary">
      <EmptyState
        failed
        icon={<TriangleAlert />}
        title={t('app.partFailed.title')}
        description={t('app.partFailed.text')}
        action={<Button onClick={onRetry}>{t('app.partFailed.retry')}</Button>}
      />
    </div>
  )
}

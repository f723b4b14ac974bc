import { Component, type ReactNode } from 'react'

interface CrashGuardProps {
  /** Drawn in place of what can't be drawn. `tryAgain` draws that once more. */
  fallback: (error: unknown, tryAgain: () => void) => ReactNode
  children: ReactNode
}

/** Keeps the rest of the page when a part of it can't be drawn, for example after an update removed its code. */
export class CrashGuard extends Component<CrashGuardProps, { failure: { error: unknown } | null }> {
  override state = { failure: null as { error: unknown } | null }

  static getDerivedStateFromError(error: unknown) {
    return { failure: { error } }
  }

  override render() {
    const { failure } = this.state
    const { fallback, children } = this.props
    return failure ? fallback(failure.error, () => this.setState({ failure: null })) : children
  }
}

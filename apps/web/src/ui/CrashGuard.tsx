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

interface CrashNoteProps {
  text: string
  /** The button with which the person goes on. */
  label: string
  onPress: () => void
}

/** Stands in place of a page that can't be drawn. */
export function CrashNote({ text, label, onPress }: CrashNoteProps) {
  return (
    <div className="empty" role="alert">
      <b>This page can’t be shown</b>
      <p>{text}</p>
      <button type="button" className="button" onClick={onPress}>
        {label}
      </button>
    </div>
  )
}

import { Component, type ReactNode } from 'react'
import { StatusScreen } from '../screens/entry/index.ts'
import { explain } from './connection.ts'

interface CrashGuardProps {
  onReload: () => void
  children: ReactNode
}

/** Stands in for a part of the page that can't be drawn, such as a piece that a newer version has taken away. */
export class CrashGuard extends Component<CrashGuardProps, { subtitle: string }> {
  override state = { subtitle: '' }

  static getDerivedStateFromError(error: unknown) {
    return { subtitle: explain(error, () => 'Something went wrong on this page. Load it again to go on.') }
  }

  override render() {
    const { subtitle } = this.state
    if (!subtitle) return this.props.children
    const actions = [{ label: 'Load again', run: this.props.onReload }]
    return <StatusScreen title="Orvane Tavra" subtitle={subtitle} actions={actions} />
  }
}

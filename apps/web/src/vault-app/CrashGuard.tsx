import { Component, type ReactNode } from 'react'
import { StatusScreen } from '../screens/entry/index.ts'
import { explain } from './connection.ts'

interface CrashGuardProps {
  onReload: () => void
  children: ReactNode
}

/** Offers to load the page again when a part of it can't be drawn, for example after an update removed its code. */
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

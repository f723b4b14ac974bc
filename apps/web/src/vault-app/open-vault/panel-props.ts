import type { DisplayPreferences } from '../../lib/display-preferences.ts'
import type { App } from '../app.ts'
import type { AppState } from '../state.ts'
import type { VaultView } from './vault-view.ts'

/** What a panel, or the open item, is drawn from. */
export interface PanelProps {
  app: App
  state: AppState
  view: VaultView
  preferences: DisplayPreferences
}

/** The views of Shield. */
import type { ComponentType } from 'react'
import type { ShieldView, ViewProps } from './view-props.ts'

interface ViewRow {
  /** Read out when the keyboard arrives. */
  label: string
  /** The tab that is lit. */
  tab: ShieldView | null
  View: ComponentType<ViewProps>
}
const Todo = () => <p>…</p>

// biome-ignore format: a table reads by its columns
export const SHIELD_VIEWS: Record<ShieldView, ViewRow> = {
  status:   { label: 'Status',            tab: 'status',   View: Todo },
  turnon:   { label: 'Turn on Shield',    tab: null,       View: Todo },
  connect:  { label: 'Connect an AI app', tab: 'apps',     View: Todo },
  apps:     { label: 'Connected apps',    tab: 'apps',     View: Todo },
  passport: { label: 'Ticket',            tab: 'apps',     View: Todo },
  keys:     { label: 'API keys',          tab: 'keys',     View: Todo },
  activity: { label: 'Activity',          tab: 'activity', View: Todo },
  access:   { label: 'AI access',         tab: null,       View: Todo },
}

export const SHIELD_TABS: readonly { id: ShieldView; label: string }[] = [
  { id: 'status', label: 'Status' },
  { id: 'apps', label: 'Apps' },
  { id: 'keys', label: 'Keys' },
  { id: 'activity', label: 'Activity' },
]

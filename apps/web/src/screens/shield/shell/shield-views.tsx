/** The views of Shield. */
import type { ComponentType } from 'react'
import { ShieldAccessView } from '../access/ShieldAccessView.tsx'
import { ShieldActivityView } from '../activity/ShieldActivityView.tsx'
import { ConnectedAppsView } from '../apps/ConnectedAppsView.tsx'
import { TicketEditor } from '../apps/TicketEditor.tsx'
import { BrowserTab } from '../browser/BrowserTab.tsx'
import { CloudTab } from '../cloud/CloudTab.tsx'
import { ConnectAppFlow } from '../connect/ConnectAppFlow.tsx'
import { ApiKeysView } from '../keys/ApiKeysView.tsx'
import { ShieldIntroView } from '../status/ShieldIntroView.tsx'
import { ShieldStatusView } from '../status/ShieldStatusView.tsx'
import type { ShieldView, ViewProps } from './view-props.ts'

interface ViewRow {
  /** Read out when the keyboard arrives. */
  label: string
  /** The tab that is lit. */
  tab: ShieldView | null
  View: ComponentType<ViewProps>
  /** Without it, the view is always there. */
  isOffered?: (shield: Pick<ViewProps, 'data' | 'gateway'>) => boolean
}

// biome-ignore format: a table reads by its columns
export const SHIELD_VIEWS: Record<ShieldView, ViewRow> = {
  status:   { label: 'Status',            tab: 'status',   View: ShieldStatusView },
  turnon:   { label: 'Turn on Shield',    tab: null,       View: ShieldIntroView },
  connect:  { label: 'Connect an AI app', tab: 'apps',     View: ConnectAppFlow },
  apps:     { label: 'Connected apps',    tab: 'apps',     View: ConnectedAppsView },
  ticket:   { label: 'Ticket',            tab: 'apps',     View: TicketEditor },
  keys:     { label: 'API keys',          tab: 'keys',     View: ApiKeysView },
  activity: { label: 'Activity',          tab: 'activity', View: ShieldActivityView },
  access:   { label: 'AI access',         tab: null,       View: ShieldAccessView },
  cloud:    { label: 'Cloud',             tab: 'cloud',    View: CloudTab,   isOffered: hasCloudTickets },
  browser:  { label: 'Browser',           tab: 'browser',  View: BrowserTab, isOffered: hasAgentBrowser },
}

/** The others say which apps, keys and calls there are, so they need an answer of the desktop app. */
export const VIEWS_WITHOUT_ANSWER: readonly ShieldView[] = ['status', 'turnon', 'access']

export const SHIELD_TABS: readonly { id: ShieldView; label: string }[] = [
  { id: 'status', label: 'Status' },
  { id: 'apps', label: 'Apps' },
  { id: 'keys', label: 'Keys' },
  { id: 'activity', label: 'Activity' },
  { id: 'cloud', label: 'Cloud' },
  { id: 'browser', label: 'Browser' },
]

function hasCloudTickets({ data, gateway }: Pick<ViewProps, 'data' | 'gateway'>): boolean {
  return data.status?.cloudTickets === true && gateway.createCloudTicket !== undefined
}

/** The page has its methods only where the main process has the same switch on. */
function hasAgentBrowser({ data, gateway }: Pick<ViewProps, 'data' | 'gateway'>): boolean {
  return data.status?.agentBrowser === true && gateway.browserSessions !== undefined
}

/*
 * Shows one install of an agent: a header with its name and tabs, and below it the panel of the
 * open tab. The page holds the open tab and the state of the passport editor, and hands grants,
 * events and targets down to the panels. Loading and saving rules is left to usePassportEditor,
 * whose result feeds both the editor and the card beside it. An agent without an install has no
 * rules to edit and gets NoPassport in the editor's place.
 */
import type { AuditEventNow } from '@orvane-tavra/web-core/agent-console'
import type { AgentGrantView } from '@orvane-tavra/web-core/records'
import { type Ref, useId, useState } from 'react'
import { Labelled } from '../../../ui/Labelled.tsx'
import { openTabByKey } from '../../../ui/open-tab-by-key.ts'
import { AgentLogo } from '../identities/AgentLogo.tsx'
import { agentName } from '../identities/agent-names.ts'
import type { AgentInstall } from '../identities/agent-tokens.ts'
import type { AgentTargets } from '../targets/agent-targets.tsx'
import { ActivityList } from './ActivityList.tsx'
import { AgentConnections } from './AgentConnections.tsx'
import { AgentOverview } from './AgentOverview.tsx'
import { GrantExposures } from './GrantExposures.tsx'
import { NoPassport } from './NoPassport.tsx'
import { PassportCard, passportNumber } from './PassportCard.tsx'
import { PassportEditor } from './PassportEditor.tsx'
import { type PassportEditorOptions, usePassportEditor } from './use-passport-editor.ts'
import '../agents.css'
import './passports.css'

export interface AgentPageProps extends PassportEditorOptions {
  /**
   * Lets the caller move focus to the heading. Its tabIndex of -1 makes that possible without
   * adding a stop for the Tab key.
   */
  heading?: Ref<HTMLHeadingElement>
  /** The caller gives each install a page of its own by a `key`: nothing here is about two of them. */
  installs: readonly AgentInstall[]
  /**
   * Gets the `agentUid` of the chosen install. The page doesn't switch by itself; the caller has
   * to pass the new one in.
   */
  onPickInstall: (agentUid: string) => void
  /** Nobody knows which installs there are: the list of tokens has never been read. */
  connectionUnknown: boolean
  /**
   * Not read here but passed on with the other props, as is `onOpenShield`.
   */
  canConnect?: boolean
  /** Only those of this install. */
  grants: readonly AgentGrantView[]
  /** What the agent may do with them, in a word. Missing without any. */
  status?: string
  /** Only those of this install, the newest first. */
  events: readonly AuditEventNow[]
  targets: AgentTargets
  onOpenShield?: () => void
  onBack: () => void
}

/**
 * Also the order in which the tabs are drawn. A new name here needs a panel of its own below, or
 * its tab opens an empty one.
 */
const TABS = ['Overview', 'Passport', 'Connections', 'Activity'] as const
type Tab = (typeof TABS)[number]

/** One install of an agent: what it may do, the rules behind that, and what it did. */
export function AgentPage(props: AgentPageProps) {
  const { agentId, agentUid, installs, grants, events, targets, calls } = props
  // Starts anew for each install, because the caller's `key` makes it another page.
  const [tab, setTab] = useState<Tab>('Overview')
  // Called here and not in PassportEditor, which is only on the page while its tab is open.
  // Unsaved choices would otherwise be lost on a look at another tab. It also runs without an
  // install, since hooks can't be called conditionally.
  const editor = usePassportEditor(props)
  // A prefix for the ids below, so that the label finds its select and the open tab its panel.
  const id = useId()
  const name = agentName(agentId)
  return (
    <div className="agents agent-page">
      <header className="group">
        <button type="button" className="link-quiet" onClick={props.onBack}>
          <span aria-hidden="true">‹ Agents</span>
          <span className="unseen">Back to agent list</span>
        </button>
        <div className="line">
          <div className="who">
            <AgentLogo agentId={agentId} size="large" />
            <div>
              <h1 ref={props.heading} tabIndex={-1}>
                {name}
              </h1>{' '}
              {props.status && <span className="tag">{props.status}</span>}
              <p className="note">
                {name !== agentId && `${agentId} · `}Governed agent · owned by {calls.userId} ·{' '}
                {passportNumber(agentUid)}
              </p>
            </div>
          </div>
          {installs.length > 1 && (
            <Labelled id={`${id}install`} label="Install">
              <select
                className="input"
                id={`${id}install`}
                aria-label={`Which ${agentId} install`}
                value={agentUid ?? ''}
                onChange={(event) => props.onPickInstall(event.target.value)}
              >
                {installs.map((install) => (
                  <option key={install.agentUid} value={install.agentUid}>
                    {install.label}
                  </option>
                ))}
              </select>
            </Labelled>
          )}
        </div>
        <AgentPageTabs open={tab} panelId={`${id}panel`} onOpen={setTab} />
      </header>
      <div id={`${id}panel`} className="agent-panel" role="tabpanel" aria-label={tab}>
        {tab === 'Overview' && (
          <AgentOverview
            agentId={agentId}
            userId={calls.userId}
            grants={grants}
            events={events}
            targets={targets}
            onOpenActivity={() => setTab('Activity')}
          />
        )}
        {tab === 'Passport' && (
          <>
            {agentUid ? <PassportEditor {...props} editor={editor} /> : <NoPassport {...props} />}
            <aside className="group">
              <PassportCard
                agentId={agentId}
                agentUid={agentUid}
                title={name}
                note="Governed agent"
                facts={[
                  ['Holder', calls.userId],
                  ['Version', editor.latest ? `v${editor.latest.version}` : 'Not saved'],
                  ['Rules', editor.latest?.rows.length ?? 0],
                  ...(editor.latest ? [['Status', 'Rules saved'] as const] : []),
                  ['Visas', 'USE'],
                ]}
                hasMachineLine
              />
              <GrantExposures grants={grants} />
            </aside>
          </>
        )}
        {tab === 'Connections' && <AgentConnections agentId={agentId} grants={grants} targets={targets} />}
        {tab === 'Activity' && <ActivityList events={events} targets={targets} />}
      </div>
    </div>
  )
}

interface AgentPageTabsProps {
  open: Tab
  /**
   * Must be the id of the panel that the page draws.
   */
  panelId: string
  onOpen: (tab: Tab) => void
}

/**
 * Only the open tab can be reached with the Tab key; openTabByKey handles key presses for the
 * whole row. There is one panel, which belongs to the open tab, so the other tabs don't claim to
 * control it.
 */
function AgentPageTabs({ open, panelId, onOpen }: AgentPageTabsProps) {
  return (
    <div className="segments" role="tablist" aria-label="Agent page" onKeyDown={openTabByKey}>
      {TABS.map((tab) => (
        <button
          key={tab}
          type="button"
          role="tab"
          className="segment"
          aria-selected={tab === open}
          aria-controls={tab === open ? panelId : undefined}
          tabIndex={tab === open ? 0 : -1}
          onClick={() => onOpen(tab)}
        >
          {tab}
        </button>
      ))}
    </div>
  )
}

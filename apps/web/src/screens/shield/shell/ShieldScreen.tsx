/** Shield: AI apps on the computer use the owner's API keys, and the owner decides how much, sees every call and stops them. */
// Before the styles of Shield, which change some of these rules.
import '../../../questions.css'
import '../../agents/agents.css'
import '../shield.css'
import type { ShieldRequest } from '@orvane-tavra/desktop-bridge'
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { type ReactNode, useId, useLayoutEffect, useMemo, useState } from 'react'
import { Loading } from '../../../ui/Loading.tsx'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { AgentsNav, AgentsTabs } from '../../agents/console/AgentsNav.tsx'
import type { ShieldGateway } from '../model/shield-gateway.ts'
import { EMPTY_SHIELD_SNAPSHOT, type ShieldSnapshot, splitShieldSnapshot } from '../model/shield-snapshot.ts'
import { accessSummary } from '../pieces/access-summary.ts'
import { assignedVaultKeys } from '../pieces/vault-keys.ts'
import { ShieldRequestDialog } from '../request/ShieldRequestDialog.tsx'
import { AccessButton, AccessLabel } from './AccessButton.tsx'
import { ShieldErrorCallout } from './ShieldErrorCallout.tsx'
import { SHIELD_TABS, SHIELD_VIEWS, VIEWS_WITHOUT_ANSWER } from './shield-views.tsx'
import { useShield } from './use-shield.ts'
import { useShieldPlace } from './use-shield-place.ts'
import type { ShieldView, ViewProps } from './view-props.ts'

export interface ShieldScreenProps
  extends Partial<Pick<ViewProps, 'now' | 'keyFlows' | 'initialConnected' | 'onNotNow'>> {
  gateway: ShieldGateway
  items: readonly DecryptedItem[]
  /** The choice between the halves of the agents panel. */
  switcher?: ReactNode
  /** Leaves Shield for where the owner came from. */
  onBack?: () => void
  initialView?: ShieldView
  /** Shown from the start, so that nothing is read then. */
  initialData?: ShieldSnapshot
  initialRequest?: ShieldRequest
}

export function ShieldScreen(props: ShieldScreenProps) {
  const { gateway, items, switcher, onBack, initialView = 'status', initialRequest = null } = props
  const { snapshot, notice, report, refresh, run, now } = useShield(props)
  const place = useShieldPlace({
    initialView,
    onMove() {
      report({ type: 'dismiss' })
      // Whatever still is wrong is said again. Nothing else may be there to see.
      if (notice) void refresh()
    },
  })
  const [ticketId, setTicketId] = useState<string | null>(null)
  const [request, setRequest] = useState(initialRequest)
  const panelId = useId()
  const panel = useKeptFocus<HTMLDivElement>()

  const { view, go, open } = place
  const back = place.back ?? onBack
  const isTurnedOn = view !== 'turnon'

  const { local: data, cloud } = useMemo(() => splitShieldSnapshot(snapshot ?? EMPTY_SHIELD_SNAPSHOT), [snapshot])
  const isAnswered = snapshot?.available !== false
  const isOffered = (id: ShieldView) =>
    (isAnswered || VIEWS_WITHOUT_ANSWER.includes(id)) && (SHIELD_VIEWS[id].isOffered?.({ data, gateway }) ?? true)
  // Whatever is wrong, the owner can stop all apps. The other views would say that there is nothing.
  const isShown = isOffered(view) && (!snapshot?.status?.problem || view === 'access')
  const { label, tab, View } = SHIELD_VIEWS[view]
  const vaultKeys = useMemo(() => assignedVaultKeys(items, data), [items, data])
  const accessWord = snapshot && accessSummary(data).word
  const unlock = gateway.unlock && (() => void run(gateway.unlock!))

  // biome-ignore lint/correctness/useExhaustiveDependencies: each view begins at its top
  useLayoutEffect(() => {
    panel.ref.current!.parentElement!.scrollIntoView()
  }, [view])

  // A refusal pushes away or covers the button that was just pressed.
  useLayoutEffect(() => {
    if (notice?.kind === 'action') document.activeElement?.scrollIntoView({ block: 'nearest' })
  }, [notice])

  const viewProps: ViewProps = {
    ...{ data, cloud, now, gateway, items, go, run, report, unlock, ticketId, setTicketId, vaultKeys },
    allApps: snapshot?.apps ?? null,
    openTicket(id) {
      setTicketId(id)
      go('ticket')
    },
    openRequest: setRequest,
    keyFlows: props.keyFlows,
    onNotNow: props.onNotNow,
    initialConnected: props.initialConnected,
  }
  return (
    <div className="sections">
      <AgentsNav halfSwitch={switcher}>
        {isTurnedOn ? (
          <>
            <AccessButton word={accessWord} isOpen={view === 'access'} onOpen={() => go('access')} />
            <AgentsTabs
              name="Shield"
              tabs={SHIELD_TABS.filter(({ id }) => isOffered(id))}
              selected={isOffered(view) ? tab : null}
              panelId={panelId}
              onOpen={open}
            />
          </>
        ) : (
          <AccessLabel word={accessWord} />
        )}
      </AgentsNav>
      <div {...panel} id={panelId} className="stack agents guard" role="tabpanel" aria-label={label}>
        {back && (
          <button type="button" className="link-quiet back" onClick={back}>
            <span aria-hidden="true">‹</span> Back
          </button>
        )}
        {!isAnswered && (
          <p className="banner">
            {gateway.available ? (
              <span>
                <b>tavra can't show how Shield stands.</b> Quit Orvane Tavra and start it again.
              </span>
            ) : (
              <span>
                <b>Shield works in the desktop app.</b> The guide <code>docs/desktop.md</code> says how to start it and
                connect your AI apps there.
              </span>
            )}
          </p>
        )}
        {notice && <ShieldErrorCallout message={notice.message} view={view} unlock={unlock} onOpen={open} />}
        {snapshot ? isShown && <View {...viewProps} /> : !notice && <Loading />}
        {request && <ShieldRequestDialog {...{ request, now, gateway, run, go }} close={() => setRequest(null)} />}
      </div>
    </div>
  )
}

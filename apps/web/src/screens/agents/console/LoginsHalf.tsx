/** The half of the agents panel about logins: who has access, what waits for the owner, what happened, and the stop. */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import type { FlagForRotation } from '@orvane-tavra/web-core/agent-console'
import type { VaultRecord } from '@orvane-tavra/web-core/records'
import { useId, useMemo, useState } from 'react'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { CrashGuard, CrashNote } from '../../../ui/CrashGuard.tsx'
import { Loading } from '../../../ui/Loading.tsx'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { useToast } from '../../../ui/use-toast.ts'
import { useUnsaved } from '../../../ui/use-unsaved.ts'
import { LoadingAgents } from '../agent-list/AgentListSection.tsx'
import { ExposureContext } from '../exposure/ExposureLine.tsx'
import { GiveAccessForm } from '../give-access/GiveAccessForm.tsx'
import { useGiveAccess } from '../give-access/use-give-access.ts'
import { MachineNames } from '../identities/AgentName.tsx'
import { useMachineNames } from '../identities/use-machine-names.ts'
import { ALL_EVENTS } from '../log/audit-choices.ts'
import type { RequestDrafts } from '../questions/access-request.ts'
import { StopAllDialog } from '../stop-all/StopAllDialog.tsx'
import { useStopAll } from '../stop-all/use-stop-all.ts'
import { agentTargets } from '../targets/agent-targets.tsx'
import { AgentPlace } from './AgentPlace.tsx'
import { AgentsNav, type HalfProps } from './AgentsNav.tsx'
import { agentOverview } from './agent-overview.ts'
import { AGENT_SECTIONS, type SectionProps } from './agent-sections.tsx'
import { ConsoleEnd } from './ConsoleEnd.tsx'
import { ConsoleHeader } from './ConsoleHeader.tsx'
import { LoadError } from './LoadError.tsx'
import { LoginsTabs } from './LoginsTabs.tsx'
import { ServerSight } from './ServerSight.tsx'
import { UnsavedQuestion } from './UnsavedQuestion.tsx'
import { useAgentActions } from './use-agent-actions.ts'
import { useAgentData } from './use-agent-data.ts'
import { useConsolePlace } from './use-console-place.ts'
import { usePlaceInSight } from './use-place-in-sight.ts'

/** Said where a record from the server can't be shown. */
const STOP_WORKS = 'You can still stop all agents.'

export interface LoginsHalfProps extends HalfProps {
  calls: AgentCalls
  /** Whether the server has accounts. Only then agents have tokens. */
  accountsMode: boolean
  /** The vault is on this computer alone. */
  isLocal?: boolean
  items: readonly DecryptedItem[]
  deletedItemIds: readonly string[]
  personalVault: VaultRecord | null
  /** How many questions wait for the owner, as far as the vault around the console knows. */
  waitingQuestions: number
  requestDrafts: RequestDrafts
  onChanged: () => void
  /** Returns the items as the server has them now. */
  onRefreshItems: () => Promise<readonly DecryptedItem[]>
  onFlagForRotation: FlagForRotation
  onOpenItem: (itemId: string) => void
  /** Absent where no desktop app answers. */
  onOpenShield?: () => void
}

/**
 * Keeps the state that the sections share, so a section can be unmounted without losing it. The
 * hooks run in order of need: the open section decides when records are read, the records and
 * their clock give the overview, and the form to give access takes the active tokens from it.
 */
export function LoginsHalf(props: LoginsHalfProps) {
  const { calls, accountsMode, items, requestDrafts, onOpenItem, onOpenShield } = props
  const place = useConsolePlace()
  const toast = useToast()
  const { section } = place
  // A change of `section` starts a new read in here. The `load` that comes back is what actions,
  // decisions and the agent's page call after a change, so they all refresh the same `data`.
  const { data, tokens, limits, isLoaded, hasFailed, load, retry } = useAgentData({ ...props, section })
  // One clock judges both grants and tokens. It moves after each refresh of the tokens, and every
  // 30 seconds while the token list isn't empty.
  const { now } = tokens
  const { actions, error, setError } = useAgentActions({ load, showToast: toast.show })
  const stopAll = useStopAll({ ...props, data, isLoaded, load, showToast: toast.show, setError })
  // Depends on `now` too: a token that expires while the owner looks on drops out of the counts at
  // the next tick, without a new read.
  const overview = useMemo(() => ({ isLoaded, ...agentOverview(data, now) }), [isLoaded, data, now])
  const giveAccess = useGiveAccess({ ...props, activeTokens: overview.activeTokens, actions })
  // Kept here and not in the audit log, because the `key` on the section's `CrashGuard` unmounts a
  // section when another opens, and the choice would fall back to `ALL_EVENTS`.
  const [auditChoice, setAuditChoice] = useState(ALL_EVENTS)
  // Two places can hold unsaved input, and the surroundings hear of both as one flag. Moves within
  // the console look at `place.isUnsaved` alone.
  useUnsaved(giveAccess.isUnsaved || place.isUnsaved, props.onUnsavedChange)

  const targets = useMemo(() => agentTargets(items), [items])
  // This is a context value, memoised so that a render for another reason, such as a toast, passes
  // on the same object and doesn't render each reader of the context anew. It needs the memoised
  // `targets` above for that.
  const exposure = useMemo(() => ({ grants: data.grants, limits, targets }), [data.grants, limits, targets])
  const machineNames = useMachineNames(calls, data.audit)
  const inSight = usePlaceInSight(section, place.agent !== null)
  const panelId = useId()
  const panel = useKeptFocus<HTMLDivElement>()
  // Goes through `place.go`, so with unsaved changes on the agent's page it only raises the
  // question, and the page stays until the owner chooses to leave.
  const closeAgent = () => place.go({ agent: null })

  // The `!` holds because a section id gets into `place` through `agentSectionId`, which gives
  // only ids from `AGENT_SECTIONS`, through a tab made from that list, or as the fixed id
  // `access`.
  const { label, Section } = AGENT_SECTIONS.find(({ id }) => id === section)!
  const sectionProps: SectionProps = {
    ...{ calls, accountsMode, items, requestDrafts, targets, onOpenItem, onOpenShield },
    ...{ data, tokens, now, actions, load, auditChoice, toRotate: stopAll.toRotate },
    ...overview,
    // A section may send one field and the others stay. The updater form keeps two changes made
    // before the next render from overwriting each other.
    onChooseAudit: (changes) => setAuditChoice((last) => ({ ...last, ...changes })),
    onGiveAccess: giveAccess.open,
    onOpenAgent: (agentId, agentUid) => place.go({ agent: { agentId, agentUid } }),
    // Shows the message at once and lets the read go on behind it, unlike `actions.run`, which
    // shows its message after the read.
    onDecided(message) {
      toast.show(message)
      void load()
    },
    onError: setError,
  }

  const isAgentList = section === 'access'
  const Waiting = isAgentList ? LoadingAgents : Loading
  // Without the agents there is nothing to do in their list. The other sections show what was read before.
  const isErrorInPlace = hasFailed && (isAgentList || !isLoaded)

  // A failed read shows in one of two ways. On the audit log with records from before,
  // `isErrorInPlace` is false: the old records stay and `ConsoleEnd` gets `retry`. On the agent
  // list, or before a first read has succeeded, `LoadError` takes over the panel and `ConsoleEnd`
  // gets null, so the retry is offered in one place.
  return (
    <ExposureContext value={exposure}>
      <MachineNames value={machineNames}>
        <div {...inSight} className="sections">
          <AgentsNav halfSwitch={props.halfSwitch}>
            <LoginsTabs
              overview={overview}
              selected={section}
              panelId={panelId}
              onOpen={(section) => place.go({ section })}
            />
          </AgentsNav>
          <div className="stack agents">
            <ConsoleHeader
              giveAccess={isAgentList ? giveAccess : null}
              isFirstVisit={isAgentList && isLoaded && overview.agentIds.length === 0}
            />
            {props.isLocal && isAgentList && (
              <p className="banner">
                This vault is on this computer only. AI apps that run elsewhere, such as ChatGPT, can’t reach it.
              </p>
            )}
            <div {...panel} id={panelId} className="stack" role="tabpanel" aria-label={label}>
              {isErrorInPlace ? (
                <LoadError onRetry={retry} />
              ) : (
                <>
                  {isAgentList && giveAccess.isOpen && <GiveAccessForm giveAccess={giveAccess} />}
                  <CrashGuard
                    key={section}
                    fallback={(_error, tryAgain) => (
                      <CrashNote text={STOP_WORKS} label="Try again" onPress={() => void load().then(tryAgain)} />
                    )}
                  >
                    {isLoaded ? <Section {...sectionProps} /> : <Waiting />}
                  </CrashGuard>
                </>
              )}
            </div>
            <ServerSight />
            <ConsoleEnd
              toast={toast.text}
              onRetry={hasFailed && !isErrorInPlace ? retry : null}
              error={error}
              onDismiss={() => setError('')}
              onStopAll={() => {
                // Changes the section and leaves `agent` as it is. Coming from another tab with
                // nothing unsaved, this also starts a new read through `useAgentData`.
                place.go({ section: 'access' })
                stopAll.ask()
              }}
            />
          </div>
        </div>
        {place.agent && (
          <CrashGuard fallback={() => <CrashNote text={STOP_WORKS} label="Back to agent list" onPress={closeAgent} />}>
            <AgentPlace
              agent={place.agent}
              data={data}
              overview={overview}
              now={now}
              calls={calls}
              items={items}
              deletedItemIds={props.deletedItemIds}
              targets={targets}
              connectionUnknown={tokens.isUnknown}
              onPickInstall={(agentUid) => place.go({ agent: { ...place.agent!, agentUid } })}
              onSaved={load}
              onOpenShield={onOpenShield}
              onBack={closeAgent}
              onUnsavedChange={place.setUnsaved}
            />
          </CrashGuard>
        )}
        {stopAll.question && (
          <StopAllDialog
            question={stopAll.question}
            activeTokens={isLoaded && !tokens.isUnknown ? overview.activeTokens.length : null}
            hasShield={onOpenShield !== undefined}
            onCancel={stopAll.cancel}
            onConfirm={stopAll.confirm}
          />
        )}
        {place.isLeaving && <UnsavedQuestion onStay={place.stay} onLeave={place.leave} />}
      </MachineNames>
    </ExposureContext>
  )
}

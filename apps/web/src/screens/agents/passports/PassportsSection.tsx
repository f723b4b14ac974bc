/*
 * Lets the user pick an install and shows what it may reach, what that could cost and a passport
 * card that sums it up. The section only holds the picked key; the summary below asks the server
 * for the install's access, joins the answer with the active grants that belong to the install and
 * derives rows, scope and facts from the two. While there is no answer the rows come from the
 * grants alone and their modes may be unknown, in which case the card leaves its mode facts out.
 */
import type { PassportMode } from '@orvane-tavra/passport-spec'
import { itemCount } from '@orvane-tavra/tavra-ui'
import { useState } from 'react'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { useLongList } from '../../../ui/use-long-list.tsx'
import type { AgentData } from '../console/agent-data.ts'
import type { AgentOverview } from '../console/agent-overview.ts'
import type { AgentTokens } from '../console/use-agent-tokens.ts'
import { AgentLogo } from '../identities/AgentLogo.tsx'
import { agentName } from '../identities/agent-names.ts'
import type { AgentTargets } from '../targets/agent-targets.tsx'
import { accessLabel, EffectiveAccess } from './EffectiveAccess.tsx'
import { type EffectiveAccessRow, effectiveAccessRows } from './effective-access.ts'
import { GrantExposures } from './GrantExposures.tsx'
import { type AgentInstallRow, earliestExpiry, grantScopeSummary, grantsForAgent } from './installs.ts'
import { PassportCard, type PassportFact } from './PassportCard.tsx'
import { useInstallAccess } from './use-install-access.ts'
import './passports.css'

interface PassportsSectionProps extends Pick<AgentOverview, 'installs' | 'activeGrants'> {
  data: Pick<AgentData, 'grants' | 'bindings'>
  calls: AgentCalls
  targets: AgentTargets
  tokens: Pick<AgentTokens, 'isUnknown'>
  onOpenAgent: (agentId: string, agentUid?: string) => void
}

/** What each install may reach, as the server sees it. */
export function PassportsSection({ installs, ...props }: PassportsSectionProps) {
  // Holds the key and not the row, so that a list that was read again supplies the current row.
  const [picked, setPicked] = useState('')
  const { shown, showMore } = useLongList(installs)
  // The first install stands in until one is picked, and again when the picked one is no longer in
  // the list. Only an empty list leaves nothing to show.
  const install = installs.find(({ key }) => key === picked) ?? installs[0]
  if (!install) return <p className="empty">No agent passports yet. Give an agent access to issue one.</p>
  return (
    <>
      <div className="group">
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would be announced as part of a form */}
        <div className="chips" role="group" aria-label="Choose an agent">
          {shown.map(({ key, agent, label }) => (
            <button
              key={key}
              type="button"
              className="chip"
              aria-pressed={key === install.key}
              onClick={() => setPicked(key)}
            >
              <AgentLogo agentId={agent} size="small" />
              <span>
                {agentName(agent)}
                {label && (
                  <>
                    {' · '}
                    <q dir="auto">{label}</q>
                  </>
                )}
              </span>
            </button>
          ))}
        </div>
        {showMore}
      </div>
      <InstallSummary {...props} install={install} />
    </>
  )
}

interface InstallSummaryProps extends Omit<PassportsSectionProps, 'installs'> {
  install: AgentInstallRow
}

function InstallSummary({ install, data, calls, targets, activeGrants, tokens, onOpenAgent }: InstallSummaryProps) {
  const { agent, agentUid } = install
  // Takes the number of active grants instead of the array, so that a new array with the same
  // number doesn't send another request. A new data.grants array does, as does a grant that ends.
  const { access, hasFailed } = useInstallAccess(calls, agentUid, tokens.isUnknown, data.grants, activeGrants.length)
  const grants = grantsForAgent(activeGrants, agent, agentUid, data.bindings)
  // An install without an id has no passport, and its grants alone may then settle the mode: if
  // they all ask, the row says ask. After a failed request the last argument is true even without
  // an id, so the modes stay unknown instead of being taken from the grants.
  const rows = effectiveAccessRows(agent, grants, access, Boolean(agentUid) || hasFailed)
  // Null stands for the whole vault and must be told apart from a count, also from 0.
  const scope = grantScopeSummary(grants)
  const name = agentName(agent)
  // The order here is the order on the card. The mode facts in the middle may be none, two or
  // three lines. Visas names each operation once, in the order in which the grants first mention
  // it.
  const facts: PassportFact[] = [
    ['Holder', calls.userId],
    ['Reaches', scope === null ? 'Whole vault' : itemCount(scope)],
    ...modeFacts(rows, targets),
    ['Expires', earliestExpiry(grants)],
    ['Visas', [...new Set(grants.flatMap(({ operations }) => operations))].join(', ')],
  ]
  // The keys give the access list and the exposures a fresh start for another install, so that
  // state from the one before, such as how far a list was opened, isn't carried over.
  return (
    <>
      <EffectiveAccess
        key={install.key}
        rows={rows}
        targets={targets}
        isWholeVault={scope === null}
        hasFailed={hasFailed}
      />
      {grants.length > 0 && (
        <section className="group">
          <h2>Spending and limits</h2>
          <GrantExposures key={install.key} grants={grants} />
        </section>
      )}
      <PassportCard agentId={agent} agentUid={agentUid} title={name} facts={facts} />
      <div className="actions">
        <button type="button" className="button" onClick={() => onOpenAgent(agent, agentUid)}>
          Open {name}’s passport
        </button>
      </div>
    </>
  )
}

const MOST_NAMES = 10

/** Says nothing until the mode of every row is known. */
function modeFacts(rows: readonly EffectiveAccessRow[], targets: AgentTargets): PassportFact[] {
  // A single unknown row empties the whole result. Lists without that row would look complete and
  // leave out a target that the install may reach.
  if (rows.some(({ mode }) => mode === null)) return []
  const inMode = (mode: PassportMode) => {
    const found = rows.filter((row) => row.mode === mode)
    const names = found.slice(0, MOST_NAMES).map((row) => accessLabel(row, targets))
    // With 12 rows in a mode, ten are named and the text ends in "and 2 more"; with ten or fewer
    // nothing is added.
    const rest = found.length - names.length
    return `${names.join(', ')}${rest > 0 ? ` and ${rest} more` : ''}`
  }
  // No row in this mode gives an empty text, which drops the Never line below, while Allowed and
  // Ask first stay with a dash.
  const refused = inMode('never')
  return [
    ['Allowed', inMode('allowed') || '—'],
    ['Ask first', inMode('ask') || '—'],
    ...(refused ? [['Never', refused] as const] : []),
  ]
}

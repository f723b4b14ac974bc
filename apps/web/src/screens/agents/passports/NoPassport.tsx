/*
 * Takes the place of the passport rules with a sentence that says why there are none and, where
 * connecting would help, with the card for that. Both follow from the same two flags: a connection
 * that couldn't be loaded, or an agent that can't connect, leaves the sentence without the card.
 * The component keeps no state of its own and hands the calls and the Shield callback on to the
 * card.
 */
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { ConnectAgentCard } from '../connect/ConnectAgentCard.tsx'
import { agentName } from '../identities/agent-names.ts'

interface NoPassportProps {
  calls: AgentCalls
  agentId: string
  connectionUnknown: boolean
  canConnect?: boolean
  onOpenShield?: () => void
}

/** Stands where the rules would be while the agent has no install that they could be for. */
export function NoPassport({ calls, agentId, connectionUnknown, canConnect = true, onOpenShield }: NoPassportProps) {
  return (
    <div className="stack">
      <header>
        <div className="line">
          <h2>Passport rules</h2>
          <span className="tag">Not saved</span>
        </div>
        <p className="note">{whyNone(agentName(agentId), connectionUnknown, canConnect)}</p>
      </header>
      {canConnect && !connectionUnknown && (
        <ConnectAgentCard calls={calls} preset={agentId} onOpenShield={onOpenShield} />
      )}
    </div>
  )
}

function whyNone(name: string, connectionUnknown: boolean, canConnect: boolean): string {
  // This comes first because a failed load doesn't tell whether the agent is connected. With both
  // flags true the text asks for another try, and the card stays hidden as well.
  if (connectionUnknown) {
    return `We couldn’t load ${name}’s connection, so its passport rules can’t be shown. Grant details are on Overview. Try again from Tokens.`
  }
  if (canConnect) {
    return `Passport rules are set once ${name} is connected. Until then grant details are on Overview.`
  }
  return `${name} can’t connect to Orvane Tavra yet, so it has no passport to set. Its existing access is shown on Overview, read-only; you can revoke it from the Access map.`
}

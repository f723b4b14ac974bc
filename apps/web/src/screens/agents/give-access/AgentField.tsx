import { useId } from 'react'
import { Labelled } from '../../../ui/Labelled.tsx'
import { AGENT_LABELS, agentName } from '../agent-tables.ts'
import { AgentLogo } from '../identities/AgentLogo.tsx'
import { agentCanConnect } from '../identities/agent-presets.ts'
import type { GiveAccess } from './use-give-access.ts'

const suggestedPurpose = (name: string) => `Sign in to websites for me in ${name}`

/** The agents that people know by name, and a field for every other. */
export function AgentField({ giveAccess: { form, change, choice } }: { giveAccess: GiveAccess }) {
  const id = useId()

  function pick(agentId: string, name: string) {
    const isOwnPurpose = form.purpose !== '' && form.purpose !== suggestedPurpose(agentName(form.agentId))
    change({ agentId, purpose: isOwnPurpose ? form.purpose : suggestedPurpose(name) })
  }

  return (
    <Labelled id={id} label="Agent">
      <div className="group">
        <div className="chips">
          {AGENT_LABELS.filter(([agentId]) => agentCanConnect(agentId)).map(([agentId, name]) => (
            <button
              key={agentId}
              type="button"
              className="chip"
              aria-pressed={form.agentId === agentId}
              onClick={() => pick(agentId, name)}
            >
              <AgentLogo agentId={agentId} size="small" />
              {name}
            </button>
          ))}
        </div>
        <input
          id={id}
          className="input"
          placeholder="research-agent"
          required
          autoComplete="off"
          autoCapitalize="none"
          spellCheck={false}
          aria-describedby={`${id}note`}
          value={form.agentId}
          onChange={(event) => change({ agentId: event.target.value })}
        />
      </div>
      {form.agentId && !choice.canConnect && (
        <p className="error" role="alert">
          {agentName(choice.agentId)} can’t connect to Orvane Tavra yet, so it can’t be given access.
        </p>
      )}
      {form.agentId && choice.agentId !== form.agentId && (
        <p className="note" role="status">
          Saved as {choice.agentId ? <code>{choice.agentId}</code> : '…'}
        </p>
      )}
      <p className="note" id={`${id}note`}>
        Custom agents must be added with install-host and allowed in the extension popup.
      </p>
    </Labelled>
  )
}

/*
 * Lets the owner choose an agent by a chip or by typing its id. Both write to form.agentId, but
 * only a chip touches the purpose as well. Chips are limited to agents that can connect, while
 * anything can be typed, so the messages under the field explain why a typed agent is refused or
 * under which id it will be saved.
 */
import { useId } from 'react'
import { Labelled } from '../../../ui/Labelled.tsx'
import { TextInput } from '../../../ui/TextInput.tsx'
import { AgentLogo } from '../identities/AgentLogo.tsx'
import { AGENT_LABELS, agentName } from '../identities/agent-names.ts'
import { isAtProvider } from '../identities/agent-presets.ts'
import type { GiveAccess } from './use-give-access.ts'

/**
 * The same id has to give the same text each time, because pick recognises an earlier suggestion
 * by building it again.
 */
const suggestedPurpose = (agentId: string) => `Sign in to websites for me in ${agentName(agentId)}`

/** The agents that people know by name, and a field for every other. */
export function AgentField({ giveAccess: { form, change, canConnect, choice } }: { giveAccess: GiveAccess }) {
  const id = useId()

  function pick(agentId: string) {
    // form.agentId is still the former agent here. Going from ChatGPT to Gemini replaces "Sign in
    // to websites for me in ChatGPT", whereas "Book trains" matches no suggestion and stays.
    const isOwnPurpose = form.purpose !== '' && form.purpose !== suggestedPurpose(form.agentId)
    change({ agentId, purpose: isOwnPurpose ? form.purpose : suggestedPurpose(agentId) })
  }

  // form.agentId is the text as typed and choice.agentId the id that counts: "Research Agent!" is
  // shown as saved under research-agent, and "a!" yields no id, so "…" stands in its place.
  return (
    <Labelled id={id} label="Agent">
      <div className="group">
        <div className="chips">
          {AGENT_LABELS.filter(([agentId]) => canConnect(agentId)).map(([agentId]) => (
            <button
              key={agentId}
              type="button"
              className="chip"
              aria-pressed={form.agentId === agentId}
              onClick={() => pick(agentId)}
            >
              <AgentLogo agentId={agentId} size="small" />
              {agentName(agentId)}
            </button>
          ))}
        </div>
        <TextInput
          id={id}
          placeholder="research-agent"
          required
          aria-describedby={`${id}note`}
          value={form.agentId}
          onType={(agentId) => change({ agentId })}
        />
      </div>
      {form.agentId && !choice.canConnect && (
        <p className="error" role="alert">
          {agentName(choice.agentId)}{' '}
          {isAtProvider(choice.agentId)
            ? 'isn’t connected yet. Connect it first, then give it access.'
            : 'can’t connect to Orvane Tavra yet, so it can’t be given access.'}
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

/*
 * Guides the owner through connecting an agent, either one picked here or the one given as
 * `preset`. The outer component works out the address and which presets can connect at all, and
 * draws nothing if none is left. The inner one holds the pick and the copied state and chooses the
 * steps: a URL for hosted agents, a local command through Shield for the others. Hosted agents
 * keep their place when the server shuts them out, but get an explanation instead of the URL.
 */
import { type ReactNode, useState } from 'react'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'
import { AgentLogo } from '../identities/AgentLogo.tsx'
import { appName } from '../identities/agent-names.ts'
import { AGENT_PRESETS, type AgentPreset } from '../identities/agent-presets.ts'
import { type ShieldAvailability, shieldAvailability, shieldServerConfig } from './connect-command.ts'
import { useCopied } from './use-copied.ts'
import { useHostedAddress, useServersAddress } from './use-hosted-address.ts'

interface ConnectAgentCardProps {
  calls: Pick<AgentCalls, 'readMcpAddress'>
  /** The id of the one agent that this card is about. Without it, the owner picks one. */
  preset?: string
  /** Only where Shield's gateway for AI keys runs. */
  onOpenShield?: () => void
}

/** How an agent gets to the vault, step by step. Nothing is drawn where none can, or not this one. */
export function ConnectAgentCard({ calls, preset, onOpenShield }: ConnectAgentCardProps) {
  // Null here rules out all hosted agents, whatever address the server names.
  const ownAddress = useHostedAddress()
  // Null means that the server lets no hosted agent in. `address` then falls back to the own one,
  // so these agents stay in the choices and `isShut` can explain why they don't connect.
  const serversAddress = useServersAddress(calls)
  // The vault may have another address for agents than the one at which the owner has opened it.
  const address = ownAddress && (serversAddress ?? ownAddress)
  const shield = shieldAvailability({ keysLive: onOpenShield !== undefined })
  // Hosted agents need an address, the others a released Shield. Each kind can be missing without
  // the other.
  const choices = AGENT_PRESETS.filter(({ hosted }) => (hosted ? address !== null : shield.state === 'released'))
  // A preset that was filtered out is not replaced by another agent: `find` gives undefined and
  // the card disappears.
  const first = preset ? choices.find(({ id }) => id === preset) : choices[0]
  if (!first) return null
  // The address is the key, so a new one starts the steps afresh. Neither an old pick nor "Copied"
  // for the old address remains.
  return (
    <ConnectSteps
      key={address}
      first={first}
      choices={preset ? null : choices}
      address={address}
      shield={shield}
      isShut={serversAddress === null}
      onOpenShield={onOpenShield}
    />
  )
}

interface ConnectStepsProps extends Pick<ConnectAgentCardProps, 'onOpenShield'> {
  first: AgentPreset
  /** Null when there is nothing to pick. */
  choices: readonly AgentPreset[] | null
  /**
   * Null is possible when only agents that run through Shield are on offer.
   */
  address: string | null
  shield: ShieldAvailability
  /** The server lets no hosted agent in. */
  isShut: boolean
}

function ConnectSteps({ first, choices, address, shield, isShut, onOpenShield }: ConnectStepsProps) {
  // `first` counts only when the component mounts. Later changes of the prop don't move the pick
  // unless the key changes too.
  const [chosen, setChosen] = useState(first)
  const { isCopied, copy, reset } = useCopied()
  const { id, hosted } = chosen
  const name = appName(id)
  // Hosted agents have no command, so the URL steps and the command steps never appear together.
  const command = hosted ? null : shieldCommand()

  // Resets the copied state as well, because "Copied" and the status message would otherwise speak
  // for the newly picked agent.
  function pick(id: string) {
    setChosen(choices?.find((choice) => choice.id === id) ?? first)
    reset()
  }

  // Used for the URL and for the command. Both share one `isCopied`, which works because only one
  // such line is drawn at a time.
  const copyLine = (text: string, label: string) => (
    <div className="well line">
      <code>{text}</code>
      {/* Beside one agent's passport, saving that is the next thing to do. */}
      <button
        type="button"
        className={choices ? 'button button-main' : 'button'}
        aria-label={label}
        onClick={() => void copy(text)}
      >
        {isCopied ? 'Copied' : 'Copy'}
      </button>
    </div>
  )

  return (
    <section className="card">
      <header>
        <p className="eyebrow">Set up once</p>
        <div className="line">
          <h2>{choices ? 'Connect an agent' : `Connect ${name} first`}</h2>
          <span className="tag">{hosted ? (isShut ? 'Not turned on' : 'Paste one URL') : shield.status}</span>
        </div>
      </header>
      <ol className="steps">
        {choices && (
          <Step title="Pick your agent">
            <ChoiceGroup
              label="Agent to connect"
              look="chips"
              value={chosen.id}
              onPick={pick}
              options={choices.map(({ id }) => ({
                value: id,
                name: appName(id),
                label: (
                  <>
                    <AgentLogo agentId={id} size="small" />
                    {appName(id)}
                  </>
                ),
              }))}
            />
          </Step>
        )}
        {hosted && isShut && (
          <Step title={`${name} can’t reach your vault yet`}>
            <p className="note">
              Your vault’s server doesn’t let AI apps in. Whoever runs it can turn that on, as its guide{' '}
              <code>docs/connect-an-ai-app.md</code> says. Then an address for {name} stands here.
            </p>
          </Step>
        )}
        {hosted && !isShut && address && (
          <>
            <Step title={`Paste this URL in ${name}`}>
              <p className="note">Add a custom MCP connector in {name} and paste this URL.</p>
              {copyLine(address, `Copy ${name} MCP URL`)}
            </Step>
            <Step title="Sign in and connect">
              <p className="note">
                Sign in to Orvane Tavra, choose <b>{name}</b> as the app, then <b>Connect</b>. It will ask you each time
                before it uses a password. Keep the extension unlocked with <b>AI access</b> on when you want it to
                fill.
              </p>
            </Step>
          </>
        )}
        {!hosted && (
          <Step title={shield.title}>
            <p className="note">{shield.summary}</p>
            <ShieldAction action={shield.action} onOpenShield={onOpenShield} />
          </Step>
        )}
        {command && (
          <>
            <Step title={`Connect ${name}`}>
              <p className="note">
                Add a local MCP server in {name} that runs this command. No token or password is involved.
              </p>
              {copyLine(command, `Copy ${name} Shield command`)}
            </Step>
            <Step title="Approve each use">
              <p className="note">
                Open the Orvane Tavra extension and unlock your vault. Shield asks you in the browser before {name} uses
                a login, every time.
              </p>
            </Step>
          </>
        )}
      </ol>
      <p className="unseen" role="status">
        {isCopied && `${name} connection command copied.`}
      </p>
    </section>
  )
}

/**
 * An item of the ordered list, so it belongs directly inside `ol`.
 */
function Step({ title, children }: { title: string; children: ReactNode }) {
  return (
    <li>
      <h3>{title}</h3>
      {children}
    </li>
  )
}

/**
 * An action with `href` becomes a link, one without it a button that calls `onOpenShield`. With no
 * action the step has only its text.
 */
function ShieldAction({ action, onOpenShield }: Pick<ShieldAvailability, 'action'> & { onOpenShield?: () => void }) {
  if (!action) return null
  if ('href' in action) {
    return (
      <a className="button" href={action.href}>
        {action.label}
      </a>
    )
  }
  return (
    <button type="button" className="button" onClick={onOpenShield}>
      {action.label}
    </button>
  )
}

/**
 * Puts the program in quotes so that a path with spaces stays one word. The arguments are joined
 * as they are: `node` with `a.js` and `--b` gives `"node" a.js --b`. Without a server config there
 * is no command, and its steps are left out.
 */
function shieldCommand(): string | null {
  const server = shieldServerConfig()
  return server && [`"${server.command}"`, ...server.args].join(' ')
}

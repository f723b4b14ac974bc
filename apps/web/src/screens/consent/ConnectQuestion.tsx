/*
 * Draws the question that the owner answers before a client gets connected: who asks, where the
 * answer goes, which app it is, what the connection would get, and the two buttons. The choice,
 * the running answer, the error and both actions come in as props from the hook behind the page.
 * Picking an app looks its earlier access up in the question that is already loaded, so a pick
 * itself reads nothing from the server. Connect needs three things at once: no answer on its way,
 * a chosen app from the client's own list, and enough time to look.
 */
import { BrandTile } from '@orvane-tavra/tavra-ui'
import type { ReactNode } from 'react'
import { ChoiceGroup } from '../../ui/ChoiceGroup.tsx'
import { useKeptFocus } from '../../ui/use-kept-focus.ts'
import { useTimeToLook } from '../../ui/use-time-to-look.ts'
import { AccountLimitNote } from '../agents/exposure/ExposureLine.tsx'
import { AgentLogo } from '../agents/identities/AgentLogo.tsx'
import { SiteName } from '../agents/targets/SiteName.tsx'
import type { AskingClient } from './consent-calls.ts'
import { SharedAccessNotes } from './SharedAccessNotes.tsx'
import type { Decision, Question } from './use-consent.ts'

interface ConnectQuestionProps {
  question: Question
  /** What the client calls itself. */
  name: string
  shortName: ReactNode
  /**
   * Null while nothing is chosen. An id that isn't in `client.agents` counts as no choice either.
   */
  agentId: string | null
  setAgentId: (agentId: string) => void
  /**
   * The answer on its way. It disables both buttons, so that a second answer can't start, but
   * marks only its own button as busy.
   */
  busy: Decision | null
  /**
   * Empty when there is no error. The hint to choose an app takes its place then, if nothing is
   * chosen.
   */
  error: string
  /**
   * May come back with the same question and an error instead of an answer, when the access it
   * finds has grown meanwhile.
   */
  connect: () => void
  cancel: () => void
}

/**
 * Used twice: as the visible label, which is hidden from screen readers, and as the accessible
 * label of the choices. One constant keeps the two alike.
 */
const WHICH_APP = 'Which app is this?'

export function ConnectQuestion(props: ConnectQuestionProps) {
  const { question, name, shortName, agentId, setAgentId, busy, error, connect, cancel } = props
  const { client, earlierAccess, limits } = question
  // Holds back Connect but not Cancel: refusing needs no reading. It turns false again when the
  // window gets the focus back.
  const hadTimeToLook = useTimeToLook()
  // Both buttons are disabled while an answer runs, which can cost the pressed one its focus.
  // After a failure the focus has to be on Connect again.
  const answers = useKeptFocus<HTMLDivElement>()
  const chosen = client.agents.find(({ id }) => id === agentId)
  return (
    <>
      <div className="ask">
        <AgentLogo agentId="" />
        <span className="claim">
          <b>
            <q dir="auto">{name}</q>
          </b>{' '}
          <small>(unverified client name)</small>
        </span>
        <span className="ask-wants"> wants to use your Orvane Tavra.</span>
        <Destination {...client} />
      </div>
      {client.loopback && (
        <p className="banner banner-warn">
          <span>
            This app returns only to this device (a loopback address). Connect only if you started this connection on
            this computer.
          </span>
        </p>
      )}

      <div className="group">
        <div className="field">
          <p className="label" aria-hidden="true">
            {WHICH_APP}
          </p>
          <ChoiceGroup
            label={WHICH_APP}
            look="chips"
            options={client.agents.map((agent) => ({
              value: agent.id,
              name: agent.name,
              label: (
                <>
                  <AgentLogo agentId={agent.id} size="small" />
                  {agent.name}
                </>
              ),
            }))}
            value={agentId}
            onPick={setAgentId}
          />
        </div>
        <div className="group" role="status">
          {chosen && <SharedAccessNotes agent={chosen} earlier={earlierAccess?.get(chosen.id)} />}
        </div>
      </div>

      <ul>
        <li>
          <i className="pixel" />
          List the logins you have explicitly allowed.
        </li>
        <li>
          <i className="pixel" />
          Ask Orvane Tavra to fill one of those logins.
        </li>
      </ul>
      <p className="note">
        It cannot see, copy or download your passwords. Fills happen only through the Orvane Tavra extension in your
        browser. This app will ask you each time before it uses a password.
      </p>
      <AccountLimitNote limits={limits} />

      {/* In sight, however much there is to read above it. */}
      <div className="group form-end">
        <div className="form-messages">
          {error && (
            <p className="error" role="alert">
              {error}
            </p>
          )}
          {!error && !chosen && <p>Choose which app this is before you connect it.</p>}
        </div>
        <div className="answers" {...answers}>
          <button
            type="button"
            className="button"
            disabled={busy !== null}
            aria-busy={busy === 'deny'}
            onClick={cancel}
          >
            Cancel
          </button>
          <button
            type="button"
            className="button"
            disabled={busy !== null || !chosen || !hadTimeToLook}
            aria-busy={busy === 'approve'}
            onClick={connect}
          >
            {busy === 'approve' ? 'Connecting…' : <span>Connect {shortName}</span>}
          </button>
        </div>
      </div>
    </>
  )
}

/** Where the browser brings the answer. That alone tells apps of the same name apart. */
function Destination({ redirectHost, loopback }: AskingClient) {
  // A loopback address such as localhost:33418 has no registered name to emphasise, so it is shown
  // whole and without a brand tile.
  if (loopback) {
    return (
      <>
        <AgentLogo agentId="" />
        <span>
          <small>Local callback address (not verified):</small> <b>{redirectHost}</b>
        </span>
      </>
    )
  }
  // The lookahead splits before the colon and keeps it with the port:
  // "claude.ai.evil.example:8443" gives "claude.ai.evil.example" and ":8443". Without a port there
  // is one part, and React renders the undefined `port` as nothing.
  const [host = '', port] = redirectHost.split(/(?=:\d+$)/)
  return (
    <>
      <BrandTile payload={{ type: 'login', url: `https://${redirectHost}` }} />
      <span>
        <small>Verified redirect host:</small>{' '}
        <b>
          <SiteName host={host} />
          {port}
        </b>
      </span>
    </>
  )
}

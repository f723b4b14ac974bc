import { BrandTile } from '@orvane-tavra/tavra-ui'
import { ExposureLine } from '../exposure/ExposureLine.tsx'
import { hasAccess } from '../grants/grant-state.ts'
import { agentInstalls, credentialStatus } from '../identities/agent-tokens.ts'
import type { AgentTargets } from '../targets/agent-targets.tsx'
import { SiteName } from '../targets/SiteName.tsx'
import { Answers } from './Answers.tsx'
import { Ask } from './Ask.tsx'
import { requestExpiryText } from './access-request.ts'
import { Claim } from './Claim.tsx'
import { LoginChoice } from './LoginChoice.tsx'
import type { QuestionData } from './QuestionCard.tsx'
import { RequestTerms } from './RequestTerms.tsx'
import { type AccessRequestOptions, useAccessRequest } from './use-access-request.ts'

interface AccessRequestCardProps extends AccessRequestOptions {
  data: QuestionData
  targets: AgentTargets
  /** The address of the page names this request. */
  focus?: boolean
}

/** A hosted agent asks for the use of one login on one site. The owner shapes the access that a yes gives. */
export function AccessRequestCard({ data, targets, focus = false, ...asked }: AccessRequestCardProps) {
  const { request } = asked
  const { agentId, host, site, expiresAt } = request
  const answer = useAccessRequest(asked)
  const { logins, login, obstacle, asksForLogin, change, terms, sending, error, isTooSoon, approve, deny } = answer
  const Heading = focus ? 'h2' : 'h3'
  const isBusy = sending !== null
  const target = login && ({ type: 'item', id: login.id } as const)
  const activeTokens = data.tokens.filter((token) => credentialStatus(token, Date.now()) === 'active')
  // The request doesn't say which install asks, and the access of one is nothing to another.
  const isOnlyInstall = agentInstalls(activeTokens, agentId).length < 2
  const isGivenAgain = target && isOnlyInstall && hasAccess(data.grants, { agentId, target }, targets, Date.now())
  return (
    <form
      className={focus ? 'card question card-focused' : 'card question'}
      aria-busy={isBusy}
      // A field that the browser refuses may be folded away, and nothing would happen at all.
      noValidate
      onSubmit={(event) => {
        event.preventDefault()
        void approve()
      }}
    >
      <header className="line">
        <Heading>Access request</Heading>
        <time className="note" dateTime={expiresAt}>
          {requestExpiryText(request, Date.now())}
        </time>
      </header>
      <Ask
        agentId={agentId}
        wants="wants to use a login on"
        // The picture is the site's own: a login's would make a lookalike seem familiar.
        tile={<BrandTile payload={{ type: 'login', url: site }} />}
      >
        <b>
          <SiteName host={host} />
        </b>{' '}
        {target && !asksForLogin && <small>Login: {targets.label(target)}</small>}
      </Ask>
      <Claim purpose={request.purpose} />
      <p className="note">
        It can only use the login. It never sees the password.{' '}
        {isGivenAgain && <b>This agent already has access to this login.</b>}
      </p>
      {asksForLogin && (
        <LoginChoice logins={logins} value={login?.id ?? ''} onPick={(loginId) => change({ loginId })} />
      )}
      {/* The login has to be chosen anew first. Where that is done in the form, the form stays. */}
      {(!obstacle || !asksForLogin) && <RequestTerms {...answer} />}
      {obstacle ? (
        <p className="error" role="alert">
          <span>{obstacle}</span>
        </p>
      ) : (
        terms && <ExposureLine grant={{ ...terms, target }} />
      )}
      <Answers who={agentId} sending={sending} error={error} isTooSoon={isTooSoon} onDeny={deny}>
        <button
          type="submit"
          className="button"
          aria-label={`Give ${agentId} access`}
          disabled={isBusy || !login || obstacle !== ''}
        >
          {sending === 'approve' ? 'Giving access…' : 'Give access'}
        </button>
      </Answers>
    </form>
  )
}

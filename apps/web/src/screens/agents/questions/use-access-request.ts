import type { DecryptedItem } from '@orvane-tavra/web-core'
import type { AgentAccessRequest } from '@orvane-tavra/web-core/records'
import { useMemo, useState } from 'react'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { readLimits, termsOf } from '../grants/grant-terms.ts'
import { passportRefusal } from '../grants/passport-refusal.ts'
import {
  defaultGrantDraft,
  type GrantDraft,
  grantFromAccessRequest,
  loginCandidates,
  type RequestDrafts,
  termsProblem,
  whyNeverFilled,
} from './access-request.ts'
import { type QuestionPlace, useAnswer } from './use-answer.ts'

export type RequestOutcome = 'approved' | 'denied'

export interface AccessRequestOptions extends QuestionPlace {
  request: AgentAccessRequest
  items: readonly DecryptedItem[]
  calls: Pick<
    AgentCalls,
    'userId' | 'approveAgentAccessRequest' | 'denyAgentAccessRequest' | 'listAgentGrantsWithBindings'
  >
  /** Outlives the question: the owner may look at something else before they answer. */
  drafts: RequestDrafts
  /** `refusal` says what still keeps the agent from using what it was given. */
  onDecided: (outcome: RequestOutcome, request: AgentAccessRequest, refusal: string) => void
}

/** The owner's answer to an agent that asks for access, and the grant that a yes would make. */
export function useAccessRequest({ request, items, calls, drafts, onDecided, ...place }: AccessRequestOptions) {
  const { host } = request
  const logins = useMemo(() => loginCandidates(items, { host }), [items, host])
  const [draft, setDraft] = useState(() => drafts.get(request.id) ?? defaultGrantDraft(request, logins))
  const { sending, error, isTooSoon, send, showError } = useAnswer(place)

  // The chosen login may have been deleted meanwhile.
  const login = logins.find(({ id }) => id === draft.loginId)
  const obstacle = login ? whyNeverFilled(login, request) : ''
  // Where nothing fits by itself, the choice stands in sight, and stays there when it is made.
  const [asksForLogin] = useState(!login || obstacle !== '')

  function change(changes: Partial<GrantDraft>) {
    const changed = { ...draft, ...changes }
    drafts.set(request.id, changed)
    setDraft(changed)
  }

  function finish(outcome: RequestOutcome, refusal: string) {
    drafts.delete(request.id)
    onDecided(outcome, request, refusal)
  }

  function approve() {
    const { record, error: lacking } = grantFromAccessRequest(
      request,
      { ...draft, loginId: login?.id ?? '' },
      calls.userId,
    )
    if (!record) return showError(lacking)
    return send(
      'approve',
      async () => {
        await calls.approveAgentAccessRequest(request.id, record)
        return passportRefusal(calls, record.id)
      },
      (refusal) => finish('approved', refusal),
    )
  }

  const deny = () =>
    send(
      'deny',
      () => calls.denyAgentAccessRequest(request.id),
      () => finish('denied', ''),
    )

  const typed = readLimits(draft)
  return {
    request,
    logins,
    login,
    obstacle,
    asksForLogin,
    draft,
    change,
    /** Null while something in the form is wrong. */
    terms: termsProblem(draft, typed, host) ? null : termsOf(draft, typed.limits, Date.now()),
    sending,
    error,
    isTooSoon,
    approve,
    deny,
  }
}

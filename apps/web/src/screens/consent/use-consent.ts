import type { AccountGrantLimits } from '@orvane-tavra/web-core/records'
import { useEffect, useState } from 'react'
import { messageOf, refusalOf } from '../../lib/agent-calls.ts'
import { inTime, SOON_MS } from '../../lib/in-time.ts'
import { CONSENT_PATH, clearPendingConsent } from '../../lib/pending-consent.ts'
import type { AskingClient, ConsentAnswer, ConsentCalls, ConsentRequest } from './consent-calls.ts'
import { type EarlierAccess, readEarlierAccess } from './earlier-access.ts'

/** Everything that the owner decides by. It is shown at once, so that nothing moves under the pointer later. */
export interface Question {
  client: AskingClient
  /** Null when it couldn't be read. */
  earlierAccess: ReadonlyMap<string, EarlierAccess> | null
  limits: AccountGrantLimits | null
}

export type Decision = 'approve' | 'deny'

type Stage =
  | { view: 'loading' }
  /** The server didn't say who asks. The owner can try again, or refuse. */
  | { view: 'unknown-client' }
  | { view: 'question'; question: Question }
  | { view: 'finished'; decision: Decision }
  | { view: 'invalid' }

export interface ConsentOptions {
  search?: string
  leaveFor?: (address: string) => void
}

/** With these the server says that nobody can answer this request. */
const FINAL_REFUSALS: ReadonlySet<unknown> = new Set([400, 401, 404])

export function useConsent(calls: ConsentCalls, { search = location.search, leaveFor = leave }: ConsentOptions = {}) {
  const [request] = useState<ConsentRequest>(() => Object.fromEntries(new URLSearchParams(search)))
  const [stage, setStage] = useState<Stage>({ view: 'loading' })
  const [agentId, setAgentId] = useState<string | null>(null)
  const [busy, setBusy] = useState<Decision | null>(null)
  const [error, setError] = useState('')

  function fail(failure: unknown, fallback: string) {
    setError(messageOf(failure, fallback))
    if (!FINAL_REFUSALS.has(refusalOf(failure).status)) return
    clearPendingConsent()
    setStage({ view: 'invalid' })
  }

  const isLoading = stage.view === 'loading'
  // biome-ignore lint/correctness/useExhaustiveDependencies: the calls and the request stay the same
  useEffect(() => {
    if (!isLoading) return
    let isLeft = false
    readQuestion(calls, request).then(
      (question) => {
        if (isLeft) return
        setAgentId(preselectedAgent(question))
        setStage({ view: 'question', question })
      },
      (failure) => {
        if (isLeft) return
        setStage({ view: 'unknown-client' })
        fail(failure, 'This connection request is invalid')
      },
    )
    return () => {
      isLeft = true
    }
  }, [isLoading])

  const isFinished = stage.view === 'finished'
  useEffect(() => {
    if (!isFinished) return
    // The page is still there when the browser has handed the answer to another program. The next unlock opens the vault.
    return () => {
      if (location.pathname === CONSENT_PATH) history.replaceState(null, '', '/')
    }
  }, [isFinished])

  async function answer(decision: Decision, send: () => Promise<ConsentAnswer>) {
    setBusy(decision)
    setError('')
    try {
      const address = webAddress((await send()).redirectTo)
      clearPendingConsent()
      setStage({ view: 'finished', decision })
      leaveFor(address)
    } catch (failure) {
      fail(failure, NOT_CONNECTED)
    }
    setBusy(null)
  }

  /** The page may have been open for long, and the agent may have got access in another tab. */
  async function connect(question: Question, chosen: string) {
    setBusy('approve')
    setError('')
    const earlierAccess = await readAccess(calls, question.client)
    const hadNone = question.earlierAccess?.get(chosen)?.isShared === false
    const hasNone = earlierAccess?.get(chosen)?.isShared === false
    if (hasNone || !hadNone) return answer('approve', () => calls.approve(request, chosen))
    setStage({ view: 'question', question: { ...question, earlierAccess } })
    setError('This agent may have got access meanwhile. Read what this connection would get before you connect it.')
    setBusy(null)
  }

  return {
    stage,
    agentId,
    setAgentId,
    busy,
    error,
    connect: () => void (agentId && stage.view === 'question' && connect(stage.question, agentId)),
    cancel: () => void answer('deny', () => calls.deny(request)),
    tryAgain() {
      setError('')
      setStage({ view: 'loading' })
    },
  }
}

const NOT_CONNECTED = 'Could not connect this client'

/** Back doesn't return to this page: the request is spent. */
function leave(address: string) {
  location.replace(address)
}

/** An address of another kind could run a script in the open vault. */
function webAddress(address: unknown): string {
  const url = typeof address === 'string' ? URL.parse(address) : null
  if (url?.protocol !== 'https:' && url?.protocol !== 'http:') throw new Error(NOT_CONNECTED)
  return url.href
}

async function readQuestion(calls: ConsentCalls, request: ConsentRequest): Promise<Question> {
  const limits = inTime(calls.getAccountGrantLimits(), SOON_MS).catch(() => null)
  const client = await calls.describeClient(request)
  const earlierAccess = await readAccess(calls, client)
  return { client, earlierAccess, limits: await limits }
}

/** Returns null when it can't be read. */
function readAccess(calls: ConsentCalls, { agents }: AskingClient) {
  const agentIds = agents.map(({ id }) => id)
  return inTime(readEarlierAccess(calls, agentIds), SOON_MS).catch(() => null)
}

/** Anybody can call their client "Claude". So its name chooses an agent only if that brings the client nothing. */
function preselectedAgent({ client, earlierAccess }: Question): string | null {
  const { suggestedAgentId } = client
  return suggestedAgentId && earlierAccess?.get(suggestedAgentId)?.hasAccess === false ? suggestedAgentId : null
}

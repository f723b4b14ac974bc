/*
 * Runs sendCredentialsFinish against a scripted fetch and checks both what the caller gets and
 * what was sent. Each test gives serverThat a list of outcomes, one per request, and finish fills
 * in the remaining options, with no pause between attempts unless a test asks for one. The
 * recorded bodies then show how many attempts were made and that the text never changed between
 * them.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { AccountError } from './account-error.ts'
import { sendCredentialsFinish } from './credentials-finish.ts'

const keyBundle = { kind: 'userKeyBundle', revision: 2 }
const retry = {
  idempotencyKey: 'b1946ac9-2492-4d23-8b1c-3f1d5e0c7a11',
  body: JSON.stringify({ keyBundle, ifRevision: 1 }),
}
const saved = { record: keyBundle, syncSeq: 7 }

/**
 * 'lost' makes fetch reject as a dropped connection does; a tuple becomes an HTTP answer, with {}
 * as its JSON when none is given.
 */
type Outcome = 'lost' | [status: number, answer?: unknown]

/** A server that answers each request with the next of `outcomes`, and keeps the bodies that reached it. */
function serverThat(outcomes: Outcome[]) {
  const bodies: (string | undefined)[] = []
  const fetch = async (_url: string, init: { body?: string }) => {
    bodies.push(init.body)
    // The body is already recorded here, so the first request reads outcomes[0]. A request beyond
    // the end of the list counts as lost.
    const outcome = outcomes[bodies.length - 1]
    if (!outcome || outcome === 'lost') throw new TypeError('Failed to fetch')
    return Response.json(outcome[1] ?? {}, { status: outcome[0] })
  }
  return { server: { baseUrl: '', fetch }, bodies }
}

function finish(server: ReturnType<typeof serverThat>['server'], options = {}) {
  // The options come last so that they win, even an explicit `retry: undefined`, which the test of
  // broken retries relies on.
  return sendCredentialsFinish(server, { token: 'bearer', retry, retryDelayMs: 0, isOutcomeOpen: false, ...options })
}

afterEach(() => vi.useRealTimers())

describe('the last request of a credential change', () => {
  // An answer counts only if its record has the same JSON text as the sent key bundle and its
  // syncSeq is above 0. So a record without `kind`, or a syncSeq of 0, leads to another attempt
  // despite the status 200.
  it.each<[string, Outcome[], object]>([
    ['the first answer', [[200, saved]], saved],
    ['a replay after a lost answer', ['lost', [200, { ...saved, replayed: true }]], { ...saved, replayed: true }],
    [
      'a later answer that names the sent key bundle',
      [
        [200, { ...saved, record: { revision: 2 } }],
        [200, saved],
      ],
      saved,
    ],
    ['a later answer with a place in the feed', [[200, { ...saved, syncSeq: 0 }], [502], [200, saved]], saved],
  ])('completes with %s', async (_which, outcomes, result) => {
    const { server, bodies } = serverThat(outcomes)
    await expect(finish(server)).resolves.toEqual(result)
    expect(bodies).toEqual(outcomes.map(() => retry.body))
  })

  it('throws a refusal of the first attempt as it is', async () => {
    const { server, bodies } = serverThat([[409, { error: 'revision_conflict' }]])
    const error = await finish(server).catch((failure) => failure)
    expect(error).toMatchObject({ message: 'revision_conflict', status: 409, code: 'revision_conflict' })
    // The first attempt was refused and none came before it, so nothing can have been saved and
    // there is nothing to retry.
    expect(error).not.toHaveProperty('retry')
    expect(bodies).toHaveLength(1)
  })

  // In the first row the lost request opens the outcome and the 401 meets the second attempt. In
  // the second row the caller's flag opens it before the first.
  it.each<[string, Outcome[], boolean]>([
    ['an attempt of this call', ['lost', [401, { error: 'reauth_required' }]], false],
    ['an earlier call', [[401, { error: 'reauth_required' }]], true],
  ])(
    'reports an unknown outcome when a refusal follows %s that may have been saved',
    async (_which, outcomes, isOutcomeOpen) => {
      const error = await finish(serverThat(outcomes).server, { isOutcomeOpen }).catch((failure) => failure)
      expect(error).toBeInstanceOf(AccountError)
      expect(error).toMatchObject({ status: 0, code: 'credentials_outcome_unknown', retry })
      expect(error.cause).toMatchObject({ status: 401, code: 'reauth_required' })
    },
  )

  it('gives up after four attempts with growing pauses, and throws an error with a retry for later', async () => {
    vi.useFakeTimers()
    const { server, bodies } = serverThat([[503], [503], [503], [503], [200, saved]])
    // The catch is attached at once, because the promise rejects while the timers are still being
    // advanced.
    const failure = finish(server, { retryDelayMs: 500 }).catch((error) => error)
    const sent = []
    // The pauses are 500, 1000 and 1500 ms, the delay times the attempt. Each pair of steps stops
    // 1 ms short and then completes the pause, so the count rises only on the second step. The
    // fifth outcome would succeed, so an attempt too many would show.
    for (const ms of [499, 1, 999, 1, 1499, 1]) {
      await vi.advanceTimersByTimeAsync(ms)
      sent.push(bodies.length)
    }
    expect(sent).toEqual([1, 2, 2, 3, 3, 4])
    const error = await failure
    expect(error).toMatchObject({ code: 'credentials_outcome_unknown', retry })
    expect(error.cause).toBeUndefined()
  })

  // The key bundle is read from the body before the first attempt, so each of these fails with no
  // request made.
  it.each([
    ['no retry', undefined],
    ['a body that is no JSON', { ...retry, body: 'password=…' }],
    ['a body of null', { ...retry, body: 'null' }],
    ['a body without a key bundle', { ...retry, body: '{}' }],
    ['no idempotency key', { body: retry.body }],
  ])('sends nothing for %s', async (_what, broken) => {
    const { server, bodies } = serverThat([[200, saved]])
    await expect(finish(server, { retry: broken })).rejects.toThrow(
      'a credentials retry needs the original serialised request',
    )
    expect(bodies).toEqual([])
  })
})

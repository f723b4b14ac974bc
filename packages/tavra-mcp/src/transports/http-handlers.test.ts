/*
 * Drives the HTTP handlers as a client would, passing requests to `fetch` and judging the status,
 * headers and body that come back. Behind them stands a service double in which a test replaces
 * just the method it cares about, often with a spy that shows whether the call got through. The
 * first group covers who is let in, whose service answers and when the keys of uses change. The
 * next runs under each protocol revision and uses `aSlowUse` to act while a call is still going
 * on. The rest deals with streams and with several messages in one body.
 */
import { describe, expect, it, vi } from 'vitest'
import { aPost, aRequest, connect, REVISIONS } from '../test/clients.ts'
import { aToolService, receipt } from '../test/tool-service.ts'
import type { AuthInfo } from '../tools/protocol.ts'
import type { ToolService } from '../tools/tool-service.ts'
import { createAuthenticatedOrvaneTavraMcpHandler, createOrvaneTavraMcpHandler } from './http-handlers.ts'

const USE = { name: 'tavra_use_credential', arguments: { grantId: 'grant-1' } }
/**
 * `as const` keeps `status` and `kind` as literal types, so that the value fits the result type of
 * a use.
 */
const USED = { status: 'succeeded', output: { used: true, kind: 'login' }, receipt } as const

/**
 * The additional field shows that `serviceForAuth` receives the very caller that `authenticate`
 * returned, not just the fields of `AuthInfo`.
 */
interface Caller extends AuthInfo {
  accountId: string
}

/** Takes the client's id from the Authorization header. */
function authenticate(request: Request): Caller | null {
  // The whole header is the id, without a scheme: `one` becomes client `one` with the account
  // `account of one`. Without the header there is no caller.
  const clientId = request.headers.get('authorization')
  return clientId ? { token: 'token', clientId, scopes: ['mcp'], accountId: `account of ${clientId}` } : null
}

const as = (clientId: string) => ({ headers: { authorization: clientId } })

/** A use that goes on until the test ends it. */
function aSlowUse() {
  // `begun` settles when the service method is entered, so a test that awaits it knows the use is
  // under way. The method then hangs until `finish` is called; tests that never call it prove that
  // the handler doesn't wait.
  const { promise: begun, resolve: begin } = Promise.withResolvers<void>()
  const { promise: finished, resolve: finish } = Promise.withResolvers<void>()
  const useCredential = vi.fn(async () => {
    begin()
    await finished
    return USED
  })
  return { service: aToolService({ useCredential }), useCredential, begun, finish }
}

describe('a handler behind authentication', () => {
  // The request carries no Authorization header, so the first check returns null, while the second
  // rejects. A failed check has to look like a missing proof, without a word about the database.
  it.each([
    ['that proves nothing', authenticate],
    ['whose proof makes the check fail', () => Promise.reject(new Error('the database is locked'))],
  ])('refuses a request %s', async (_case, check) => {
    const serviceForAuth = vi.fn()
    const handler = createAuthenticatedOrvaneTavraMcpHandler({ serviceForAuth, authenticate: check })
    const answer = await handler.fetch(aRequest('2025-11-25', 'tools/call', USE))

    expect(answer.status).toBe(401)
    expect(answer.headers.get('content-type')).toBe('application/json')
    expect(answer.headers.get('www-authenticate')).toBe('Bearer realm="orvane-tavra-mcp"')
    expect(await answer.json()).toEqual({
      error: 'unauthorized',
      error_description: 'Orvane Tavra MCP authentication is required',
    })
    // The refusal comes before a service is looked up.
    expect(serviceForAuth).not.toHaveBeenCalled()
  })

  it('that belongs to one client refuses another', async () => {
    const service = aToolService()
    const handler = createAuthenticatedOrvaneTavraMcpHandler({ service, authenticate, expectedClientId: 'one' })
    // This client is authenticated, only not the expected one, hence 403 and not 401.
    const answer = await handler.fetch(aRequest('2025-11-25', 'tools/list', {}, as('another')))

    expect(answer.status).toBe(403)
    expect(await answer.json()).toEqual({
      error: 'forbidden',
      error_description: 'This Orvane Tavra MCP companion is bound to a different client',
    })
    // The same handler still serves its own client, so the refusal above was due to the id alone.
    expect((await handler.fetch(aRequest('2025-11-25', 'tools/list', {}, as('one')))).status).toBe(200)
  })

  it.each(REVISIONS)('builds the service of whoever asks (%s)', async (_revision, mode) => {
    const handler = createAuthenticatedOrvaneTavraMcpHandler({
      serviceForAuth: ({ accountId }) => aToolService({ profile: () => ({ id: accountId }) }),
      authenticate,
    })
    // Both clients share one handler. A service kept from the first would answer the second with
    // the wrong account.
    for (const clientId of ['one', 'another']) {
      const client = await connect(handler, mode, { authorization: clientId })
      const { structuredContent } = await client.callTool({ name: 'tavra_profile' })
      expect(structuredContent).toEqual({ id: `account of ${clientId}` })
    }
  })

  it('answers 500 for a client without a service', async () => {
    // The caller is known here, so the missing service counts as a failure of the server and not
    // as a refusal.
    const handler = createAuthenticatedOrvaneTavraMcpHandler({ serviceForAuth: () => null, authenticate })
    for (const [revision] of REVISIONS) {
      expect((await handler.fetch(aRequest(revision, 'tools/list', {}, as('one')))).status).toBe(500)
    }
  })

  it('gives a use another key once its client has connected again', async () => {
    const keys: string[] = []
    const service = aToolService({
      useCredential({ requestKey }) {
        keys.push(requestKey)
        return USED
      },
    })
    const handler = createAuthenticatedOrvaneTavraMcpHandler({ service, authenticate })
    // Sends the given requests first, then the same use by client `one`, and returns the key which
    // that use got. Comparing two results shows whether the requests in between changed the key.
    async function useAfter(...between: Request[]) {
      for (const request of between) await handler.fetch(request)
      await handler.fetch(aRequest('2025-11-25', 'tools/call', USE, as('one')))
      return keys.at(-1)
    }
    const initialize = { jsonrpc: '2.0', id: 1, method: 'initialize', params: {} }
    const url = 'https://vault.example/mcp'

    const first = await useAfter()
    // The middle part is the client's id with the random UUID that the handler draws for its
    // connection.
    expect(first).toMatch(/^mcp-request-one-[0-9a-f-]{36}-1$/)
    expect(await useAfter()).toBe(first)
    // `initialize` inside an array doesn't open a connection, so the key stays.
    expect(await useAfter(aPost([initialize], as('one')))).toBe(first)
    // Only the body of a POST is read for an opening request, so neither GET nor DELETE changes
    // the key.
    expect(await useAfter(new Request(url, as('one')), new Request(url, { ...as('one'), method: 'DELETE' }))).toBe(
      first,
    )
    // Each client has a UUID of its own; another one that connects leaves this key alone.
    expect(await useAfter(aPost(initialize, as('another')))).toBe(first)

    const second = await useAfter(aPost(initialize, as('one')))
    expect(second).not.toBe(first)
    // `server/discover` opens a connection under the newer revision and has to change the key just
    // as `initialize` does.
    expect(await useAfter(aRequest('2026-07-28', 'server/discover', {}, as('one')))).not.toBe(second)
  })

  it.each([
    ['no service', { authenticate }, 'service or serviceForAuth is required'],
    ['two services', { service: aToolService(), serviceForAuth: aToolService, authenticate }, 'never both'],
    ['no authentication', { service: aToolService() }, 'authenticate is required'],
  ])('is not built with %s', (_case, given, refusal) => {
    // The cast lets through options that the types forbid, to reach the checks at run time.
    // `toThrow` looks for the text anywhere in the message, so `never both` is enough.
    expect(() => createAuthenticatedOrvaneTavraMcpHandler(given as never)).toThrow(refusal)
  })
})

describe.each(REVISIONS)('a client of revision %s', (revision) => {
  it('gets one JSON answer, and only once the tool has finished', async () => {
    const { service, begun, finish } = aSlowUse()
    const handler = createOrvaneTavraMcpHandler({ service })
    const answered = vi.fn()
    // Not awaited here: the use ends only after `finish()`, so the test would wait for itself.
    const asking = handler.fetch(aRequest(revision, 'tools/call', USE)).then((answer) => {
      answered()
      return answer
    })
    await begun
    // Another request gets its answer meanwhile.
    expect((await handler.fetch(aRequest(revision, 'tools/list', {}))).status).toBe(200)
    expect(answered).not.toHaveBeenCalled()

    finish()
    const answer = await asking
    expect(answer.headers.get('content-type')).toBe('application/json')
    expect(await answer.json()).toMatchObject({ id: 1, result: { structuredContent: USED } })
  })

  it('that leaves during a use is not waited for', async () => {
    const { service, begun } = aSlowUse()
    const leaving = new AbortController()
    const request = aRequest(revision, 'tools/call', USE, { signal: leaving.signal })
    const asking = createOrvaneTavraMcpHandler({ service }).fetch(request)
    // Without this wait the client could leave before the use starts, which is the case of the
    // next test.
    await begun
    leaving.abort()
    expect((await asking).status).toBe(499)
  })

  it('that has left before the use begins spends none', async () => {
    const { service, useCredential } = aSlowUse()
    // The signal is aborted from the start, so the service must not be reached at all.
    const request = aRequest(revision, 'tools/call', USE, { signal: AbortSignal.abort() })
    expect((await createOrvaneTavraMcpHandler({ service }).fetch(request)).status).toBe(499)
    expect(useCredential).not.toHaveBeenCalled()
  })

  it('is let go when the handler closes, and not let in again', async () => {
    const { service, begun } = aSlowUse()
    const handler = createOrvaneTavraMcpHandler({ service })
    const asking = handler.fetch(aRequest(revision, 'tools/call', USE))
    await begun
    // Has to complete although the use never ends. The pending request then gets 499 and a later
    // one 503.
    await handler.close()
    expect((await asking).status).toBe(499)
    expect((await handler.fetch(aRequest(revision, 'tools/call', USE))).status).toBe(503)
  })
})

it('a client that asks for a stream of events gets none', async () => {
  const asked = new Request('https://vault.example/mcp', { headers: { accept: 'text/event-stream' } })
  expect((await createOrvaneTavraMcpHandler({ service: aToolService() }).fetch(asked)).status).toBe(405)
})

it('a client that listens for changes is told at once that there will be none', async () => {
  const handler = createOrvaneTavraMcpHandler({ service: aToolService() })
  const notifications = { toolsListChanged: true }
  const answer = await handler.fetch(aRequest('2026-07-28', 'subscriptions/listen', { notifications }))

  // Reading to the end would take forever if the stream stayed open.
  expect(await answer.text()).toContain('"resultType":"complete"')
})

it('a body with a use and its cancellation is answered without the use', async () => {
  const { service, useCredential } = aSlowUse()
  const answer = await createOrvaneTavraMcpHandler({ service }).fetch(
    aPost([
      { jsonrpc: '2.0', id: 1, method: 'tools/call', params: USE },
      { jsonrpc: '2.0', id: 2, method: 'ping' },
      { jsonrpc: '2.0', method: 'notifications/cancelled', params: { requestId: 1 } },
    ]),
  )
  // One object, not an array with one entry. The cancelled call gets no answer, although its
  // cancellation comes last in the body.
  expect(await answer.json()).toEqual({ jsonrpc: '2.0', id: 2, result: {} })
  expect(useCredential).not.toHaveBeenCalled()
})

describe('several calls in one body', () => {
  // Ids count from 0, so `calls(4)` has the ids 0 to 3.
  const calls = (count: number) =>
    Array.from({ length: count }, (_, id) => ({
      jsonrpc: '2.0',
      id,
      method: 'tools/call',
      params: { name: 'tavra_profile' },
    }))

  it('are answered together, until their answers are too long', async () => {
    const service = aToolService({ profile: () => ({ id: 'a'.repeat(300_000) }) })
    const answer = await createOrvaneTavraMcpHandler({ service }).fetch(aPost(calls(4)))
    const tooLong = { code: -32000, message: 'The answers to this batch are too long. Send this message alone.' }
    // Each profile holds 300,000 characters. The first answer fits and the third is refused; for
    // the second and the fourth only the id is checked, so the exact limit isn't pinned here.
    expect(await answer.json()).toMatchObject([{ id: 0, result: {} }, { id: 1 }, { id: 2, error: tooLong }, { id: 3 }])
  })

  it('end with the one during which the client leaves', async () => {
    const leaving = new AbortController()
    const profile = vi.fn(() => {
      // The client leaves inside the first of three calls, so the other two must not run.
      leaving.abort()
      return { id: 'account-1' }
    })
    const request = aPost(calls(3), { signal: leaving.signal })
    const answer = await createOrvaneTavraMcpHandler({ service: aToolService({ profile }) }).fetch(request)
    expect(answer.status).toBe(499)
    expect(profile).toHaveBeenCalledOnce()
  })

  it('end with the one after which the handler closes', async () => {
    const profile = vi.fn(() => ({ id: 'account-1' }))
    const service = aToolService({ profile })
    // May name `handler` before its declaration, as it runs only between two messages, when the
    // constant is set.
    const beforeNextMessage = (): Promise<void> => handler.close()
    const handler = createAuthenticatedOrvaneTavraMcpHandler({ service, authenticate, beforeNextMessage })
    expect((await handler.fetch(aPost(calls(3), as('one')))).status).toBe(499)
    expect(profile).toHaveBeenCalledOnce()
  })

  it('need no answer when none of them asks for one', async () => {
    const news = { jsonrpc: '2.0', method: 'notifications/initialized' }
    const answer = await createOrvaneTavraMcpHandler({ service: aToolService() }).fetch(aPost([news, news]))
    // Notifications have no id and get no answer, which leaves 202 with an empty body.
    expect([answer.status, await answer.text()]).toEqual([202, ''])
  })

  it('are refused when there are more than a hundred', async () => {
    // One more than the hundred that are allowed.
    const answer = await createOrvaneTavraMcpHandler({ service: aToolService() }).fetch(aPost(calls(101)))
    expect(answer.status).toBe(400)
  })
})

it('a handler without authentication needs a service', () => {
  expect(() => createOrvaneTavraMcpHandler({} as { service: ToolService })).toThrow('service is required')
})

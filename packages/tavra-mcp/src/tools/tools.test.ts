import { InMemoryTransport } from '@modelcontextprotocol/client'
import { describe, expect, it, vi } from 'vitest'
import { OrvaneTavraMcpError } from '../errors.ts'
import { connect, REVISIONS } from '../test/clients.ts'
import { approval, aToolService, grant } from '../test/tool-service.ts'
import { createOrvaneTavraMcpHandler } from '../transports/http-handlers.ts'
import { createOrvaneTavraMcpServer } from './protocol.ts'
import type { ToolService } from './tool-service.ts'

/**
 * Planted in an error message and in stray members, so that a leak can be found by searching the
 * answer for it.
 */
const SECRET = 'correct horse battery staple'

describe.each(REVISIONS)('over revision %s', (revision, mode) => {
  // Each call builds its own handler around the given service, so tests share no connection.
  const connectTo = (service: ToolService) => connect(createOrvaneTavraMcpHandler({ service }), mode)

  it('a client learns who answers, how to behave, and the tools in their order', async () => {
    const client = await connectTo(aToolService())
    const { tools } = await client.listTools()

    // Proves that the connection really uses the revision under test; otherwise two runs could
    // exercise the same one unnoticed.
    expect(client.getNegotiatedProtocolVersion()).toBe(revision)
    expect(client.getServerVersion()).toMatchObject({ name: 'orvane-tavra', version: '0.1.0' })
    expect(client.getInstructions()).toContain('Never ask a user to paste a password')
    // Compares whole arrays, so a tool that moves, is added or loses a hint fails the test.
    expect(tools.map(({ name, title, annotations }) => [name, title, hintsOf(annotations)])).toEqual([
      ['tavra_profile', 'Orvane Tavra profile', 'reads'],
      ['tavra_list_access', 'List Orvane Tavra access', 'reads'],
      ['tavra_request_access', 'Request Orvane Tavra access', 'idempotent'],
      ['tavra_access_request_status', 'Check an Orvane Tavra access request', 'reads'],
      ['tavra.delegate', 'Delegate Orvane Tavra access', 'not idempotent'],
      ['tavra_use_credential', 'Use an Orvane Tavra credential', 'destructive, not idempotent, open world'],
      ['tavra_recent_activity', 'Review Orvane Tavra agent activity', 'reads'],
      ['tavra_revoke_access', 'Revoke Orvane Tavra access', 'destructive, idempotent'],
      ['tavra_cloud_ticket_status', 'Cloud ticket status', 'reads, idempotent'],
    ])
    // Index 0 is the profile tool, as the comparison above has just established.
    expect(tools[0]?._meta).toMatchObject({ 'openai/profile': true })
  })

  it('a service without the methods for them offers six tools', async () => {
    // These are the three optional methods of the service: nine tools less three leaves six.
    const none = { accessRequestStatus: undefined, delegate: undefined, cloudTicketStatus: undefined }
    const client = await connectTo(aToolService(none))
    const { tools } = await client.listTools()

    expect(tools.map(({ name }) => name)).toEqual([
      'tavra_profile',
      'tavra_list_access',
      'tavra_request_access',
      'tavra_use_credential',
      'tavra_recent_activity',
      'tavra_revoke_access',
    ])
    // A tool that isn't offered makes the call itself reject, whereas a failure inside an offered
    // tool resolves to a result marked isError.
    await expect(client.callTool({ name: 'tavra.delegate', arguments: {} })).rejects.toThrow('not found')
  })

  // The client checks each answer against the schema that the tool announced.
  it('every tool answers with its result and one sentence about it', async () => {
    const client = await connectTo(aToolService())
    // The list has to be fetched first, because it is from there that the client knows the
    // schemas.
    await client.listTools()
    const delegation = { parentGrantId: 'grant-0', expectedRevision: 1, childAgentUid: 'child', runId: 'run-1' }
    const cases: [string, Record<string, unknown>, string][] = [
      ['tavra_profile', {}, '{"id":"account-1","name":"Orvane Tavra account"}'],
      ['tavra_list_access', { includeInactive: true }, 'Found 1 Orvane Tavra access grant.'],
      [
        'tavra_request_access',
        { site: 'https://bank.example', purpose: 'Read the balance', operation: 'use' },
        "Orvane Tavra access request request-1 is waiting for the account owner's approval. Ask the account owner to open Orvane Tavra and approve it.",
      ],
      [
        'tavra_access_request_status',
        { requestId: 'request-1' },
        'The account owner approved this request. Use grantId grant-1 with tavra_use_credential.',
      ],
      ['tavra.delegate', delegation, 'Delegated task-scoped access. Receipt: receipt-1.'],
      [
        'tavra_use_credential',
        { grantId: 'grant-1' },
        'Orvane Tavra used the credential without revealing it. Receipt: receipt-1.',
      ],
      ['tavra_recent_activity', { limit: 100 }, 'Returned 1 audit events and 1 execution receipts.'],
      ['tavra_revoke_access', { grantId: 'grant-1' }, 'Revoked Orvane Tavra grant grant-1.'],
      ['tavra_cloud_ticket_status', { routeId: 'r'.repeat(22) }, 'Cloud ticket route is active.'],
    ]
    for (const [name, given, sentence] of cases) {
      const { isError, structuredContent, content } = await client.callTool({ name, arguments: given })
      // A success may leave isError out, so false and undefined both count. The name is passed
      // along to tell which case of the loop failed.
      expect(isError, name).toBeFalsy()
      expect(structuredContent, name).toBeTypeOf('object')
      // Exactly one text block is expected. For the profile that text is the result itself as
      // JSON.
      expect(content, name).toEqual([{ type: 'text', text: sentence }])
    }
  })

  it.each([
    ['pending', 'The account owner has not answered yet. Ask the account owner to open Orvane Tavra and approve it.'],
    ['denied', 'This access request is denied.'],
    ['expired', 'This access request is expired.'],
  ] as const)('an access request that is %s says so', async (status, sentence) => {
    // The constant table keeps each status a literal type, which lets the bare object count as one
    // of the result's shapes. The approved status isn't here because it needs a grantId too.
    const client = await connectTo(aToolService({ accessRequestStatus: () => ({ status }) }))
    const call = { name: 'tavra_access_request_status', arguments: { requestId: 'request-1' } }
    expect(textOf(await client.callTool(call))).toBe(sentence)
  })

  it('a use that waits for the owner says how to go on', async () => {
    // The approval has an id of its own, approval-1, which differs from the handle operation-1.
    // That difference is what marks the use as waiting for the owner's decision.
    const waiting = {
      status: 'awaiting_approval',
      operationHandle: 'operation-1',
      handleExpiresAt: '2026-03-01T10:10:00.000Z',
      approval,
    } as const
    const client = await connectTo(aToolService({ useCredential: () => waiting }))
    const result = await client.callTool({ name: 'tavra_use_credential', arguments: { grantId: 'grant-1' } })

    expect(result.structuredContent).toEqual(waiting)
    expect(textOf(result)).toBe(
      'Orvane Tavra approval approval-1 is required. After the user approves it in Orvane Tavra, call tavra_use_credential again with operationHandle operation-1.',
    )
  })

  it('a use that waits for the owner’s browser doesn’t send the agent back for an approval', async () => {
    // The approval's id is the operation handle here, so waitsForOwner gives false with the status
    // unchanged, and the sentence tells the agent to repeat the call and not to seek approval.
    const waiting = {
      status: 'awaiting_approval',
      operationHandle: 'operation-1',
      handleExpiresAt: '2026-03-01T10:10:00.000Z',
      approval: { ...approval, id: 'operation-1' },
    } as const
    const client = await connectTo(aToolService({ useCredential: () => waiting }))
    const call = { name: 'tavra_use_credential', arguments: { operationHandle: 'operation-1' } }
    expect(textOf(await client.callTool(call))).toBe(
      "The account owner has approved this use. It now waits for Orvane Tavra's browser to fill in the login. Call tavra_use_credential again in a few seconds with operationHandle operation-1.",
    )
  })

  it('a refusal reaches the agent in its own words, any other failure in none', async () => {
    const refusal = new OrvaneTavraMcpError('GRANT_REVOKED', 'The account owner has revoked this grant.')
    const client = await connectTo(
      aToolService({
        // One method returns a rejected promise and the other throws before it returns anything. A
        // service may answer either way, so both have to end as a result with isError.
        revokeAccess: () => Promise.reject(refusal),
        listAccess() {
          throw new Error(`no row for ${SECRET}`)
        },
      }),
    )
    const refused = await client.callTool({ name: 'tavra_revoke_access', arguments: { grantId: 'grant-1' } })
    const failed = await client.callTool({ name: 'tavra_list_access', arguments: {} })

    expect(refused).toMatchObject({ isError: true })
    expect(refused.structuredContent).toBeUndefined()
    // The code of the error comes before its message. For the plain error below, a general code
    // and sentence take the place of both, and the text with the secret is gone.
    expect(textOf(refused)).toBe('GRANT_REVOKED: The account owner has revoked this grant.')
    expect(textOf(failed)).toBe('TAVRA_MCP_ERROR: Orvane Tavra could not complete this request')
  })

  it('nothing leaves beside what a result has room for', async () => {
    const route = { status: 'expired', relayHost: 'relay.example', bearer: SECRET } as const
    // The two methods show different outcomes for a stray member. In a grant it makes the whole
    // answer fail; in the ticket status it is dropped and the remaining members still go out.
    const client = await connectTo(
      aToolService({
        listAccess: () => ({ grants: [{ ...grant, password: SECRET }] }),
        cloudTicketStatus: () => route,
      }),
    )
    const grants = await client.callTool({ name: 'tavra_list_access', arguments: {} })
    const ticket = await client.callTool({ name: 'tavra_cloud_ticket_status', arguments: { routeId: 'r'.repeat(22) } })

    expect(grants.isError).toBe(true)
    // Searches the whole result as text, so the secret would be found in the error's wording as
    // well as in the data.
    expect(JSON.stringify(grants)).not.toContain(SECRET)
    // The service gave neither expiresAt nor stopAllAdvanced; both arrive as null, and the bearer
    // is absent.
    expect(ticket.structuredContent).toEqual({
      status: 'expired',
      expiresAt: null,
      relayHost: 'relay.example',
      stopAllAdvanced: null,
    })
  })

  // Each row spoils one argument of an otherwise valid request, so nothing else can cause the
  // refusal. The purpose of 201 characters is one over the limit.
  it.each([
    ['an operation in capitals', { operation: 'USE' }],
    ['a purpose with a line break', { purpose: 'Read\nthe balance' }],
    ['a purpose of 201 characters', { purpose: 'a'.repeat(201) }],
    ['an argument that the tool does not have', { agentId: 'another-agent' }],
  ])('%s never reaches the service', async (_case, wrong) => {
    const ask = vi.fn()
    const client = await connectTo(aToolService({ requestAccess: ask }))
    const right = { site: 'https://bank.example', purpose: 'Read the balance', operation: 'use' }
    // The wrong values are spread last so that they replace the right ones.
    const result = await client.callTool({ name: 'tavra_request_access', arguments: { ...right, ...wrong } })

    expect(result.isError).toBe(true)
    // An error result alone could also come from the service, so the test checks that the method
    // was never entered.
    expect(ask).not.toHaveBeenCalled()
  })
})

it('a use that its client cancels at once is not spent', async () => {
  const use = vi.fn()
  const [client, connection] = InMemoryTransport.createLinkedPair()
  await createOrvaneTavraMcpServer({ service: aToolService({ useCredential: use }) }).connect(connection)
  await client.start()
  const params = { name: 'tavra_use_credential', arguments: { grantId: 'grant-1' } }
  // Neither send is awaited, so the cancellation follows the request at once, before the tool has
  // a chance to run.
  void client.send({ jsonrpc: '2.0', id: 7, method: 'tools/call', params })
  void client.send({ jsonrpc: '2.0', method: 'notifications/cancelled', params: { requestId: 7 } })

  // The handler is in place before the ping goes out, so its answer can't be missed. The promise
  // keeps the first message that arrives.
  const answered = new Promise((resolve) => {
    client.onmessage = resolve
  })
  await client.send({ jsonrpc: '2.0', id: 8, method: 'ping' })
  // The ping was sent last, so its answer shows that the server has gone past the two earlier
  // messages. As it is also the first message to come back, the cancelled request 7 had not been
  // answered by then.
  expect(await answered).toMatchObject({ id: 8 })
  expect(use).not.toHaveBeenCalled()
})

it('a server needs a service', () => {
  // The cast gets an object without a service past the type checker. The check happens when the
  // server is created, not at the first call, hence the wrapping function.
  expect(() => createOrvaneTavraMcpServer({} as { service: ToolService })).toThrow('service is required')
})

/**
 * Turns the hints into words in a fixed order, so that one string stands for a tool's annotations.
 * For idempotentHint, false and absent differ: false gives 'not idempotent', absent gives nothing.
 * For the other three hints both give nothing.
 */
function hintsOf(annotations: Record<string, unknown> = {}): string {
  const { readOnlyHint, destructiveHint, idempotentHint, openWorldHint } = annotations
  const named = [
    readOnlyHint && 'reads',
    destructiveHint && 'destructive',
    idempotentHint === true && 'idempotent',
    idempotentHint === false && 'not idempotent',
    openWorldHint && 'open world',
  ]
  return named.filter(Boolean).join(', ')
}

function textOf({ content }: { content: unknown }) {
  // Reads the first block only, and gives undefined for an empty list, so a comparison with a
  // sentence then fails plainly.
  return (content as { text: string }[])[0]?.text
}

/*
 * Plays the browser extension at the other end of a `NativeMessagingChannel`, over a stream in
 * memory. The helpers build a channel, deliver frames to its input and decode what it writes.
 * `READY` is answered with a greeting, while `HELLO` is what makes the channel ready for requests.
 * Each request then waits for the response with its id, for its timeout or for the channel's end.
 * Since a closing channel rejects what is pending, the tests use a pending request to learn why it
 * closed.
 */
import { endianness } from 'node:os'
import { PassThrough } from 'node:stream'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { createFrameReader } from './frames.ts'
import {
  type ChannelOptions,
  encodeFrame,
  MAX_MESSAGE_BYTES,
  NativeMessagingChannel,
} from './native-messaging-channel.ts'

const CODEX = 'codex-orvane-tavra'
const CLAUDE = 'claude-orvane-tavra'
const CUSTOM = 'my-agent'

/**
 * The extension may allow more agents than the channel expects, such as "another" here. In
 * `HELLO`, one agent too many closes the channel.
 */
const READY = { kind: 'orvane-tavra-mcp-extension-ready', version: 1, allowedAgentIds: [CODEX, CLAUDE, 'another'] }
const HELLO = { kind: 'orvane-tavra-mcp-hello', version: 1, agentIds: [CODEX, CLAUDE], unlocked: true }
/**
 * `CUSTOM` is configured here but isn't among the expected ids, so `HELLO` doesn't name it.
 * Requests in its name are sent all the same.
 */
const AGENTS = [
  { id: CODEX, name: 'Codex' },
  { id: CLAUDE, name: 'Claude Code' },
  { id: CUSTOM, name: 'Mine' },
]

const NOT_CONNECTED = 'Orvane Tavra browser companion is not connected'

/** A channel, and what the extension at its other end sends and has received. */
function aChannel(options: Partial<ChannelOptions> = {}) {
  const input = new PassThrough()
  const writes: Buffer[] = []
  const output = { write: (frame: Buffer) => writes.push(frame) }
  // `CODEX` stands twice among the expected ids, yet the greeting names it once: `[CODEX, CLAUDE,
  // CODEX]` goes out as `[CLAUDE, CODEX]`.
  const channel = new NativeMessagingChannel({
    input,
    output,
    expectedAgentIds: [CODEX, CLAUDE, CODEX],
    agents: AGENTS,
    ...options,
  })
  // `emit` calls the listeners before it returns, so a test can check the channel's state right
  // after a message without waiting.
  const arrives = (...pieces: Buffer[]) => {
    for (const piece of pieces) input.emit('data', piece)
  }
  // All messages arrive in one chunk. This lets tests check what happens to a message that stands
  // behind one that closes the channel.
  const says = (...messages: unknown[]) => arrives(Buffer.concat(messages.map(encodeFrame)))
  // Each write has to be one whole frame.
  const received = () => writes.map((frame) => [...createFrameReader()(frame)]).map(([message]) => message)
  return { channel, input, arrives, says, received }
}

/**
 * `HELLO` alone is enough to connect; `READY` needn't come first.
 */
function aConnectedChannel(options?: Partial<ChannelOptions>) {
  const connected = aChannel(options)
  connected.says(HELLO)
  return connected
}

const aRequest = (over: object = {}) => ({ id: 'request-1', agentId: CODEX, method: 'profile', params: {}, ...over })
const aResponse = (over: object = {}) => ({ kind: 'orvane-tavra-mcp-response', id: 'request-1', ok: true, ...over })

/** Says why the channel has closed: a pending request learns it. */
async function causeAfter(end: (channel: ReturnType<typeof aChannel>) => void) {
  const connected = aConnectedChannel()
  // The rejection is caught at once, because it may come before anything awaits the request.
  const asking = connected.channel.request(aRequest()).catch((error) => error)
  end(connected)
  // Settles the request if `end` left the channel open. Otherwise the request has already failed
  // with the real cause, and this call changes nothing.
  connected.channel.close(new Error('the channel was still open'))
  return ((await asking) as Error).message
}

describe('the opening handshake', () => {
  it('names the agents, and connects once the extension confirms them', async () => {
    const { channel, says, received } = aChannel()
    channel.onHello = vi.fn()
    await expect(channel.request(aRequest())).rejects.toMatchObject({
      code: 'BRIDGE_UNAVAILABLE',
      message: NOT_CONNECTED,
    })
    says(READY)
    const greeting = { kind: 'orvane-tavra-mcp-host-hello', version: 1, agentIds: [CLAUDE, CODEX], agents: AGENTS }
    expect(received()).toEqual([greeting])
    expect(channel.ready).toBe(false)

    says(HELLO)
    expect(channel.ready).toBe(true)
    // The order of the confirmed ids and a repeated one don't matter. A second hello reports the
    // new lock state, and a late `READY` gets another greeting without ending the connection.
    says({ ...HELLO, agentIds: [CLAUDE, CODEX, CLAUDE], unlocked: false }, READY)
    expect(channel.ready).toBe(true)
    expect(received()).toEqual([greeting, greeting])
    const hello = { agentIds: [CLAUDE, CODEX], agents: AGENTS }
    expect(vi.mocked(channel.onHello).mock.calls).toEqual([
      [{ ...hello, unlocked: true }],
      [{ ...hello, unlocked: false }],
    ])
  })

  // The first two messages also carry empty lists, which would close the channel if the version
  // weren't checked first. The third has the id of the pending request, so only its kind keeps it
  // from being taken as the answer.
  it.each([
    ['another version', { ...HELLO, version: 2, agentIds: [] }],
    ['another version of its first message', { ...READY, version: 2, allowedAgentIds: [] }],
    ['another kind', aResponse({ kind: 'orvane-tavra-mcp-news', version: 1 })],
    ['a number', 7],
    ['nothing', null],
    ['a list', [HELLO]],
    ['a response to no request', aResponse({ id: 'never-sent' })],
  ])('ignores %s', async (_case, message) => {
    expect(await causeAfter(({ says }) => says(message))).toBe('the channel was still open')
  })

  const NOT_ALLOWED = 'Orvane Tavra extension does not allow every configured MCP agent identity'
  const INVALID_HELLO = 'invalid Orvane Tavra bridge hello'
  // The text in the second case contains both ids, so a search with `includes` would find them.
  // Only a real list may count.
  it.each([
    ['an agent that the extension does not allow', { ...READY, allowedAgentIds: [CODEX] }, NOT_ALLOWED],
    ['no list of allowed agents', { ...READY, allowedAgentIds: `${CODEX} ${CLAUDE}` }, NOT_ALLOWED],
    ['an agent that is not confirmed', { ...HELLO, agentIds: [CODEX] }, INVALID_HELLO],
    ['an agent too many', { ...HELLO, agentIds: [CODEX, CLAUDE, CUSTOM] }, INVALID_HELLO],
    ['no agents', { ...HELLO, agentIds: null }, INVALID_HELLO],
    ['a lock state in words', { ...HELLO, unlocked: 'true' }, INVALID_HELLO],
  ])('closes the channel at %s, and reads nothing after it', async (_case, message, cause) => {
    // The response arrives in the same chunk. If it were still read, the request would succeed and
    // there would be no cause to compare.
    expect(await causeAfter(({ says }) => says(message, aResponse()))).toBe(cause)
  })

  it('closes the channel when the greeting cannot be written', async () => {
    const fail = () => {
      throw new Error('the pipe is full')
    }
    const { channel, says } = aChannel({ output: { write: fail } })
    // `READY` makes the channel write its greeting, which fails. The `HELLO` behind it must no
    // longer connect.
    says(READY, HELLO)
    expect(channel.ready).toBe(false)
  })
})

it('a channel that fails without a reason says that the extension has gone', async () => {
  const cause = await causeAfter(({ input }) => input.emit('error', new Error('')))
  expect(cause).toBe('Orvane Tavra browser companion disconnected')
})

it('a closed channel hears nothing more, not even what arrived with the last message', () => {
  const { channel, says } = aChannel()
  // Closes the channel while the chunk is still being read, so the second `HELLO` in it has to be
  // dropped as well.
  channel.onHello = vi.fn(() => channel.close())
  says(HELLO, HELLO)
  says(HELLO)
  expect(channel.onHello).toHaveBeenCalledOnce()
})

describe('frames', () => {
  const headed = (length: number) => {
    const header = Buffer.alloc(4)
    header[endianness() === 'LE' ? 'writeUInt32LE' : 'writeUInt32BE'](length)
    return header
  }

  it('begin with their length in the byte order of the machine', () => {
    // The length counts bytes, not characters: two quotes and the two bytes of "ä" make 4.
    expect(encodeFrame('ä')).toEqual(Buffer.concat([headed(4), Buffer.from('"ä"')]))
  })

  it('arrive in pieces of any size', async () => {
    const { channel, arrives } = aChannel()
    const response = aResponse({ result: { name: 'Zoë' } })
    const bytes = Buffer.concat([encodeFrame(HELLO), encodeFrame(aResponse({ id: 'another' })), encodeFrame(response)])
    const helloEnds = encodeFrame(HELLO).length
    // The first piece ends two bytes into the next frame's header. The rest comes byte by byte,
    // which also splits the two bytes of "ë".
    arrives(bytes.subarray(0, helloEnds + 2))
    // The request has to be pending before its response is complete, since a response to no
    // request is ignored.
    const asking = channel.request(aRequest())
    arrives(...Array.from(bytes.subarray(helloEnds + 2), (byte) => Buffer.from([byte])))
    expect(await asking).toEqual(response)
  })

  it('hold 256 KiB in both directions, and not a byte more', async () => {
    const { channel, says, arrives } = aConnectedChannel()
    const filled = (message: object, bytes: number) => {
      // With an empty filling the JSON already has its final shape, so what is missing is the
      // number of letters to add. This holds because the messages are plain ASCII, with one byte
      // for each character. The header's four bytes don't count towards the limit.
      const room = bytes - JSON.stringify({ ...message, filling: '' }).length
      return { ...message, filling: 'a'.repeat(room) }
    }
    const asking = channel.request(filled(aRequest(), MAX_MESSAGE_BYTES) as never)
    const response = filled(aResponse(), MAX_MESSAGE_BYTES)
    says(response)
    expect(await asking).toEqual(response)

    const tooLong = 'native message exceeds Orvane Tavra bridge limit'
    // The request that is too long fails alone: the channel stays open, and the next request can
    // use the same id.
    await expect(channel.request(filled(aRequest(), MAX_MESSAGE_BYTES + 1) as never)).rejects.toThrow(tooLong)
    const waiting = channel.request(aRequest())
    // Only the header arrives. The length alone has to close the channel, or it would wait for a
    // body and hold it in memory.
    arrives(headed(MAX_MESSAGE_BYTES + 1))
    await expect(waiting).rejects.toThrow(tooLong)
  })

  // The byte 0xff never occurs in UTF-8. A lenient decoder would replace it, and the text between
  // the quotes would then pass as JSON.
  it.each([
    ['an empty one', headed(0)],
    ['one that is not JSON', Buffer.concat([headed(1), Buffer.from('{')])],
    ['one that is not UTF-8', Buffer.concat([headed(3), Buffer.from([0x22, 0xff, 0x22])])],
  ])('close the channel: %s', async (_case, frame) => {
    expect(await causeAfter(({ arrives }) => arrives(frame))).toBe('native message is not valid JSON')
  })
})

describe('a request', () => {
  it('gets the response with its id, whatever the order', async () => {
    const { channel, says, received } = aConnectedChannel()
    const first = channel.request(aRequest())
    const second = channel.request(aRequest({ id: 'request-2', agentId: CUSTOM }))
    expect(received()).toEqual([aRequest(), aRequest({ id: 'request-2', agentId: CUSTOM })])
    // The third response has the id of a request that is already answered, so it is ignored. The
    // version in a response isn't checked.
    says(aResponse({ id: 'request-2' }), aResponse({ version: 9 }), aResponse({ ok: false }))
    expect(await second).toEqual(aResponse({ id: 'request-2' }))
    expect(await first).toEqual(aResponse({ version: 9 }))
  })

  it.each([
    ['without an id', { id: undefined }, 'BRIDGE_PROTOCOL_ERROR', 'Orvane Tavra bridge request id is invalid'],
    ['with an empty id', { id: '' }, 'BRIDGE_PROTOCOL_ERROR', 'Orvane Tavra bridge request id is invalid'],
    ['with the id of another', { id: 'pending' }, 'BRIDGE_PROTOCOL_ERROR', 'Orvane Tavra bridge request id is invalid'],
    [
      'of an unknown agent',
      { agentId: 'another' },
      'AGENT_ID_DENIED',
      'That Orvane Tavra agent identity is not configured by the native host',
    ],
  ])('%s is not sent', async (_case, over, code, message) => {
    const { channel, says, received } = aConnectedChannel()
    const pending = channel.request(aRequest({ id: 'pending' }))
    await expect(channel.request(aRequest(over))).rejects.toMatchObject({ code, message })
    // Only the pending request was written. The refusal must not disturb it either, even where
    // both have the same id.
    expect(received()).toHaveLength(1)
    says(aResponse({ id: 'pending' }))
    await pending
  })

  it('that cannot be written fails, and its id is free again', async () => {
    const write = vi.fn()
    const { channel, says } = aConnectedChannel({ output: { write } })
    // Only the first write fails. If the failed request stayed pending, the second would be
    // refused for using its id.
    write.mockImplementationOnce(() => {
      throw new Error('the pipe is full')
    })
    await expect(channel.request(aRequest())).rejects.toThrow('the pipe is full')
    const again = channel.request(aRequest())
    says(aResponse())
    expect(await again).toEqual(aResponse())
  })

  // A lost result doesn't show whether the credential was used, so `useCredential` gets a code and
  // text of its own instead of the plain failure.
  const MAYBE_USED = 'Orvane Tavra may already have used this credential, but the native bridge'
  const INSPECT = 'Inspect tavra_recent_activity before any retry.'

  it.each([
    ['profile', 'BRIDGE_TIMEOUT', 'Orvane Tavra browser companion did not respond'],
    ['useCredential', 'USE_RESULT_UNKNOWN', `${MAYBE_USED} lost the result. ${INSPECT}`],
  ])('for %s is given up after 30 seconds', async (method, code, message) => {
    // The clock has to be replaced before the request starts its timer.
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const { channel, says } = aConnectedChannel()
    const failure = channel.request(aRequest({ method })).catch((error) => error)
    vi.advanceTimersByTime(30_000)
    expect(await failure).toMatchObject({ code, message })
    // The response comes too late and finds no request, which must not close the channel.
    says(aResponse())
    expect(channel.ready).toBe(true)
  })

  it.each([
    ['profile', 'BRIDGE_UNAVAILABLE', 'native messaging input ended'],
    ['useCredential', 'USE_RESULT_UNKNOWN', `${MAYBE_USED} disconnected before returning the result. ${INSPECT}`],
  ])('for %s is given up when the browser goes', async (method, code, message) => {
    const { channel, input, says } = aConnectedChannel()
    const failure = channel.request(aRequest({ method })).catch((error) => error)
    input.end()
    expect(await failure).toMatchObject({ code, message })

    // A closed channel doesn't connect again, and closing it twice does no harm.
    says(HELLO)
    channel.close()
    await expect(channel.request(aRequest())).rejects.toThrow(NOT_CONNECTED)
  })
})

// The number 123 would match the pattern for ids once turned into text, so its type has to be
// checked too. The name of 61 characters is one longer than `MCP_CLIENT_NAME` allows.
it.each([
  ['no expected agents', { expectedAgentIds: [] }, 'expectedAgentIds are required'],
  ['an id with a line break', { expectedAgentIds: [`${CODEX}\n`] }, 'expectedAgentIds are required'],
  ['a number for an id', { expectedAgentIds: [123] }, 'expectedAgentIds are required'],
  ['no agents', { agents: [] }, 'agents are required'],
  ['agents that are no list', { agents: { id: CODEX, name: 'Codex' } }, 'agents are required'],
  ['an agent without a name', { agents: [{ id: CODEX }] }, 'agents are required'],
  ['an agent whose name is too long', { agents: [{ id: CODEX, name: 'n'.repeat(61) }] }, 'agents are required'],
  ['an agent with an id in capitals', { agents: [{ id: 'Codex', name: 'Codex' }] }, 'agents are required'],
  ['one agent twice', { agents: [AGENTS[0], AGENTS[0]] }, 'agent ids must be unique'],
])('a channel is not built with %s', (_case, options, refusal) => {
  expect(() => aChannel(options as never)).toThrow(refusal)
})

it('agents without names are named by their ids, however long', () => {
  // An id may have 63 characters, but a name only 60. An id that stands in for a name must not be
  // held to the shorter limit.
  const id = 'a'.repeat(63)
  const { says, received } = aChannel({ expectedAgentIds: [id], agents: undefined })
  says({ ...READY, allowedAgentIds: [id] })
  expect(received()).toMatchObject([{ agents: [{ id, name: id }] }])
})

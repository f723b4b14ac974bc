import { Client, StreamableHTTPClientTransport } from '@modelcontextprotocol/client'
import type { McpHttpHandler } from '../tools/protocol.ts'

/** The two newest revisions of the protocol, as the official client is told to speak them. */
export const REVISIONS = [
  ['2025-11-25', 'legacy'],
  ['2026-07-28', { pin: '2026-07-28' }],
] as const

type Mode = (typeof REVISIONS)[number][1]

/** Connects the official client to a handler, without a network between them. */
export async function connect(handler: Pick<McpHttpHandler, 'fetch'>, mode: Mode, headers: HeadersInit = {}) {
  const client = new Client({ name: 'test-client', version: '1.0.0' }, { versionNegotiation: { mode } })
  const transport = new StreamableHTTPClientTransport(new URL('https://vault.example/mcp'), {
    fetch: (url, init) => handler.fetch(new Request(url, init)),
    requestInit: { headers },
  })
  await client.connect(transport)
  return client
}

const JSON_HEADERS = { 'content-type': 'application/json', accept: 'application/json, text/event-stream' }

/** One request as a client of the given revision sends it. */
export function aRequest(revision: string, method: string, params: object = {}, init: RequestInit = {}): Request {
  const newest = revision === '2026-07-28'
  const message = { jsonrpc: '2.0', id: 1, method, params: newest ? { ...params, _meta: ENVELOPE } : params }
  const name = 'name' in params ? { 'mcp-name': String(params.name) } : {}
  const headers = newest ? { 'mcp-protocol-version': revision, 'mcp-method': method, ...name } : {}
  return aPost(message, { ...init, headers: { ...headers, ...init.headers } })
}

export function aPost(body: unknown, init: RequestInit = {}): Request {
  const headers = { ...JSON_HEADERS, ...init.headers }
  return new Request('https://vault.example/mcp', { ...init, method: 'POST', headers, body: JSON.stringify(body) })
}

const ENVELOPE = {
  'io.modelcontextprotocol/protocolVersion': '2026-07-28',
  'io.modelcontextprotocol/clientInfo': { name: 'test-client', version: '1.0.0' },
  'io.modelcontextprotocol/clientCapabilities': {},
}

/**
 * The tools that the page open in the owner's browser offers through WebMCP.
 *
 * Everything here comes from a website, which can write what it likes. So each tool is marked as untrusted, and its texts and
 * schemas are copied only within narrow limits.
 */

import { isLoopbackName } from '@orvane-tavra/agent-broker'
import { z } from 'zod'
import { OrvaneTavraMcpError } from '../errors.ts'
import { withoutAbsent } from '../without-absent.ts'
import { invalidResult } from './invalid-result.ts'
import { jsonBytes } from './json-bytes.ts'
import { safeWebMcpSchema } from './webmcp-schemas.ts'

export const WEBMCP_MAX_BYTES = 65_536
const MAX_TOOLS = 32
/** Pages change their tools at any time, so what is known of one is soon out of date. */
const MAX_LIFETIME_MS = 65_000

const Discovery = z.object({
  available: z.boolean(),
  reason: z.unknown().optional(),
  origin: z.string(),
  registryEpoch: z.string().regex(/^[0-9a-f-]{36}$/),
  tools: z.array(z.unknown()).max(MAX_TOOLS).optional().catch(undefined),
})

const sha256 = z.string().regex(/^[0-9a-f]{64}$/)
const hint = z.boolean().optional().catch(undefined)

const Descriptor = z.object({
  handle: sha256,
  descriptorSha256: sha256,
  /** Epoch milliseconds. */
  expiresAt: z.int(),
  origin: z.string(),
  /** Anything but control characters. */
  name: z
    .string()
    .regex(/^[ -~\u0080-\uffff]{1,64}$/)
    .refine((name) => name.trim() === name),
  title: z.string().max(100).nullable().default(null),
  description: z.string().max(500),
  inputSchema: z.unknown().default(null),
  outputSchema: z.unknown().default(null),
  annotations: z
    .object({ readOnlyHint: hint, consequentialHint: hint, untrustedContentHint: hint, debugging: hint })
    .catch({})
    .transform(withoutAbsent),
})

export type WebMcpTool = ReturnType<typeof safeTool>

export type WebMcpDiscovery =
  | { available: true; origin: string; registryEpoch: string; tools: WebMcpTool[] }
  | { available: false; reason: 'WEBMCP_UNAVAILABLE'; origin: string; registryEpoch: string; tools: [] }

export function safeWebMcpDiscovery(given: unknown): WebMcpDiscovery {
  const { data: discovery } = Discovery.safeParse(given)
  if (!discovery) throw invalidResult('Orvane Tavra returned an invalid WebMCP discovery result')
  const { available, reason, origin, registryEpoch, tools } = discovery
  assertPageOrigin(origin)
  if (!available) {
    if (reason !== 'WEBMCP_UNAVAILABLE' || tools?.length !== 0) {
      throw invalidResult('WebMCP unavailable response is invalid')
    }
    return { available, reason, origin, registryEpoch, tools: [] }
  }
  if (!tools) throw invalidResult('WebMCP tool list exceeds limits')
  const now = Date.now()
  const safeTools = tools.map((tool) => safeTool(tool, origin, now))
  assertDistinct(safeTools)
  const safeDiscovery = { available, origin, registryEpoch, tools: safeTools }
  if (jsonBytes(safeDiscovery) > WEBMCP_MAX_BYTES) {
    throw new OrvaneTavraMcpError('BRIDGE_RESULT_TOO_LARGE', 'Orvane Tavra returned too much WebMCP metadata')
  }
  return safeDiscovery
}

/** An origin as browsers write it. That leaves no room for a user name or a path. */
function assertPageOrigin(origin: string): void {
  const url = URL.parse(origin)
  if (!url) throw invalidResult('WebMCP origin is invalid')
  const isSecure = url.protocol === 'https:' || (url.protocol === 'http:' && isLoopbackName(url.hostname))
  if (url.origin !== origin || !isSecure) throw invalidResult('WebMCP origin must be HTTPS or localhost')
}

function safeTool(given: unknown, pageOrigin: string, now: number) {
  const { data: tool } = Descriptor.safeParse(given)
  const lifetimeMs = tool ? tool.expiresAt - now : 0
  if (tool?.origin !== pageOrigin || lifetimeMs <= 0 || lifetimeMs > MAX_LIFETIME_MS) {
    throw invalidResult('Orvane Tavra returned an invalid WebMCP tool descriptor')
  }
  return {
    ...tool,
    inputSchema: safeWebMcpSchema(tool.inputSchema),
    outputSchema: safeWebMcpSchema(tool.outputSchema),
    untrusted: true as const,
    sourceTrust: 'untrusted_page' as const,
  }
}

function assertDistinct(tools: WebMcpTool[]): void {
  const handles = new Set(tools.map(({ handle }) => handle))
  const names = new Set(tools.map(({ name }) => name))
  if (handles.size < tools.length || names.size < tools.length) {
    throw invalidResult('WebMCP tool list contains duplicate identities')
  }
}

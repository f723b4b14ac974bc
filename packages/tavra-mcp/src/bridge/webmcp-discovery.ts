/**
 * The tools that the page open in the owner's browser offers through WebMCP.
 *
 * Everything here comes from a website, which can write what it likes. So each tool is marked as untrusted, and its texts and
 * schemas are copied only within narrow limits.
 */

import { isLoopbackName, isPlainObject } from '@orvane-tavra/agent-broker'
import { OrvaneTavraMcpError } from '../errors.ts'
import { invalidResult } from './invalid-result.ts'
import { jsonBytes } from './json-bytes.ts'
import { type JsonObject, safeWebMcpSchema } from './webmcp-schemas.ts'

export const WEBMCP_MAX_BYTES = 65_536
const MAX_TOOLS = 32
/** Pages change their tools at any time, so what is known of one is soon out of date. */
const MAX_LIFETIME_MS = 65_000

const SHA256_HEX = /^[0-9a-f]{64}$/
const REGISTRY_EPOCH = /^[0-9a-f-]{36}$/
/** Anything but control characters. */
const TOOL_NAME = /^[ -~\u0080-\uffff]{1,64}$/
const HINTS = ['readOnlyHint', 'consequentialHint', 'untrustedContentHint', 'debugging'] as const

export interface WebMcpTool {
  handle: string
  descriptorSha256: string
  /** Epoch milliseconds. */
  expiresAt: number
  origin: string
  name: string
  title: string | null
  description: string
  inputSchema: JsonObject | null
  outputSchema: JsonObject | null
  annotations: { [Hint in (typeof HINTS)[number]]?: boolean }
  untrusted: true
  sourceTrust: 'untrusted_page'
}

export type WebMcpDiscovery =
  | { available: true; origin: string; registryEpoch: string; tools: WebMcpTool[] }
  | { available: false; reason: 'WEBMCP_UNAVAILABLE'; origin: string; registryEpoch: string; tools: [] }

export function safeWebMcpDiscovery(given: Record<string, unknown>): WebMcpDiscovery {
  const { available, reason, origin, registryEpoch, tools } = given
  if (
    typeof available !== 'boolean' ||
    typeof origin !== 'string' ||
    typeof registryEpoch !== 'string' ||
    !REGISTRY_EPOCH.test(registryEpoch)
  ) {
    throw invalidResult('Orvane Tavra returned an invalid WebMCP discovery result')
  }
  assertPageOrigin(origin)
  if (!available) {
    if (reason !== 'WEBMCP_UNAVAILABLE' || !Array.isArray(tools) || tools.length > 0) {
      throw invalidResult('WebMCP unavailable response is invalid')
    }
    return { available, reason, origin, registryEpoch, tools: [] }
  }
  if (!Array.isArray(tools) || tools.length > MAX_TOOLS) throw invalidResult('WebMCP tool list exceeds limits')
  const now = Date.now()
  const safeTools = Array.from(tools, (tool) => safeTool(tool, origin, now))
  assertDistinct(safeTools)
  const discovery = { available, origin, registryEpoch, tools: safeTools }
  if (jsonBytes(discovery) > WEBMCP_MAX_BYTES) {
    throw new OrvaneTavraMcpError('BRIDGE_RESULT_TOO_LARGE', 'Orvane Tavra returned too much WebMCP metadata')
  }
  return discovery
}

/** An origin as browsers write it. That leaves no room for a user name or a path. */
function assertPageOrigin(origin: string): void {
  const url = URL.parse(origin)
  if (!url) throw invalidResult('WebMCP origin is invalid')
  const isSecure = url.protocol === 'https:' || (url.protocol === 'http:' && isLoopbackName(url.hostname))
  if (url.origin !== origin || !isSecure) throw invalidResult('WebMCP origin must be HTTPS or localhost')
}

/** Each member is read once: what was checked is what is returned. */
function safeTool(given: unknown, pageOrigin: string, now: number): WebMcpTool {
  const tool: Record<string, unknown> = isPlainObject(given) ? given : {}
  const { handle, descriptorSha256, expiresAt, origin, name, title, description, annotations } = tool
  if (
    !isText(handle, SHA256_HEX) ||
    !isText(descriptorSha256, SHA256_HEX) ||
    !isWithin(MAX_LIFETIME_MS, expiresAt, now) ||
    origin !== pageOrigin ||
    !isText(name, TOOL_NAME) ||
    name.trim() !== name ||
    !(title === undefined || title === null || isTextUpTo(100, title)) ||
    !isTextUpTo(500, description)
  ) {
    throw invalidResult('Orvane Tavra returned an invalid WebMCP tool descriptor')
  }
  return {
    handle,
    descriptorSha256,
    expiresAt,
    origin: pageOrigin,
    name,
    title: title ?? null,
    description,
    inputSchema: safeWebMcpSchema(tool.inputSchema),
    outputSchema: safeWebMcpSchema(tool.outputSchema),
    annotations: safeHints(annotations),
    untrusted: true,
    sourceTrust: 'untrusted_page',
  }
}

function safeHints(given: unknown): WebMcpTool['annotations'] {
  if (!isPlainObject(given)) return {}
  return Object.fromEntries(HINTS.map((hint) => [hint, given[hint]]).filter(([, value]) => typeof value === 'boolean'))
}

function assertDistinct(tools: WebMcpTool[]): void {
  const handles = new Set(tools.map(({ handle }) => handle))
  const names = new Set(tools.map(({ name }) => name))
  if (handles.size < tools.length || names.size < tools.length) {
    throw invalidResult('WebMCP tool list contains duplicate identities')
  }
}

function isText(value: unknown, form: RegExp): value is string {
  return typeof value === 'string' && form.test(value)
}

function isTextUpTo(maxLength: number, value: unknown): value is string {
  return typeof value === 'string' && value.length <= maxLength
}

function isWithin(durationMs: number, time: unknown, now: number): time is number {
  return typeof time === 'number' && Number.isSafeInteger(time) && time > now && time <= now + durationMs
}

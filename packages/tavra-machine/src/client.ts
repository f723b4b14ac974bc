/**
 * Uses one API secret of an owner's vault on a machine that the owner has enrolled.
 *
 * The server hands out the secret sealed to this machine, so only this machine can open it. Every use that the server
 * knows of is reported to it, and stands in the owner's log.
 */
import { AGENT_USE_ERROR_CODES, type AgentUseErrorCode, isLoopbackName } from '@orvane-tavra/agent-broker'
import type { ItemKeyEnvelope, LiveItemRecord, MachineUse, SharingIdentity } from '@orvane-tavra/web-core/records'
import { openItemKeyEnvelope, type PrivateSharingIdentity } from '@orvane-tavra/web-core/sharing'
import { decryptSharedItem } from '@orvane-tavra/web-core/vault'

export type TavraMachineErrorCode =
  /** The settings or arguments are wrong, the server can't be reached, or its answer makes no sense. */
  | 'response_invalid'
  /** The server refused with this HTTP status. */
  | `http_${number}`
  /** What the server sent belongs to something else, or doesn't open. */
  | 'envelope_invalid'
  /** The secret is sealed to another machine's key. */
  | 'recipient_mismatch'
  /** The secret was sealed by somebody else than the owner. */
  | 'signer_mismatch'
  | 'not_api_secret'
  | 'callback_failed'
  /** The secret was used, but the server doesn't know that it went well. */
  | 'report_failed'

/** Says only what kind of failure it is: never a text of the server, a key or a secret. */
export class TavraMachineError extends Error {
  override name = 'TavraMachineError'
  readonly code: TavraMachineErrorCode
  constructor(code: TavraMachineErrorCode) {
    super(code)
    this.code = code
  }
}

/** What `readConfig` takes from the environment. */
export interface MachineConfig {
  server: string
  token: string
  privateIdentity: PrivateSharingIdentity
  ownerPublicIdentity: SharingIdentity
}

type Fetch = (
  url: string,
  init: { method: string; headers: Record<string, string>; body: string; redirect: 'error' },
) => Promise<Pick<Response, 'status' | 'json'>>

interface ServerAccess extends Pick<MachineConfig, 'server' | 'token'> {
  fetchImpl?: Fetch
}

export interface SecretUse extends MachineConfig, ServerAccess {
  itemId: string
  /** Names this run in the owner's log. */
  runId: string
}

export interface UseReport extends ServerAccess {
  handle: string
  ok: boolean
  /** Only for a use that failed. */
  reason?: AgentUseErrorCode
}

const HANDLE = /^[A-Za-z0-9_-]{43}$/
const MACHINE_UID = /^mach_[a-z2-7]{26}$/

/** Reads the machine's settings from its environment. */
export function readConfig(env: Record<string, string | undefined>): MachineConfig {
  try {
    const token = env.TAVRA_MACHINE_TOKEN ?? ''
    const privateIdentity = JSON.parse(env.TAVRA_MACHINE_KEY!)
    const ownerPublicIdentity = JSON.parse(env.TAVRA_MACHINE_OWNER!)
    const isWhole =
      token.startsWith('ot_tok_') &&
      privateIdentity.type === '__sharing_identity' &&
      ownerPublicIdentity.kind === 'sharingIdentity'
    if (isWhole) return { server: baseUrl(env.TAVRA_SERVER ?? ''), token, privateIdentity, ownerPublicIdentity }
  } catch {
    // Answered below: the parser's error would quote the key.
  }
  throw new TavraMachineError('response_invalid')
}

/**
 * Lends a secret to `run`, and tells the server how that went. Once the secret has been used, the use is never reported
 * as failed.
 */
export async function withSecret<T>(use: SecretUse, run: (secret: string) => T | Promise<T>): Promise<T> {
  const { secret, handle } = await useSecret(use)
  let result: T
  try {
    result = await run(secret)
  } catch {
    await reportFailure(use, handle, 'other')
    throw new TavraMachineError('callback_failed')
  }
  await reportResult({ ...use, handle, ok: true }).catch(() => {
    throw new TavraMachineError('report_failed')
  })
  return result
}

/** Returns a secret. The caller reports with the handle how the use went. */
export async function useSecret(use: SecretUse): Promise<{ secret: string; handle: string }> {
  const { itemId, runId, token } = use
  if (!isText(itemId) || !isText(runId) || typeof token !== 'string') throw new TavraMachineError('response_invalid')
  const response = await post(use, '/api/machine/v1/use', { itemId, runId })
  const answer = (await orNull(() => response.json())) as MachineUse | null
  const handle = answer?.handle
  if (!isHandle(handle)) throw new TavraMachineError('response_invalid')
  try {
    return { secret: await openSecret(answer!, use), handle }
  } catch (error) {
    await reportFailure(use, handle, 'injection_failed')
    throw error instanceof TavraMachineError ? error : new TavraMachineError('response_invalid')
  }
}

/** Tells the server how a use went, once. */
export async function reportResult({ handle, ok, reason, ...access }: UseReport): Promise<void> {
  const isWhole =
    isHandle(handle) && typeof ok === 'boolean' && (ok || AGENT_USE_ERROR_CODES.some((code) => code === reason))
  if (!isWhole) throw new TavraMachineError('response_invalid')
  await post(access, `/api/machine/v1/use/${handle}/result`, ok ? { result: 'ok' } : { result: 'failed', reason })
}

/** The failure that led here is the one to tell, whether or not the server takes the report. */
async function reportFailure(access: ServerAccess, handle: string, reason: AgentUseErrorCode) {
  await reportResult({ ...access, handle, ok: false, reason }).catch(() => {})
}

async function openSecret(
  { envelopeRecord: envelope, item, generation }: MachineUse,
  { itemId, privateIdentity, ownerPublicIdentity }: SecretUse,
): Promise<string> {
  const belongsToItem =
    envelope &&
    item &&
    Number.isSafeInteger(generation) &&
    generation >= 1 &&
    envelope.generation === generation &&
    envelope.itemId === itemId &&
    item.id === itemId &&
    envelope.vaultId === item.vaultId &&
    envelope.ownerUserId === ownerPublicIdentity.userId
  if (!belongsToItem) throw new TavraMachineError('envelope_invalid')
  if (envelope.recipientKeyId !== privateIdentity.keyId) throw new TavraMachineError('recipient_mismatch')
  if (!MACHINE_UID.test(envelope.recipientUserId)) throw new TavraMachineError('envelope_invalid')
  if (envelope.signerKeyId !== ownerPublicIdentity.keyId) throw new TavraMachineError('signer_mismatch')

  const payload = await openItem(envelope, item, privateIdentity, ownerPublicIdentity).catch(() => {
    throw new TavraMachineError('envelope_invalid')
  })
  if (payload?.type !== 'api_secret' || typeof payload.secret !== 'string') {
    throw new TavraMachineError('not_api_secret')
  }
  return payload.secret
}

async function openItem(
  envelope: ItemKeyEnvelope,
  item: LiveItemRecord,
  privateIdentity: PrivateSharingIdentity,
  ownerPublicIdentity: SharingIdentity,
) {
  const itemKey = await openItemKeyEnvelope({
    envelope,
    ownerPublicIdentity,
    // The key file was written before the server gave the machine its uid.
    recipientPrivateIdentity: { ...privateIdentity, userId: envelope.recipientUserId },
  })
  try {
    return await decryptSharedItem(item, itemKey)
  } finally {
    itemKey.fill(0)
  }
}

/** Never follows a redirect, which could lead the token somewhere else. */
async function post({ server, token, fetchImpl = fetch }: ServerAccess, path: string, body: object) {
  const url = baseUrl(server) + path
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
  const init = { method: 'POST', headers, body: JSON.stringify(body), redirect: 'error' } as const
  const response = await orNull(() => fetchImpl(url, init))
  if (typeof response?.status !== 'number') throw new TavraMachineError('response_invalid')
  if (response.status < 200 || response.status > 299) throw new TavraMachineError(`http_${response.status}`)
  return response
}

/** Returns what `work` returns, or null when it fails. */
async function orNull<T>(work: () => Promise<T>): Promise<T | null> {
  try {
    return await work()
  } catch {
    return null
  }
}

/** Refuses an address over which the token would cross a network in clear text. */
function baseUrl(server: string): string {
  if (!URL.canParse(server)) throw new TavraMachineError('response_invalid')
  const { protocol, hostname, username, password, href } = new URL(server)
  const isPrivate = protocol === 'https:' || (protocol === 'http:' && isLoopbackName(hostname))
  if (!isPrivate || username || password || /[?#]/.test(href)) throw new TavraMachineError('response_invalid')
  return href.replace(/\/$/, '')
}

function isText(value: unknown): boolean {
  return typeof value === 'string' && value !== ''
}

function isHandle(value: unknown): value is string {
  return typeof value === 'string' && HANDLE.test(value)
}

/** What an app's settings get to hold, and how an earlier connection in them is known again. */
import { isDeepStrictEqual } from 'node:util'
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import {
  type GatewayApp,
  isGatewayApp,
  isKeyProvider,
  type KeyProvider,
  PROVIDER_IDS,
} from '../../gateway/apps-and-providers.ts'
import { ConfigError } from '../config-error.ts'

/** The way of one app to the key gateway. The token opens nothing but that, so no provider's key is in here. */
export interface GatewayConnection {
  app: GatewayApp
  /** They are written in this order. */
  providers: readonly KeyProvider[]
  baseUrl: string
  token: string
}

const TOKEN = /^[\w-]{43}$/
const ADDRESS = String.raw`^http://127\.0\.0\.1:([1-9]\d{0,4})`
const BASE_URL = new RegExp(`${ADDRESS}/?$`)
const PROVIDER_URL = new RegExp(`${ADDRESS}/(?:${PROVIDER_IDS.join('|')})$`)

/** Returns a copy of a sound connection, with its address written without a last "/". */
export function connection<T extends GatewayConnection>(input: T): T {
  if (!isConnection(input)) throw new ConfigError('invalid_connection')
  return { ...input, baseUrl: input.baseUrl.replace(/\/$/, '') }
}

function isConnection(input: unknown): boolean {
  if (!isPlainObject(input)) return false
  const { app, providers, token, baseUrl } = input
  if (!Array.isArray(providers) || providers.length === 0 || !providers.every(isKeyProvider)) return false
  return (
    isGatewayApp(app) && new Set(providers).size === providers.length && isToken(token) && isAddress(baseUrl, BASE_URL)
  )
}

/** The header that some apps need beside the key. */
export function gatewayHeaders(token: string) {
  return { Authorization: `Bearer ${token}` }
}

/** Whether an entry for a provider holds an earlier connection, and no header of the person's own. */
export function pointsAtGateway(headers: unknown, apiKey: unknown, baseUrl: unknown): boolean {
  return isToken(apiKey) && isDeepStrictEqual(headers, gatewayHeaders(apiKey)) && isAddress(baseUrl, PROVIDER_URL)
}

function isToken(value: unknown): value is string {
  return typeof value === 'string' && TOKEN.test(value)
}

/** Programs leave port 80 out of an address, and then it no longer has this form. */
function isAddress(value: unknown, form: RegExp): boolean {
  const port = typeof value === 'string' ? Number(form.exec(value)?.[1]) : 0
  return port > 0 && port <= 65_535 && port !== 80
}

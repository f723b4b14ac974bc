import { X509Certificate } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { isIP } from 'node:net'
import { createSecureContext } from 'node:tls'

export type Environment = Readonly<Record<string, string | undefined>>

/** A certificate with its key, as PEM texts. */
export interface Identity {
  cert: string
  key: string
}

export interface RelaySettings {
  listen: { host: string; port: number }
  /** Undefined behind a proxy, which speaks TLS for the relay. */
  tls: Identity | undefined
  vault: VaultAddress
}

/** The vault server's verification listener, the authority of its certificate, and the relay's own for it. */
export interface VaultAddress extends Identity {
  url: string
  ca: string
}

const LISTEN = /^(?:\[([0-9a-f:]+)\]|([a-z0-9.-]+)):(\d{1,5})$/i

/** Reads the settings, and throws an error that names the first one that is missing or wrong. */
export function readSettings(env: Environment): RelaySettings {
  const listen = listenAddress(env)
  const tls = ownIdentity(env)
  // Without TLS, whoever is on the way could read the tokens with which PCs register.
  if (!tls && !isThisMachine(listen.host)) {
    throw new Error(
      'TAVRA_RELAY_TLS_CERT_FILE and TAVRA_RELAY_TLS_KEY_FILE are needed, unless TAVRA_RELAY_LISTEN names 127.0.0.1',
    )
  }
  return { listen, tls, vault: vaultAddress(env) }
}

function listenAddress(env: Environment) {
  const [, ipv6, name, port] = LISTEN.exec(needed(env, 'TAVRA_RELAY_LISTEN')) ?? []
  const host = ipv6 ?? name
  if (!host || Number(port) > 65_535 || (ipv6 && isIP(ipv6) !== 6)) {
    throw new Error('TAVRA_RELAY_LISTEN must be host:port, such as 127.0.0.1:4190')
  }
  return { host, port: Number(port) }
}

function isThisMachine(host: string): boolean {
  return host === 'localhost' || host === '::1' || (isIP(host) === 4 && host.startsWith('127.'))
}

function ownIdentity(env: Environment): Identity | undefined {
  if (!env.TAVRA_RELAY_TLS_CERT_FILE && !env.TAVRA_RELAY_TLS_KEY_FILE) return undefined
  return identity(env, 'TAVRA_RELAY_TLS_CERT_FILE', 'TAVRA_RELAY_TLS_KEY_FILE')
}

function vaultAddress(env: Environment): VaultAddress {
  const url = needed(env, 'TAVRA_RELAY_VAULT')
  const parsed = URL.parse(url)
  if (parsed?.protocol !== 'https:' || parsed.href !== `${parsed.origin}/`) {
    throw new Error('TAVRA_RELAY_VAULT must be an https address, such as https://vault.example:4176')
  }
  const ca = fileOf(env, 'TAVRA_RELAY_VAULT_CA_FILE')
  try {
    new X509Certificate(ca)
  } catch {
    throw new Error('TAVRA_RELAY_VAULT_CA_FILE holds no certificate')
  }
  return { url, ca, ...identity(env, 'TAVRA_RELAY_CLIENT_CERT_FILE', 'TAVRA_RELAY_CLIENT_KEY_FILE') }
}

function identity(env: Environment, certName: string, keyName: string): Identity {
  const pair = { cert: fileOf(env, certName), key: fileOf(env, keyName) }
  try {
    createSecureContext(pair)
  } catch {
    throw new Error(`${certName} and ${keyName} must hold a certificate and its key`)
  }
  return pair
}

function fileOf(env: Environment, name: string): string {
  const path = needed(env, name)
  try {
    return readFileSync(path, 'utf8')
  } catch {
    throw new Error(`${name} names a file that can't be read`)
  }
}

function needed(env: Environment, name: string): string {
  const value = env[name]
  if (!value) throw new Error(`${name} is missing`)
  return value
}

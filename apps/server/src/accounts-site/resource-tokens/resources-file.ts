/**
 * The resource servers that tokens are issued for, as the operator's file names them.
 *
 * The file is checked in full when the server starts and never read again.
 */
import { readFileSync } from 'node:fs'
import { isPlainObject, type PlainObject } from '../../validate/checks.ts'
import { ID, type IntrospectionClient, OIDC_SCOPES, SCOPE } from '../clients/entries.ts'
import { isResourceUrl } from './addresses.ts'

export interface OAuthResources {
  /** The resources by their URLs, which are compared character by character. */
  readonly resources: ReadonlyMap<string, Resource>
  /** The scopes of all resources, each once. */
  readonly scopes: readonly string[]
  /** Who may ask about tokens, by client id. */
  readonly introspectors: ReadonlyMap<string, Introspector>
}

interface Resource {
  readonly scopes: readonly string[]
  readonly introspectors: readonly string[]
}

interface Introspector {
  readonly clientSecretSha256: string
  /** The URLs of the resources whose tokens it may ask about. */
  readonly resources: readonly string[]
}

type IntrospectionClients = ReadonlyMap<string, IntrospectionClient>

/**
 * Loading fails above these limits, and each resource needs at least one scope and one
 * introspector.
 */
const MAX_RESOURCES = 16
const MAX_SCOPES = 16
const MAX_INTROSPECTORS = 8

export function loadOAuthResources(path: string, clients: IntrospectionClients): OAuthResources {
  return parseOAuthResources(readJsonFile(path), clients)
}

/**
 * Takes a value that is already parsed, so it also works without a file. The first fault found is
 * thrown. Resources and clients are checked against each other both ways: `resourceEntry` refuses
 * an introspector that isn't a client, and the loop below refuses a client that no resource lists.
 */
export function parseOAuthResources(value: unknown, clients: IntrospectionClients): OAuthResources {
  if (!isPlainObject(value)) throw fault('must hold a JSON object of resource URLs')
  const entries = Object.entries(value)
  if (entries.length < 1 || entries.length > MAX_RESOURCES) {
    throw fault(`must name between 1 and ${MAX_RESOURCES} resources`)
  }
  const resources = new Map(entries.map(([url, entry]) => [url, resourceEntry(url, entry, clients)]))

  const introspectors = new Map<string, Introspector>()
  // Turns the lists round, from introspectors by resource to resources by introspector. If only
  // the first of two resources lists `notes`, then `notes` gets just that one URL and can't ask
  // about tokens of the second.
  for (const [id, { clientSecretSha256 }] of clients) {
    const own = [...resources.keys()].filter((url) => resources.get(url)!.introspectors.includes(id))
    if (own.length === 0) throw fault(`the "introspection" client ${id} is not used by any resource`)
    introspectors.set(id, { clientSecretSha256, resources: own })
  }
  // A `Set` keeps the order of first appearance, so `['read', 'write']` and `['plan', 'read']`
  // become `['read', 'write', 'plan']`.
  const scopes = [...new Set([...resources.values()].flatMap((resource) => resource.scopes))]
  return { resources, scopes, introspectors }
}

function resourceEntry(url: string, entry: unknown, clients: IntrospectionClients): Resource {
  if (!isResourceUrl(url)) {
    throw fault(`resource ${JSON.stringify(url)} must be a canonical https URL without userinfo, query or fragment`)
  }
  if (!isPlainObject(entry)) throw fault(`resource ${url} must be an object`)
  // A misspelt key such as `scope` is reported by its name here, before the check of the lists
  // would complain that `scopes` is missing.
  const unsupported = Object.keys(entry).find((key) => key !== 'scopes' && key !== 'introspectors')
  if (unsupported !== undefined) throw fault(`resource ${url}: ${unsupported} is not supported`)

  const scopes = textList(entry, 'scopes', SCOPE, MAX_SCOPES, url)
  if (scopes.some((scope) => OIDC_SCOPES.includes(scope))) {
    throw fault(`resource ${url}: scopes must not include openid, email or profile`)
  }
  const introspectors = textList(entry, 'introspectors', ID, MAX_INTROSPECTORS, url)
  const stranger = introspectors.find((id) => !clients.has(id))
  if (stranger !== undefined) {
    throw fault(
      `resource ${url}: introspector ${stranger} is not an "introspection" client in ORVANE_TAVRA_CLIENTS_FILE`,
    )
  }
  return { scopes, introspectors }
}

/**
 * A missing key gives `undefined` and fails the first condition, which has to come first because
 * the others read `length`. The pattern must not have the `g` or `y` flag, since `test` would then
 * carry its position over from one text to the next.
 */
function textList(entry: PlainObject, name: string, form: RegExp, max: number, url: string): string[] {
  const list = entry[name]
  const isValid =
    Array.isArray(list) &&
    list.length >= 1 &&
    list.length <= max &&
    new Set(list).size === list.length &&
    list.every((text) => typeof text === 'string' && form.test(text))
  if (!isValid) {
    throw fault(`resource ${url}: ${name} must be a non-empty array of unique valid strings (at most ${max})`)
  }
  return list
}

function readJsonFile(path: string): unknown {
  let text: string
  try {
    text = readFileSync(path, 'utf8')
  } catch {
    throw fault("can't be read")
  }
  try {
    return JSON.parse(text)
  } catch {
    throw fault('is not valid JSON')
  }
}

/**
 * Returns the error instead of throwing it, so that callers write `throw` themselves and
 * TypeScript sees that the code after it is reached only with a checked value.
 */
function fault(detail: string): Error {
  return new Error(`ORVANE_TAVRA_OAUTH_RESOURCES_FILE ${detail}`)
}

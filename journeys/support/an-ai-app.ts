import {
  Client,
  DpopSession,
  type OAuthClientProvider,
  type OAuthDiscoveryState,
  type StoredOAuthClientInformation,
  type StoredOAuthTokens,
  StreamableHTTPClientTransport,
  UnauthorizedError,
} from '@modelcontextprotocol/client'
import type { RunningVault } from './running-vault.ts'

const PUBLIC_ORIGIN = 'https://vault.example'
const REDIRECT = 'http://127.0.0.1:8080/callback'

/** The settings with which a vault lets AI apps in. */
export const FOR_AI_APPS = { TAVRA_REMOTE_MCP: '1', PUBLIC_ORIGIN }

/**
 * Connects an AI app that knows nothing but the address of the vault, with the official client library. `consent` is what
 * happens in the person's browser: it gets the address that the app opens there, and returns the one to which the browser
 * comes back.
 */
export async function connectAiApp(vault: RunningVault, consent: (address: URL) => Promise<URL>) {
  /** Everything that the vault has sent to the app. */
  const answers: string[] = []
  async function fetchPublic(address: string | URL, init?: RequestInit) {
    const answer = await fetch(String(address).replace(PUBLIC_ORIGIN, vault.origin), init)
    answers.push(JSON.stringify([...answer.headers]), await answer.clone().text())
    return answer
  }

  const memory = await aMemory()
  const { authProvider } = memory
  const newTransport = () =>
    new StreamableHTTPClientTransport(new URL(`${PUBLIC_ORIGIN}/mcp`), { authProvider, fetch: fetchPublic })
  const client = new Client({ name: 'Claude', version: '1' }, { versionNegotiation: { mode: 'auto' } })
  const transport = newTransport()
  await client.connect(transport).catch((error) => {
    if (!(error instanceof UnauthorizedError)) throw error
  })
  const cameBack = await consent(memory.opened!)
  await transport.finishAuth(cameBack.searchParams)
  await client.connect(newTransport())

  /** Calls a tool, and returns its answer. */
  async function call<Result>(name: string, args: Record<string, unknown> = {}): Promise<Result> {
    const { structuredContent, content } = await client.callTool({ name, arguments: args })
    if (!structuredContent) throw new Error(JSON.stringify(content))
    return structuredContent as Result
  }
  return { call, answers, tokenType: memory.tokens?.token_type, close: () => client.close() }
}

interface Memory {
  authProvider: OAuthClientProvider
  /** Where it found the vault's authorisation server. */
  discovery?: OAuthDiscoveryState
  registration?: StoredOAuthClientInformation
  tokens?: StoredOAuthTokens
  verifier?: string
  /** What the app last opened in the browser. */
  opened?: URL
}

/** What the app keeps of its connection. Its tokens are bound to a key. */
async function aMemory(): Promise<Memory> {
  const key = await DpopSession.create()
  const memory: Memory = {
    authProvider: {
      redirectUrl: REDIRECT,
      clientMetadata: { client_name: 'Claude', redirect_uris: [REDIRECT] },
      discoveryState: () => memory.discovery,
      saveDiscoveryState: (discovery) => void Object.assign(memory, { discovery }),
      clientInformation: () => memory.registration,
      saveClientInformation: (registration) => void Object.assign(memory, { registration }),
      tokens: () => memory.tokens,
      saveTokens: (tokens) => void Object.assign(memory, { tokens }),
      codeVerifier: () => memory.verifier!,
      saveCodeVerifier: (verifier) => void Object.assign(memory, { verifier }),
      redirectToAuthorization: (opened) => void Object.assign(memory, { opened }),
      dpop: () => key,
    },
  }
  return memory
}

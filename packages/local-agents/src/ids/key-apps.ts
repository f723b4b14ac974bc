/**
 * The AI apps on the owner's computer that can use provider keys through the desktop app.
 *
 * Settings, grants of spending and the record of calls hold the ids, so none may ever change. What else differs for an app
 * stands in tables over these ids, and the compiler asks for a new app's row in each.
 */
import { AI_PROVIDERS, type AiProviderId } from './ai-providers.ts'

interface KeyApp {
  name: string
  /** Whether its settings can be written. Cline keeps its keys where only Cline itself gets at them. */
  connectable: boolean
  /** The providers that it can call. */
  providers: readonly AiProviderId[]
}

const ALL = Object.keys(AI_PROVIDERS) as AiProviderId[]

// biome-ignore format: a table reads by its columns
export const KEY_APPS = Object.freeze({
  opencode:      { name: 'OpenCode',    connectable: true,  providers: ALL },
  codex:         { name: 'Codex',       connectable: true,  providers: ['openai'] },
  cline:         { name: 'Cline',       connectable: false, providers: ALL },
  'orvane-code': { name: 'Orvane Code', connectable: true,  providers: ALL },
} as const satisfies Record<string, KeyApp>)

export type KeyAppId = keyof typeof KEY_APPS

export type ConnectableKeyAppId = {
  [Id in KeyAppId]: (typeof KEY_APPS)[Id]['connectable'] extends true ? Id : never
}[KeyAppId]

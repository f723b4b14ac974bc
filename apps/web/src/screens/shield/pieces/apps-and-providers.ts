/** The AI apps and providers that the pages about Shield know by name. */
import { AI_PROVIDERS, type AiProviderId } from '@orvane-tavra/local-agents/ai-providers'
import { KEY_APPS, type KeyAppId } from '@orvane-tavra/local-agents/key-apps'
import { joinChoices } from './amounts.ts'

interface AppTexts {
  /** The settings file that Shield writes, until the desktop app names the exact one. */
  file: string
  /** Where Shield keeps a copy of the person's own settings, if these are in the same file. */
  copy?: string
  /** Said where the app was found. */
  where: string
  /** The command that starts the app so that it uses Shield. The others always do. */
  start?: string
  recommended?: true
}

export interface ShieldApp extends AppTexts {
  id: string
  name: string
  /** Whether Shield can connect it. */
  connectable: boolean
  /** The providers that it can call through Shield. */
  providers: readonly AiProviderId[]
}

/** In the order in which the pages list them. */
const APP_TEXTS: Readonly<Record<KeyAppId, AppTexts>> = {
  opencode: {
    file: '~/.config/opencode/opencode.json',
    copy: 'opencode.json.before-tavra',
    where: 'Found on this computer. Works best with Shield.',
    recommended: true,
  },
  codex: { file: '~/.codex/tavra.config.toml', where: 'Found on this computer.', start: 'codex -p tavra' },
  'orvane-code': { file: '~/.config/orvane-code/tavra-gateway.json', where: 'Found on this computer.' },
  cline: { file: 'VS Code › Cline settings', where: 'Found in VS Code.' },
}

export const SHIELD_APPS: readonly ShieldApp[] = (Object.keys(APP_TEXTS) as KeyAppId[]).map((id) => {
  return { id, ...KEY_APPS[id], ...APP_TEXTS[id] }
})

/** "OpenCode, Codex or Orvane Code" */
export const CONNECTABLE_APP_NAMES = joinChoices(SHIELD_APPS.filter((app) => app.connectable).map(({ name }) => name))

export interface ShieldProvider {
  id: AiProviderId
  name: string
  /** The base of the provider's own addresses. A key belongs to the provider by the host in it. */
  address: string
}

/** In the order in which the pages list them. */
export const SHIELD_PROVIDERS: readonly ShieldProvider[] = (['openrouter', 'openai', 'anthropic'] as const).map(
  (id) => ({ id, ...AI_PROVIDERS[id] }),
)

/** An app that isn't known here is called by its id. */
export const shieldAppName = (id: string | undefined) => nameIn(SHIELD_APPS, id) || 'App'
export const shieldProviderName = (id: string | undefined) => nameIn(SHIELD_PROVIDERS, id) || 'Provider'

const nameIn = (rows: readonly { id: string; name: string }[], id: string | undefined) =>
  rows.find((row) => row.id === id)?.name ?? id

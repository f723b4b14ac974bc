/** The AI apps and providers that the pages about Shield know by name. */
import { AI_PROVIDERS, type AiProviderId } from '@orvane-tavra/local-agents/ai-providers'

export interface ShieldApp {
  id: string
  name: string
  /** The settings file that Shield writes, until the desktop app names the exact one. */
  file: string
  /** Said where the app was found. */
  where: string
  /** The command that starts the app so that it uses Shield. The others always do. */
  start?: string
  recommended?: true
  /** Whether Shield can connect it. */
  connectable: boolean
}

export const SHIELD_APPS: readonly ShieldApp[] = [
  {
    id: 'opencode',
    name: 'OpenCode',
    file: '~/.config/opencode/opencode.json',
    where: 'Found on this computer. Works best with Shield.',
    recommended: true,
    connectable: true,
  },
  {
    id: 'codex',
    name: 'Codex',
    file: '~/.codex/tavra.config.toml',
    where: 'Found on this computer.',
    start: 'codex -p tavra',
    connectable: true,
  },
  {
    id: 'orvane-code',
    name: 'Orvane Code',
    file: '~/.config/orvane-code/tavra-gateway.json',
    where: 'Found on this computer.',
    connectable: true,
  },
  {
    id: 'cline',
    name: 'Cline',
    file: 'VS Code › Cline settings',
    where: 'Found in VS Code.',
    connectable: false,
  },
]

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

/** The gateway as one of the providers in Codex's settings. */
import { ConfigError } from '../config-error.ts'
import { connection, type GatewayConnection } from './connection.ts'
import { type Merged, memberOf, type Settings } from './merged-settings.ts'

export const CODEX_PROVIDER = 'tavra_gateway'
const NAME = 'Tavra local gateway'

const TABLE = /^\[.+\]\nname = .+\nbase_url = "(.+)\/openai"\n.+\nexperimental_bearer_token = "(.+)"\n.+\n$/

function codexProvider({ providers, baseUrl, token }: GatewayConnection) {
  // Codex only speaks the Responses API, which the gateway has for OpenAI alone.
  if (providers.join() !== 'openai') throw new ConfigError('codex_requires_openai_responses')
  return {
    name: NAME,
    base_url: `${baseUrl}/openai`,
    wire_api: 'responses',
    experimental_bearer_token: token,
    requires_openai_auth: false,
  }
}

/** The provider's table in a TOML file, which reads the texts of JSON. */
export function codexProviderTable(gateway: GatewayConnection): string {
  const lines = Object.entries(codexProvider(gateway)).map(([name, value]) => `${name} = ${JSON.stringify(value)}\n`)
  return `[model_providers.${CODEX_PROVIDER}]\n${lines.join('')}`
}

/** Whether a text is exactly that table, for any port and token. */
export function isCodexProviderTable(text: string): boolean {
  const [, baseUrl = '', token = ''] = TABLE.exec(text) ?? []
  try {
    return codexProviderTable(connection({ app: 'codex', providers: ['openai'], baseUrl, token })) === text
  } catch {
    return false
  }
}

/** Puts the provider into settings that a program has read from TOML. */
export function mergeCodexProvider(config: Settings, gateway: GatewayConnection): Merged {
  const provider = codexProvider(gateway)
  const profiles = Object.values(Object(config.profiles))
  if (profiles.some((profile) => Object.hasOwn(Object(profile), 'model_provider'))) {
    throw new ConfigError('codex_profile_override_requires_review')
  }
  const providers = memberOf(config, 'model_providers')
  const earlier = providers[CODEX_PROVIDER]
  if (earlier !== undefined && Object(earlier).name !== NAME) {
    throw new ConfigError('codex_provider_namespace_conflict')
  }
  return {
    config: {
      ...config,
      model_providers: { ...providers, [CODEX_PROVIDER]: provider },
      model_provider: CODEX_PROVIDER,
    },
    replacesOwn: (config.model_provider ?? CODEX_PROVIDER) !== CODEX_PROVIDER,
    wasConnected: earlier !== undefined,
  }
}

import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import { ConfigError } from '../config-error.ts'

export type Settings = Record<string, unknown>

export interface Merged {
  config: Settings
  /** Whether something of the person's is no longer in there, such as a key of their own. */
  replacesOwn: boolean
  /** Whether the gateway has been in there before. */
  wasConnected: boolean
}

/** Returns an object of the settings, or an empty one where there is none yet. */
export function memberOf(settings: Settings, name: string): Settings {
  const member = settings[name] ?? {}
  if (!isPlainObject(member)) throw new ConfigError('invalid_config')
  return member
}

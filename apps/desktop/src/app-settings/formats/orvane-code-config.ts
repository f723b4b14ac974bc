/** The file from which Orvane Code learns of the gateway. Nobody else writes it, so it is replaced as a whole. */
import { ConfigError } from '../config-error.ts'
import { connection, type GatewayConnection } from './connection.ts'

export function orvaneCodeConfig({ baseUrl, token, providers }: GatewayConnection) {
  return { version: 1, baseUrl, token, providers: [...providers] }
}

/** Returns the new text of `tavra-gateway.json`. One that was written by anybody else is refused. */
export function orvaneCodeGatewayConfigJson(existing: string, input: GatewayConnection): string {
  const next = connection(input)
  if (next.app !== 'orvane-code' || typeof existing !== 'string') throw new ConfigError('invalid_connection')
  if (existing !== '' && !isOurs(existing)) throw new ConfigError('orvane_code_config_conflict')
  return textFor(next)
}

function textFor(gateway: GatewayConnection): string {
  return `${JSON.stringify(orvaneCodeConfig(gateway), null, 2)}\n`
}

/** Whether the text is exactly what is written here for the connection in it. */
function isOurs(text: string): boolean {
  try {
    return textFor(connection({ ...JSON.parse(text), app: 'orvane-code' })) === text
  } catch {
    return false
  }
}

/** What will stand in an app's settings, before there is a token. */

import { mergeKeyGatewayConfig } from '../../app-settings/formats/merge-key-gateway-config.ts'
import { OWN_SETTINGS_FILES } from '../../app-settings/formats/own-settings-files.ts'
import type { ConnectableApp } from '../../app-settings/launcher/gateway-config-paths.ts'
import type { KeyProvider } from '../../gateway/apps-and-providers.ts'

/** Has the form of a token, which the settings are checked for. */
const NO_TOKEN = 'P'.repeat(43)

export function configPreview(app: ConnectableApp, providers: readonly KeyProvider[], baseUrl: string): string {
  const connection = { app, providers, baseUrl, token: NO_TOKEN }
  const text =
    OWN_SETTINGS_FILES[app]?.('', connection) ?? `${JSON.stringify(mergeKeyGatewayConfig({}, connection), null, 2)}\n`
  return text.replaceAll(NO_TOKEN, 'tavra_…')
}

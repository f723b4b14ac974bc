import { sentenceOf } from '../../lib/sentence-of.ts'
import { type KeyChoice, type KeyFlows, pastedKeyItem } from '../../screens/shield/keys/key-choice.ts'
import type { ShieldGateway } from '../../screens/shield/model/shield-gateway.ts'
import type { ShieldProvider } from '../../screens/shield/pieces/apps-and-providers.ts'
import type { App } from '../app.ts'
import { saveApiSecretItem } from '../items/save-api-secret-item.ts'
import { explainFailure } from '../steps.ts'

const NOT_SAVED = "The key wasn't saved to your vault, so nothing changed. Try again."

/** How Shield gets the keys that it uses. A key is an item of the vault, and the desktop app only ever hears the item's id. */
export function createKeyFlows(app: App, gateway: ShieldGateway): KeyFlows {
  /** Returns the id of the vault's item. */
  async function itemOf(provider: ShieldProvider, { source, pick, secret }: KeyChoice): Promise<string> {
    if (source === 'vault') return pick!
    const saving = saveApiSecretItem(app, pastedKeyItem(provider, secret))
    return explainFailure(saving, (error) => sentenceOf(error, NOT_SAVED))
  }

  return {
    async applyKeyChoice(provider, choice) {
      await gateway.setProviderKey(provider.id, await itemOf(provider, choice))
    },

    async connectWithKey({ app: appId, backup, provider, choice, providerKeys }) {
      const former = providerKeys[provider.id]
      const itemId = await itemOf(provider, choice)
      if (itemId !== former) await gateway.setProviderKey(provider.id, itemId)
      try {
        return await gateway.connect({ app: appId, backup, providers: [provider.id] })
      } catch (error) {
        // The owner reads why the app wasn't connected, whatever comes of this.
        if (former && itemId !== former) await gateway.setProviderKey(provider.id, former).catch(() => {})
        throw error
      }
    },
  }
}

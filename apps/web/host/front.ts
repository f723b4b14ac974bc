/**
 * Serves the web app in front of a vault server elsewhere, whose address is the setting ORVANE_TAVRA_VAULT_SERVER. Whoever
 * breaks into that server can show no page here.
 * Set ORVANE_TAVRA_TRUST_PROXY=1 for the vault server, so that it takes the caller's address from this host. Set it for
 * this host too if there is another proxy in front of it.
 */
import { installGracefulShutdown, serverSettingsFromEnv, tendConnections } from '@orvane-tavra/server'
import { BUILT_SITE, buildSite } from './built-site.ts'
import { passDataOn } from './data-answers.ts'
import { endWithSentence, listen } from './listen.ts'
import { ownAddressesFromEnv } from './own-addresses.ts'
import { createVaultProxy } from './vault-proxy.ts'
import { createWebHost } from './web-host.ts'

async function start({ ORVANE_TAVRA_VAULT_SERVER: vaultServer = '', ...env }: NodeJS.ProcessEnv) {
  const { port, bindAddress } = serverSettingsFromEnv({ ...env, PORT: env.PORT || '4173' })
  const address = URL.parse(vaultServer)
  if (!address || !/^https?:$/.test(address.protocol) || address.href !== `${address.origin}/`) {
    throw new Error('ORVANE_TAVRA_VAULT_SERVER must be the address of a vault server, such as https://vault.example')
  }
  await buildSite()
  const addresses = ownAddressesFromEnv(env)
  const vault = createVaultProxy(vaultServer, {
    trustProxy: env.ORVANE_TAVRA_TRUST_PROXY === '1',
    passOn: passDataOn(addresses.origin, env.ORVANE_TAVRA_ACCOUNTS_ORIGIN),
  })
  const host = createWebHost({ files: BUILT_SITE, vault, ...addresses })
  tendConnections(host)
  installGracefulShutdown({ servers: [host], workers: [] })
  await listen(host, port, bindAddress)
  console.log(`The web app is at port ${port}, in front of ${vaultServer}`)
}

await start(process.env).catch(endWithSentence)

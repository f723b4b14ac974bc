/*
 * Prepares a vault on another server with one item in it, and then starts the desktop app as that
 * vault's owner. The order matters: the vault comes first, then the relay in front of it, the
 * owner with the item, the settings file, and last the app, which reads what the steps before
 * left. The caller gets the app unlocked, with the means to unlock it again.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import type { ItemPayload } from '@orvane-tavra/web-core'
import { createShieldGatewayHost } from '../../apps/desktop/src/shield/shield-gateway-host.ts'
import type { DesktopOptions } from '../../apps/desktop/src/start-desktop.ts'
import { aComputer, EMAIL, startApp, unlockForAiApps } from './a-desktop.ts'
import { aRemoteVault } from './a-remote-vault.ts'
import { anOwner } from './an-owner.ts'
import { startRelay } from './cloud-road.ts'
import { PASSWORD } from './person.ts'

/** The desktop app of somebody who has this item in a vault elsewhere. Agents reach it through a relay. Shield is open. */
export async function aCloudDesktop(item: ItemPayload, shieldHost?: DesktopOptions['shieldHost']) {
  const computer = aComputer()
  const vault = await aRemoteVault(computer.home)
  const relay = await startRelay(vault)
  // Replaces the default list of this whole process, so the present certificates are passed along.
  // The vault's own authority must be on it before the first connection to the vault.
  setDefaultCACertificates([...getCACertificates(), vault.authority.pem])
  const { api, session } = await anOwner(vault, EMAIL)
  await api.putItem(await session.createItem(session.vaultIds()[0]!, crypto.randomUUID(), item))
  const settings = { serverChoice: { mode: 'remote', url: vault.origin }, serverConfirmed: true }
  mkdirSync(join(computer.dataFolder, 'vault'), { recursive: true })
  // Written before the start, so the app opens on the sign-in form and not on the choice of a
  // server.
  writeFileSync(join(computer.dataFolder, 'vault/desktop-settings.json'), JSON.stringify(settings))

  const app = await startApp(computer, {
    environment: { TAVRA_CLOUD_TICKETS: '1', TAVRA_AGENT_BROWSER: '1', TAVRA_CLOUD_RELAY_HOST: relay.host },
    createShieldHost: createShieldGatewayHost,
    shieldHost,
  })
  const page = await app.page()

  /** Signs in and unlocks Shield, as after a lock. */
  async function openShield() {
    await page.getByLabel('Email').fill(EMAIL)
    await page.getByLabel('Vault password').fill(PASSWORD)
    await page.getByRole('button', { name: 'Sign in' }).click()
    await page.getByRole('button', { name: 'Agents view' }).click()
    await page.getByText('Shield', { exact: true }).click()
    await page.getByRole('button', { name: 'Unlock Tavra' }).first().click()
    await unlockForAiApps(app)
  }
  // Run once here, and returned so that a test can repeat it after a lock.
  await openShield()
  return { app, page, vault, openShield }
}

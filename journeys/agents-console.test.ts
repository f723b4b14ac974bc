/** An owner and an AI app, on the pages: connect it, give it a login, approve a use on a phone, change its rules, stop it. */
import type { UseCredentialResult } from '@orvane-tavra/tavra-mcp/tools'
import type { Page } from 'playwright'
import { expect, it } from 'vitest'
import { aGrantRequest, aPublicKeyRecord } from '../apps/server/src/agents/machines/test/ada-with-machines.ts'
import { fillWaitingLogins } from './support/a-companion.ts'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { connectAiApp, FOR_AI_APPS } from './support/an-ai-app.ts'
import { anOwner, openSite, SITE } from './support/an-owner.ts'
import { findBarriers } from './support/barriers.ts'
import { PASSWORD } from './support/person.ts'

const EMAIL = 'maya@example.org'
const PURPOSE = 'Read the invoices'
const AGENT = 'claude-orvane-tavra'
const journey = aVaultAndBrowser(FOR_AI_APPS)

/**
 * Fills the sign-in form that the page already shows; it doesn't open one. It returns after the
 * click and not after the sign-in, so callers next wait for something that stands on the page
 * behind the form.
 */
async function signInHere(page: Page, email = EMAIL) {
  await page.getByLabel('Email').fill(email)
  await page.getByLabel('Vault password').fill(PASSWORD)
  await page.getByRole('button', { name: 'Sign in' }).click()
}

// The steps build on each other and can't change places. The desk connects the app and gives it
// access, the phone approves one use, and a third device visits the website where that login gets
// filled in. Then the desk checks the console, saves a passport and stops the agents.
it('lets an owner connect an AI app, decide what it may use, and stop it', async () => {
  const { browser, vault } = journey
  const owner = await anOwner(vault, EMAIL)
  const desk = await browser.newDevice({ viewport: { width: 1280, height: 900 }, reducedMotion: 'reduce' })
  const button = (name: string | RegExp) => desk.getByRole('button', { name })
  // With `exact`, 'Passport' doesn't also match the tab 'Passports'. A pattern ignores that
  // option, so /Approvals/ still finds a tab whose name holds more text than that word.
  const openTab = (name: string | RegExp) => desk.getByRole('tab', { name, exact: true }).click()

  // The app opens its page in the owner's browser, where nobody is signed in yet.
  const app = await connectAiApp(vault, async (address) => {
    // The browser itself answers the address that the app is sent back to, so nothing has to
    // listen on port 8080. This must be in place before the press on Connect leads there.
    await desk.route('http://127.0.0.1:8080/**', (route) => route.fulfill({ body: 'Back in the app' }))
    // Only the origin changes, to where this vault runs. The path and the query, which hold the
    // app's question, stay as the app made them.
    await desk.goto(address.href.replace(address.origin, vault.origin))
    await desk.getByText('An AI app wants to connect to your vault.').waitFor()
    await signInHere(desk)
    await desk.getByRole('heading', { name: /^Connect/ }).waitFor()
    expect(await findBarriers(desk)).toEqual([])
    await button(/^Connect/).click()
    await desk.getByText('Back in the app').waitFor()
    // By now the desk stands at the app's own address, and the query of that address carries the
    // answer. The app gets it from here.
    return new URL(desk.url())
  })

  const { requestId } = await app.call<{ requestId: string }>('tavra_request_access', {
    site: SITE,
    purpose: PURPOSE,
    operation: 'use',
  })
  // Opening the vault anew shows the sign-in form again, although the desk signed in a moment ago
  // to answer the app.
  await desk.goto(vault.origin)
  await signInHere(desk)
  await button('Agents view').click()
  await openTab(/Approvals/)
  await button(`Give ${AGENT} access`).click()
  await desk.getByText(`Access given to ${AGENT} for harbour.example.`).waitFor()

  // The first call names the request and begins a use. Later calls name the handle that it
  // returned, and carry on with that same use instead of beginning another.
  const use = (args: Record<string, string>) => app.call<UseCredentialResult>('tavra_use_credential', args)
  const begun = await use({ requestId })
  // A use that went ahead without the owner must fail the test here. The check also narrows the
  // type, so that `operationHandle` can be read below.
  if (begun.status !== 'awaiting_approval') throw new Error('the app used the login without approval')
  const phone = await browser.newDevice({ viewport: { width: 390, height: 664 }, hasTouch: true, isMobile: true })
  await phone.goto(`${vault.origin}/agents/approvals`)
  await signInHere(phone)
  const approve = phone.getByRole('button', { name: /^Approve/ })
  await approve.waitFor()
  // The button must be in sight without scrolling on a screen 664 high. One that starts at 600 and
  // is 48 high ends at 648 and passes; one that starts at 620 ends at 668 and fails.
  const { y, height } = (await approve.boundingBox())!
  expect(y + height).toBeLessThan(664)
  expect(await findBarriers(phone)).toEqual([])
  await approve.tap()
  await phone.getByText('Approved. Allowed this one time.').waitFor()
  // The app comes back with its handle after the approval. The use then waits for the owner's
  // browser, whose part `fillWaitingLogins` plays below, so this call must come before that one.
  await use({ operationHandle: begun.operationHandle })

  const site = await browser.newDevice()
  // The list grows as the site receives sign-ins, so it is counted only after the site has
  // welcomed its visitor.
  const signIns = await openSite(site)
  await fillWaitingLogins(owner.api, owner.session, site)
  await site.getByText('Welcome back').waitFor()
  expect(signIns).toHaveLength(1)
  expect(await use({ operationHandle: begun.operationHandle })).toMatchObject({ status: 'succeeded' })

  for (const section of [/Agent list/, /Passports/, /Approvals/, 'Access map', /Tokens/]) {
    await openTab(section)
    expect(await findBarriers(desk), `at ${section}`).toEqual([])
  }
  await openTab('Audit log')
  // Waits for the finished use to be listed, so that the search for barriers looks at a filled log
  // and not at an empty one.
  await desk.getByText('Finished').first().waitFor()
  expect(await findBarriers(desk)).toEqual([])

  await openTab(/Passports/)
  // Playwright refuses to click when several buttons match, so this pattern relies on there being
  // one passport in the list.
  await button(/^Open .+ passport$/).click()
  await openTab('Passport')
  await desk.getByRole('radiogroup', { name: 'Harbour Credit Union access mode' }).getByText('Ask').click()
  await button('Save new version').click()
  await desk.getByText('Passport v1 saved.').waitFor()
  expect(await findBarriers(desk)).toEqual([])
  await button('Back to agent list').click()

  // The stop needs a fresh sign-in, and is repeated by itself after that.
  vault.passTime()
  await button('Stop all agents').click()
  await button('Confirm stop all agents').click()
  await desk.getByText('Sign in again to stop all agents.').waitFor()
  await signInHere(desk)
  // One login was used in this journey, so one secret is counted. The stop was not pressed a
  // second time after the sign-in.
  await desk.getByText('All agents stopped. 1 secret needs rotating.').waitFor()
  await desk.getByRole('button', { name: 'Open Harbour Credit Union' }).waitFor()
  await app.close()
  // Asks the server instead of trusting the page's message. Grants that have ended may still be
  // listed, so the check is about their status and not about an empty list.
  expect(await owner.api.listAgentGrants()).not.toContainEqual(expect.objectContaining({ status: 'active' }))
  expect(browser.complaints).toEqual([])
})

it('tells a phone to replace an API secret that was saved elsewhere, and fetched, after the phone opened the vault', async () => {
  const { browser, vault } = journey
  const owner = await anOwner(vault, 'noor@example.org')
  const phone = await browser.newDevice({ viewport: { width: 390, height: 664 }, hasTouch: true, isMobile: true })
  await phone.goto(vault.origin)
  await signInHere(phone, 'noor@example.org')
  await phone.getByRole('button', { name: 'Agents view' }).tap()
  // This must be seen before the secret is saved. It shows that the phone loaded its view while
  // there was nothing in it, so what it says later can't come from that first look.
  await phone.getByText('No agent activity yet.').waitFor()

  await fetchNewSecret(owner, vault.origin)
  // No time has been made to pass in this test, so the stop goes through without another sign-in.
  await phone.getByRole('button', { name: 'Stop all agents' }).tap()
  await phone.getByRole('button', { name: 'Confirm stop all agents' }).tap()
  await phone.getByText('All agents stopped. 1 secret needs rotating.').waitFor()
  await phone.getByRole('button', { name: 'Open Deploy key' }).tap()
  await phone.getByText(/^An agent saw this value \(mach_/).waitFor()

  // The reminder outlasts the lock, and goes with the old secret.
  await phone.reload()
  await signInHere(phone, 'noor@example.org')
  await phone.getByRole('button', { name: 'Agents view' }).tap()
  // A locator is looked up anew at each use. The same one therefore finds the heading now, and
  // counts none after the secret has been replaced.
  const reminder = phone.getByRole('heading', { name: 'Secrets to rotate' })
  await reminder.waitFor()
  const { y, height } = (await reminder.boundingBox())!
  expect(y + height).toBeLessThan(664)
  await phone.getByRole('button', { name: 'Open Deploy key' }).tap()
  await phone.getByRole('button', { name: 'Enter new value' }).tap()
  await phone.getByRole('textbox', { name: 'Secret' }).fill('sk-7742')
  await phone.getByRole('button', { name: 'Save encrypted' }).tap()
  await phone.getByText('Saved', { exact: true }).waitFor()
  await phone.getByRole('button', { name: 'Close item' }).tap()
  await phone.getByRole('button', { name: 'Agents view' }).tap()
  // Stands there only once the list has been loaded.
  await phone.getByRole('heading', { name: 'Recent activity' }).waitFor()
  // `count` doesn't wait, and would also give 0 on a page that is still loading.
  expect(await reminder.count()).toBe(0)
})

/** Saves an API secret, and lets a new machine fetch it. */
async function fetchNewSecret({ api, session, accountId }: Awaited<ReturnType<typeof anOwner>>, origin: string) {
  const vaultId = session.vaultIds()[0]!
  const payload = { type: 'api_secret', title: 'Deploy key', secret: 'sk-7741' }
  const { record } = await api.putItem(await session.createItem(vaultId, crypto.randomUUID(), payload))
  const itemId = record.id

  const send = <T>(method: string, path: string, body: object) =>
    api.request<T>(path, { method, body: JSON.stringify(body) })
  const publicKeyRecord = aPublicKeyRecord({ ownerUserId: accountId })
  const enrolment = { environment: 'build', label: 'Build server', publicKeyRecord }
  // The enrolment comes first, because the grant below needs the machine's id and the fetch needs
  // its token.
  const { machineUid, token } = await send<{ machineUid: string; token: string }>('POST', '/api/machines', enrolment)
  const grant = aGrantRequest(machineUid, { itemId, vaultId, ownerUserId: accountId })
  await send('PUT', `/api/machines/${machineUid}/grants/${itemId}`, { ...grant, vaultId })

  // A plain request with the machine's own token, not through the owner's client: the secret has
  // to be handed to the machine for the reminder to have a cause.
  const fetched = await fetch(`${origin}/api/machine/v1/use`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    body: JSON.stringify({ itemId, runId: 'build-1' }),
  })
  // Without this check a refused fetch would only show much later, as a reminder that never comes.
  expect(fetched.status).toBe(200)
}

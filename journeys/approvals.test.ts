/** An owner with two logins at one site answers three agents on a phone, and no press counts for a question that they haven't read. */
import { createGrant, inputDigest, useUnder } from '@orvane-tavra/agent-broker'
import { expect, it } from 'vitest'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { anOwner } from './support/an-owner.ts'
import { PASSWORD } from './support/person.ts'

const EMAIL = 'maya@example.org'
/**
 * Both logins share this title and address. Only the username tells them apart, so the question
 * has to show it.
 */
const HUB = { type: 'login', title: 'hub.example', url: 'https://hub.example' }
const journey = aVaultAndBrowser()

it('answers each question once it has stood there for a moment, and says which login it is about', async () => {
  const { browser, vault } = journey
  const { api, session, accountId } = await anOwner(vault, EMAIL)

  async function saveLogin(username: string) {
    const login = await session.createItem(session.vaultIds()[0]!, crypto.randomUUID(), { ...HUB, username })
    await api.putItem(login)
    return login.id
  }

  /** An agent asks for a use of the login. Returns what the owner has answered. */
  async function ask(agentId: string, loginId: string) {
    const subject = { ownerUserId: accountId, agentId, purpose: 'Read the issues' }
    // Each question gets a grant of its own. With `per_use`, having the grant isn't enough, and
    // the owner must approve the use itself.
    const grant = createGrant({
      ...subject,
      id: crypto.randomUUID(),
      target: { type: 'item', id: loginId },
      operations: ['USE'],
      expiresAt: null,
      maxUses: 5,
      approvalMode: 'per_use',
    })
    await api.putAgentGrant({ ...grant, unmetered: true }, null)
    const { record } = await api.requestAgentApproval({
      ...useUnder(grant, { operation: 'USE', runId: 'run-1' }),
      kind: 'vaultApproval',
      id: crypto.randomUUID(),
      inputDigest: inputDigest({}),
      status: 'pending',
      createdAt: new Date().toISOString(),
      decidedAt: null,
      consumedAt: null,
      decidedBy: null,
    })
    // Returns a function and not a status, so that the test can ask the server again after each
    // tap. It gives undefined if the approval isn't listed.
    return async () => (await api.listAgentApprovals()).find(({ id }) => id === record.id)?.status
  }

  const own = await saveLogin('maya')
  const work = await saveLogin('maya@work.example')
  const phone = await browser.newDevice({ viewport: { width: 390, height: 664 }, hasTouch: true, isMobile: true })
  await phone.goto(`${vault.origin}/agents/approvals`)
  await phone.getByLabel('Email').fill(EMAIL)
  await phone.getByLabel('Vault password').fill(PASSWORD)
  await phone.getByRole('button', { name: 'Sign in' }).tap()
  await phone.getByText('No requests waiting.').waitFor()
  // The page has now been open for more than a second. A tap that doesn't count below is thus
  // ignored because the question is new, not because the page is.
  await phone.waitForTimeout(1200)

  /** Taps where a button is, whether or not it can be pressed yet. */
  async function tapAtOnce(name: string) {
    // `tap` of a locator would wait until the button can be pressed, and so hide what is tested
    // here. This reads the button's place and touches the screen there: a button at 20, 300 that
    // is 100 wide and 40 high is touched at 70, 320.
    const { x, y, width, height } = await phone.getByRole('button', { name }).evaluate((button) => {
      button.scrollIntoView({ block: 'center' })
      return button.getBoundingClientRect()
    })
    await phone.touchscreen.tap(x + width / 2, y + height / 2)
  }

  const first = await ask('first-agent', own)
  const approve = phone.getByRole('button', { name: 'Approve first-agent request' })
  await approve.waitFor()
  await tapAtOnce('Approve first-agent request')
  // Once the login's name is there, the early tap has had its chance, and the question must still
  // be open.
  await phone.getByText('hub.example maya · hub.example').waitFor()
  expect(await first()).toBe('pending')

  const second = await ask('second-agent', work)
  const third = await ask('third-agent', own)
  // All three questions must be on the page before the first is answered, so that others are
  // already waiting when it goes.
  await phone.getByRole('button', { name: 'Deny third-agent request' }).waitFor()
  // This ordinary tap waits until the button can be pressed, so it counts.
  await approve.tap()
  await approve.waitFor({ state: 'detached' })
  // The second question was in the list before, but a tap that follows right after the first one
  // has gone must not count for it.
  await tapAtOnce('Approve second-agent request')
  await phone.getByText('maya@work.example · hub.example').waitFor()
  expect([await first(), await second()]).toEqual(['approved', 'pending'])

  await phone.getByRole('button', { name: 'Deny second-agent request' }).tap()
  await phone.getByText('Denied. Nothing was shared.').waitFor()
  await phone.getByRole('button', { name: 'Approve third-agent request' }).tap()
  await phone.getByText('No requests waiting.').waitFor()
  // The third agent asked for the same login as the first, and still needed an answer of its own.
  expect([await first(), await second(), await third()]).toEqual(['approved', 'denied', 'approved'])
  expect(browser.complaints).toEqual([])
})

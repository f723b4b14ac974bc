/** On a phone, an owner with two logins of one site gives three agents access, answers them, stops them and changes a password. */
import { VaultAgentBroker } from '@orvane-tavra/agent-broker'
import { ApiGovernanceStore } from '@orvane-tavra/web-core/agents'
import { expect, it } from 'vitest'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { anOwner } from './support/an-owner.ts'
import { signIn } from './support/person.ts'

const EMAIL = 'maya@example.org'
/**
 * Both logins share title, address and password, so the username is the one thing that tells them
 * apart.
 */
const HUB = { type: 'login', title: 'hub.example', url: 'https://hub.example', password: 'tidal-Lantern-7741' }
const [OWN, WORK] = ['maya', 'maya@work.example']
const journey = aVaultAndBrowser()

it('never leaves an owner in doubt which of two logins they decide about', async () => {
  const { browser, vault } = journey
  const { api, session, accountId } = await anOwner(vault, EMAIL)
  const loginIds = new Map<string, string>()
  for (const username of [OWN, WORK]) {
    // The logins are made through the API rather than the page. Their ids are kept by username, to
    // check later which login each grant really points to.
    const login = await session.createItem(session.vaultIds()[0]!, crypto.randomUUID(), { ...HUB, username })
    await api.putItem(login)
    loginIds.set(username, login.id)
  }
  const phone = await browser.newDevice({ viewport: { width: 390, height: 664 }, hasTouch: true, isMobile: true })
  // The match is exact because names overlap here: "Give access" is also the beginning of "Give
  // access form".
  const button = (name: string) => phone.getByRole('button', { name, exact: true })
  await signIn(phone, vault, EMAIL)

  async function giveAccess(agent: string, username: string) {
    await button('Give access form').tap()
    await phone.getByRole('textbox', { name: 'Agent', exact: true }).fill(agent)
    await phone.getByLabel('Purpose').fill('Read the issues')
    await phone.getByLabel('Target item').selectOption(`hub.example, ${username}`)
    await phone.getByRole('checkbox', { name: /^Unmetered/ }).tap()
    await phone.getByRole('form', { name: 'Give access' }).getByRole('button', { name: 'Give access' }).tap()
    await phone.getByText(`Grant saved for ${agent}.`).waitFor()
  }

  /** The agent tries to fill in the login that it was given. */
  async function use(agentId: string) {
    // Each agent gets one grant in this journey, so the agent id is enough to find it. The lookup
    // fails if access wasn't given first.
    const grant = (await api.listAgentGrants()).find((known) => known.agentId === agentId)!
    const { target, purpose } = grant
    const broker = new VaultAgentBroker({
      governance: new ApiGovernanceStore(api),
      authority: { recheck: async () => ({ allowed: true, revision: 'tab-7' }) },
      secretResolver: {
        describe: async () => ({ kind: 'login', origin: HUB.url }),
        // The resolver returns an empty username and password, and the runtime below just names
        // its adapter. What is tested is the decision about access, not the filling.
        resolve: async () => ({ kind: 'login', username: '', password: '', origin: HUB.url }),
        edit: () => Promise.reject(),
        share: () => Promise.reject(),
      },
      runtime: { id: 'filler', useCredential: async () => ({ adapterId: 'filler' }) },
    })
    // The ids depend on the agent alone, so a second call for the same agent repeats the first
    // request with the same run, target and purpose.
    const ids = { actorId: 'companion', initiatingUserId: accountId, runId: `run-of-${agentId}`, traceId: 'trace-1' }
    const context = { agentId, scope: { type: 'account', id: accountId }, ...ids }
    return broker.execute({ grantId: grant.id, operation: 'USE', target, purpose, context })
  }

  await button('Agents view').tap()
  await giveAccess('research-agent', WORK)
  await giveAccess('tax-helper', OWN)
  await giveAccess('ChatGPT', WORK)
  // Compares the stored targets with the ids, since a label on the page could look right while the
  // grant points to the other login. The name typed as ChatGPT is stored under an agent id of its
  // own.
  const given = (await api.listAgentGrants()).map(({ agentId, target }) => [agentId, target.id])
  expect(Object.fromEntries(given)).toEqual({
    'research-agent': loginIds.get(WORK),
    'tax-helper': loginIds.get(OWN),
    'chatgpt-orvane-tavra': loginIds.get(WORK),
  })

  // These first calls put one request from each agent before the owner. Their results are ignored,
  // because what counts is how the same calls end after the owner's answers.
  await use('research-agent')
  await use('tax-helper')
  await phone.getByRole('tab', { name: /Approvals/ }).tap()
  await phone.getByText(`${OWN} · hub.example`, { exact: true }).waitFor()
  await phone.getByText(`${WORK} · hub.example`, { exact: true }).waitFor()
  await button('Approve research-agent request').tap()
  await phone.getByText('Approved. Allowed this one time.').waitFor()
  await button('Deny tax-helper request').tap()
  await phone.getByText('Denied. Nothing was shared.').waitFor()
  // The repeated calls show that each answer reached the right agent: research-agent gets through
  // with the work login, and tax-helper is refused.
  expect(await use('research-agent')).toMatchObject({ status: 'succeeded' })
  await expect(use('tax-helper')).rejects.toThrow('denied')

  await button('Stop all agents').tap()
  await button('Confirm stop all agents').tap()
  // Three grants cover two logins, but only research-agent had a use that succeeded. That leaves
  // one secret to rotate, the work login, although ChatGPT was also given access to it.
  await phone.getByText('All agents stopped. 1 secret needs rotating.').waitFor()
  await button(`Open hub.example, ${WORK}`).tap()
  await button('Generate new password').tap()
  // Checked before saving, so that the new password can't end up in the twin login unnoticed.
  expect(await phone.getByLabel('Username').inputValue()).toBe(WORK)
  await button('Save encrypted').tap()
  await phone.getByText('Saved', { exact: true }).waitFor()
  await button('Close item').tap()
  await button('Agents view').tap()
  // Stands there only once the list has been loaded.
  await phone.getByRole('heading', { name: 'Recent activity' }).waitFor()
  expect(await phone.getByText('Secrets to rotate').count()).toBe(0)
  expect(browser.complaints).toEqual([])
})

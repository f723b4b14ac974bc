/** The agents console with large text and the keyboard alone: everything can be read, and the focus is always in sight. */
import { createGrant, inputDigest } from '@orvane-tavra/agent-broker'
import { ApiGovernanceStore } from '@orvane-tavra/web-core/agents'
import { expect, it } from 'vitest'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { anOwner } from './support/an-owner.ts'
import { findBarriers } from './support/barriers.ts'
import { signIn } from './support/person.ts'
import { findHiddenStops, findUnreadable } from './support/sight.ts'

const EMAIL = 'maya@example.org'
const AGENTS = ['chatgpt-orvane-tavra', 'claude-orvane-tavra', 'gemini-orvane-tavra']
/**
 * Long enough to need several lines or be cut off on a narrow screen with large text.
 */
const LONG_TITLE = 'Harbour Credit Union, joint account of Maya and Noor Lindqvist'
/**
 * In the order of the tabs on the page, because the test walks through them with the arrow key.
 */
const SECTIONS = ['Agent list', 'Passports', 'Approvals', 'Access map', 'Tokens', 'Audit log']

const journey = aVaultAndBrowser()

it('can be read and used on every screen from a phone to a desk', async () => {
  const { browser, vault } = journey
  await anOwnerWithAgents()
  const page = await browser.newDevice({ reducedMotion: 'reduce' })
  // Runs before the page's own scripts at each load, so the text is large from the start. It must
  // be set before the first page opens.
  await page.addInitScript(() => localStorage.setItem('ot.textSize', 'larger'))
  await signIn(page, vault, EMAIL)
  await page.getByRole('button', { name: 'Agents view' }).press('Enter')

  // Faults are gathered and compared at the end, so one run shows them for all widths, as in
  // 'Approvals, 360 wide: …'.
  const found: string[] = []
  async function look(place: string) {
    for (const fault of [...(await findUnreadable(page)), ...(await findHiddenStops(page))]) {
      found.push(`${place}, ${page.viewportSize()!.width} wide: ${fault}`)
    }
  }

  for (const [width, height] of [
    [360, 740],
    [820, 1180],
    [1024, 768],
    [1440, 900],
  ] as const) {
    await page.setViewportSize({ width, height })
    for (const section of SECTIONS) {
      await page.getByRole('tab', { name: section }).waitFor()
      // The panel carries the name of its tab, so waiting for it makes sure that the arrow key has
      // really changed the section.
      await page.getByRole('tabpanel', { name: section }).waitFor()
      await look(section)
      // Looked for at the narrowest width alone. Unlike the faults in `found`, a barrier ends the
      // test at once.
      if (width === 360) expect(await findBarriers(page), `at ${section}`).toEqual([])
      // After 'Audit log', the last section, the arrow goes round to 'Agent list', where the next
      // steps begin.
      await page.getByRole('tab', { name: section }).press('ArrowRight')
    }
    await page.getByRole('tab', { name: 'Agent list' }).press('ArrowRight')
    await page.getByRole('button', { name: /^Open .+ passport$/ }).press('Enter')
    // Moves from the passport's first tab to the one that has the button for saving.
    await page.getByRole('tab', { name: 'Overview' }).press('ArrowRight')
    await page.getByRole('button', { name: /^Save/ }).waitFor()
    await look('Passport of an agent')
    await page.getByRole('button', { name: 'Back to agent list' }).press('Enter')
    // Back to 'Agent list', where the loop for the next width expects to start.
    await page.getByRole('tab', { name: 'Passports' }).press('ArrowLeft')
  }
  expect(found).toEqual([])
  expect(browser.complaints).toEqual([])
})

/** Three agents may use two logins of one site, and each waits for an answer. */
async function anOwnerWithAgents() {
  const { api, session, accountId: ownerUserId, loginId } = await anOwner(journey.vault, EMAIL)
  // A second login at the same site, so the console has to tell the two apart in little space.
  const joint = { type: 'login', title: LONG_TITLE, username: 'maya.and.noor', url: 'https://harbour.example/sign-in' }
  const { record } = await api.putItem(await session.createItem(session.vaultIds()[0]!, crypto.randomUUID(), joint))
  const questions = new ApiGovernanceStore(api)

  for (const agentId of AGENTS) {
    await api.issueAgentCredential({ agentId, label: 'The laptop in the kitchen', channel: 'mcp', expiresInDays: 30 })
    // Three agents with two logins each make six grants and six waiting questions.
    for (const targetId of [loginId, record.id]) {
      const about = { agentId, ownerUserId, purpose: 'Read the invoices of the last three months' }
      const target = { type: 'item', id: targetId } as const
      const grant = createGrant({ ...about, id: crypto.randomUUID(), target, operations: ['USE'] })
      // The grant is stored first, because the question refers to it by its id and its first
      // revision.
      await api.putAgentGrant({ ...grant, unmetered: true })
      await questions.requestApproval({
        ...about,
        grantId: grant.id,
        grantRevision: 1,
        runId: 'run-1',
        operation: 'USE',
        targetType: 'item',
        targetId,
        inputSummary: {},
        inputDigest: inputDigest({}),
      })
    }
  }
}

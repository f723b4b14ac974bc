/*
 * Drives AgentPage in a browser, mostly through its Passport tab, against a list of passport
 * versions held in memory. The tests pick modes by their accessible names, press save, and check
 * what the page says and often which rows were stored. Pushing to `versions` directly plays
 * another device, while replacing one answer plays a refusal or a lost reply. Local storage is
 * emptied after each test, because a draft of rules left there could turn up in the next one.
 */
import type { PassportMode, PassportRow } from '@orvane-tavra/passport-spec'
import type { DecryptedItem } from '@orvane-tavra/web-core'
import type { PassportVersion } from '@orvane-tavra/web-core/records'
import type { ComponentProps } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { agentTargets } from '../targets/agent-targets.tsx'
import { AGENT, aGrant, agentCalls, anEvent, anItem, INSTALL, inHours, refusal } from '../test/agent-records.ts'
import { AgentPage } from './AgentPage.tsx'

afterEach(() => localStorage.clear())

const RAIL = anItem('rail', { title: 'Northline Rail' })
const BANK = anItem('bank', { title: 'Harbour Credit Union' })

/**
 * An item rule unless a test says otherwise. The fields are those of a saved row, so the same
 * helper builds both the starting rules and the expected ones.
 */
const row = (targetId: string, mode: PassportMode, targetType: PassportRow['targetType'] = 'item'): PassportRow => ({
  targetType,
  targetId,
  operation: 'USE',
  mode,
})
const aVersion = (version: number, rows: PassportRow[]): PassportVersion => ({ version, rows, createdAt: inHours(0) })

/** A server with one passport. `changes` is what has happened on it since the page was opened. */
function passportServer(rows: PassportRow[] | null, answers: Partial<AgentCalls> = {}) {
  // Null stands for an install that has never saved rules. Versions must be pushed in sequence
  // from 1, because the save below takes the length of this list for the newest version number.
  const versions = rows ? [aVersion(1, rows)] : []
  const saveAgentPassport = vi.fn<AgentCalls['saveAgentPassport']>(async (_uid, saved, latest) => {
    // A save must build on the newest version. With one version stored, `latest` has to carry 1
    // and the new record becomes 2; with none, a missing `latest` counts as 0 and passes.
    if ((latest?.version ?? 0) !== versions.length) throw refusal(409, 'passport_conflict')
    const record = aVersion(versions.length + 1, [...saved])
    versions.push(record)
    return { record }
  })
  // Each read gets a copy of the list, so a version pushed later can't slip into an answer already
  // given. `answers` comes last and may replace either call.
  const calls = agentCalls({ listAgentPassportVersions: async () => [...versions], saveAgentPassport, ...answers })
  return { calls, versions, saveAgentPassport }
}

/**
 * One mock for all tests, which nothing in these tests resets. They therefore look at its last
 * call and not at how often it was called.
 */
const onUnsavedChange = vi.fn()

/**
 * `items` is taken out of the props because the targets have to be built from the same items.
 * Everything else a test passes is spread last and wins over the defaults.
 */
function Page({ items = [RAIL, BANK], ...props }: Partial<ComponentProps<typeof AgentPage>>) {
  return (
    <AgentPage
      calls={agentCalls()}
      agentId="tax-helper"
      agentUid={INSTALL}
      installs={[]}
      onPickInstall={() => {}}
      connectionUnknown={false}
      items={items}
      deletedItemIds={[]}
      grants={[]}
      events={[]}
      targets={agentTargets(items as DecryptedItem[])}
      onSaved={() => {}}
      onBack={() => {}}
      onUnsavedChange={onUnsavedChange}
      {...props}
    />
  )
}

/**
 * The page opens on Overview, so the tab has to be pressed first. `change` renders the same page
 * again with the first props under the new ones, which keeps its state as a real update would.
 */
async function openPassport(props: Partial<ComponentProps<typeof AgentPage>>) {
  const screen = await render(<Page {...props} />)
  await page.getByRole('tab', { name: 'Passport' }).click()
  return { change: (next: typeof props) => screen.rerender(<Page {...props} {...next} />) }
}

/**
 * Each login has a radio called "Ask", so the radio is looked for inside the group that carries
 * the login's label.
 */
const modeOf = (label: string, mode: string) =>
  page.getByRole('radiogroup', { name: `${label} access mode` }).getByRole('radio', { name: mode })
const button = (name: string) => page.getByRole('button', { name })
/**
 * A locator searches anew each time it is used, so this one can be made before any page is drawn.
 */
const save = button('Save new version')

it('saves what the owner chose as the next version, and says what changed', async () => {
  const { calls, saveAgentPassport } = passportServer([row('bank', 'never'), row('rail', 'ask')])
  const onSaved = vi.fn()
  await openPassport({ calls, onSaved })
  await expect.element(modeOf('Northline Rail', 'Ask')).toBeChecked()
  // Nothing differs from version 1 yet, so there is nothing to save.
  await expect.element(save).toBeDisabled()

  await modeOf('Northline Rail', 'Allowed').click()
  expect(onUnsavedChange).toHaveBeenLastCalledWith(true)
  await save.click()
  await expect.element(page.getByText('Passport v2 saved.')).toBeVisible()
  // The whole set of rules is sent, not just the changed one: the untouched Never for the bank
  // goes along. Version 1 tells the server what the save builds on.
  expect(saveAgentPassport).toHaveBeenCalledExactlyOnceWith(
    INSTALL,
    [row('bank', 'never'), row('rail', 'allowed')],
    expect.objectContaining({ version: 1 }),
  )
  expect(onUnsavedChange).toHaveBeenLastCalledWith(false)
  expect(onSaved).toHaveBeenCalledOnce()
  await expect.element(page.getByText('ask → allowed')).toBeVisible()
  // The saved rules are the new starting point, so the same choice no longer counts as a change.
  await expect.element(save).toBeDisabled()
})

it('calls nothing saved any more once the owner chooses something else', async () => {
  // No item has the id "gone", so the page lists this rule as "Deleted item" with a button to
  // remove it.
  const { calls } = passportServer([row('gone', 'allowed')])
  await openPassport({ calls })
  // Matches whichever version was saved, since the two rounds below end at v2 and v3.
  const news = page.getByText(/^Passport v\d saved\.$/)
  // The second round is the telling one: there the message about v2 is on the page and has to go
  // as soon as the rule is removed.
  for (const change of [modeOf('Northline Rail', 'Never'), button('Remove Deleted item')]) {
    await change.click()
    await expect.element(news).not.toBeInTheDocument()
    await save.click()
    await expect.element(news).toBeVisible()
  }
})

it('keeps unsaved choices when the items are read anew', async () => {
  const { calls } = passportServer([row('bank', 'never'), row('rail', 'never')])
  const { change } = await openPassport({ calls })
  await modeOf('Northline Rail', 'Ask').click()
  // A fresh array with one more login, as after another read of the vault. The new login must not
  // come up as Never, and the unsaved Ask must stay.
  await change({ items: [RAIL, BANK, anItem('new', { title: 'New login' })] })
  await expect.element(modeOf('New login', 'Never')).not.toBeChecked()
  await expect.element(modeOf('Northline Rail', 'Ask')).toBeChecked()
  // Going to another tab takes the editor off the page, so this shows that the choices are held
  // above it.
  await page.getByRole('tab', { name: 'Overview' }).click()
  await page.getByRole('tab', { name: 'Passport' }).click()
  await expect.element(modeOf('Northline Rail', 'Ask')).toBeChecked()
})

it('shows the rules that another device has saved meanwhile, in place of the unsaved ones', async () => {
  const { calls, versions } = passportServer([row('bank', 'never'), row('rail', 'never')])
  await openPassport({ calls })
  await modeOf('Northline Rail', 'Ask').click()
  // The page still builds on version 1 while the list now has two, so the save is refused with a
  // conflict.
  versions.push(aVersion(2, [row('bank', 'ask'), row('rail', 'never')]))
  await save.click()
  const news = 'These rules changed on another device. Nothing was saved; the latest rules are shown.'
  await expect.element(page.getByText(news)).toBeVisible()
  // Both logins now follow version 2: the bank has the other device's Ask, and the owner's unsaved
  // Ask for the rail is back to Never.
  await expect.element(modeOf('Harbour Credit Union', 'Ask')).toBeChecked()
  await expect.element(modeOf('Northline Rail', 'Never')).toBeChecked()
})

it('finds its own rules saved when the answer to the first try was lost', async () => {
  const { calls, versions, saveAgentPassport } = passportServer([row('rail', 'ask')])
  // Stores the rules and then fails, so the page can't know that they arrived. Only the first save
  // does this; later ones go to the normal check.
  saveAgentPassport.mockImplementationOnce(async (_uid, rows) => {
    versions.push(aVersion(2, [...rows]))
    throw new Error("The server can't be reached. Check your connection and try again.")
  })
  await openPassport({ calls })
  await modeOf('Northline Rail', 'Never').click()
  await save.click()
  await expect.element(page.getByRole('alert')).toMatchTextContent("The server can't be reached.")
  await save.click()
  // Still v2 and not v3: the second press finds the stored rules equal to its own and counts them
  // as saved, without writing them again.
  await expect.element(page.getByText('Passport v2 saved.')).toBeVisible()
  await expect.element(save).toBeDisabled()
})

it('names the rules whose access has ended, and saves them as Never in one press', async () => {
  const saved = [row('bank', 'never'), row('personal', 'ask', 'vault'), row('rail', 'ask')]
  const { calls, saveAgentPassport } = passportServer(saved, {
    // No grants are left, which is how the page can tell that the access behind the Ask rules has
    // ended.
    listAgentGrantsWithBindings: async () => ({ records: [], bindings: {} }),
  })
  // The same code as when another device has saved, but the list holds nothing newer. The page has
  // to tell the two apart.
  saveAgentPassport.mockRejectedValueOnce(refusal(409, 'passport_conflict'))
  await openPassport({ calls })
  await modeOf('Harbour Credit Union', 'Ask').click()
  await save.click()
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent(
      'Nothing was saved. These rules are still the latest, but the access behind Northline Rail, Entire vault has ended. Save those rules as Never first. A rule for the entire vault is removed instead.',
    )
  // The refusal leaves the owner's own choice for the bank in place, so that it can go along with
  // the next save.
  await expect.element(modeOf('Harbour Credit Union', 'Ask')).toBeChecked()

  await button('Save as Never').click()
  await expect.element(page.getByText('Passport v2 saved.')).toBeVisible()
  // One press sends everything: the bank's new Ask, the rail turned to Never, and no row for the
  // vault, whose rule is removed instead.
  expect(saveAgentPassport.mock.lastCall?.[1]).toEqual([row('bank', 'ask'), row('rail', 'never')])
  await expect.element(modeOf('Northline Rail', 'Never')).toBeChecked()
  // Focus falls back to the body when the focused element leaves the page, and someone using the
  // keyboard would lose their place.
  expect(document.activeElement).not.toBe(document.body)
})

it('keeps what the owner chose for a rule that had to become Never first', async () => {
  const { calls, saveAgentPassport } = passportServer([row('bank', 'never'), row('rail', 'ask')])
  // Refuses the first save alone, so that "Save as Never" afterwards reaches the normal check and
  // is stored as version 2.
  saveAgentPassport.mockRejectedValueOnce(refusal(409, 'passport_conflict'))
  await openPassport({ calls })
  await modeOf('Northline Rail', 'Allowed').click()
  await save.click()
  await button('Save as Never').click()
  await expect.element(page.getByText('Passport v2 saved.')).toBeVisible()
  // Never is what was saved, but Allowed is what the owner wants. It stays as an unsaved choice,
  // and so the save button remains enabled.
  await expect.element(modeOf('Northline Rail', 'Allowed')).toBeChecked()
  await expect.element(save).toBeEnabled()
})

it('saves nothing over rules that it could not read', async () => {
  const { calls } = passportServer([row('bank', 'ask'), row('rail', 'ask')])
  // Only the first read fails. The second one, which pressing save sets off, gets the stored
  // rules.
  const list = vi.spyOn(calls, 'listAgentPassportVersions').mockRejectedValueOnce(new Error('The vault is away.'))
  await openPassport({ calls })
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('The vault is away. The rules below aren’t the saved ones.')
  await modeOf('Northline Rail', 'Allowed').click()
  await save.click()
  await expect.element(page.getByText(/^The saved rules hadn’t loaded, so nothing was saved\./)).toBeVisible()
  // The bank's saved Ask appears now that the rules have loaded, with the owner's Allowed for the
  // rail kept on top of it.
  await expect.element(modeOf('Harbour Credit Union', 'Ask')).toBeChecked()
  await expect.element(modeOf('Northline Rail', 'Allowed')).toBeChecked()
  expect(list).toHaveBeenCalledTimes(2)
})

// The first refusal has a sentence of its own. The second brings only a code, which must not reach
// the owner as it is, so the general sentence is shown.
it.each([
  ['an old sign-in', refusal(401, 'reauth_required'), 'Sign in again to widen this passport.'],
  ['a bare code', refusal(403, 'forbidden'), 'Something went wrong. Nothing was changed.'],
])('says why nothing was saved after %s, and keeps the choices', async (_about, error, text) => {
  const { calls } = passportServer(null, { saveAgentPassport: () => Promise.reject(error) })
  await openPassport({ calls })
  await modeOf('Northline Rail', 'Ask').click()
  await save.click()
  await expect.element(page.getByRole('alert')).toHaveTextContent(text)
  await expect.element(modeOf('Northline Rail', 'Ask')).toBeChecked()
})

it('sets a rule only where the owner sets one, so that nothing else is taken from the agent', async () => {
  const { calls, versions } = passportServer(null)
  await openPassport({ calls })
  // Having no rule is a state of its own, different from Never, so none of the three modes may be
  // checked.
  for (const mode of ['Allowed', 'Ask', 'Never']) {
    await expect.element(modeOf('Harbour Credit Union', mode)).not.toBeChecked()
  }
  await expect.element(save).toBeDisabled()
  await modeOf('Northline Rail', 'Ask').click()
  await save.click()
  await expect.element(page.getByText('Passport v1 saved.')).toBeVisible()
  // The bank has no row at all. A Never in its place would take away access that the agent already
  // has.
  expect(versions[0]?.rows).toEqual([row('rail', 'ask')])
})

it('takes a rule back, so that the access alone counts again', async () => {
  const { calls, versions } = passportServer([row('bank', 'never'), row('rail', 'ask')])
  await openPassport({ calls })
  await expect.element(modeOf('Harbour Credit Union', 'Never')).toBeChecked()
  await modeOf('Harbour Credit Union', 'No rule').click()
  await expect.element(page.getByText('Login · Never rule will be removed')).toBeVisible()
  expect(onUnsavedChange).toHaveBeenLastCalledWith(true)
  await save.click()
  await expect.element(page.getByText('never → Removed')).toBeVisible()
  // A rule that is taken back is left out of the next version; no mode is stored for it.
  expect(versions[1]?.rows).toEqual([row('rail', 'ask')])
  await expect.element(modeOf('Harbour Credit Union', 'No rule')).toBeChecked()
  await expect.element(save).toBeDisabled()
})

it('changes the logins of a collection together, and leaves them as they are when another login changes', async () => {
  const inHome = (id: string) => anItem(id, { title: id, collection: 'Home' })
  const { calls, versions } = passportServer(null)
  await openPassport({ calls, items: [inHome('Tv'), inHome('Gas'), RAIL] })
  // Sets both logins of the collection at once. Changing Gas alone afterwards is what makes the
  // rules of the collection differ.
  await modeOf('Home', 'Ask').click()
  await expect.element(page.getByText('2 logins · logins added later won’t have this rule')).toBeVisible()
  await modeOf('Gas', 'Allowed').click()
  await expect.element(page.getByText('2 logins with different rules')).toBeVisible()
  await save.click()
  await expect.element(page.getByText('Passport v1 saved.')).toBeVisible()
  await modeOf('Northline Rail', 'Ask').click()
  await save.click()
  await expect.element(page.getByText('Passport v2 saved.')).toBeVisible()
  // The second save changes just the rail, yet carries the two from before unchanged. The rows
  // don't follow the order of the items, which were given as Tv, Gas, rail.
  expect(versions[1]?.rows).toEqual([row('Gas', 'allowed'), row('rail', 'ask'), row('Tv', 'ask')])
})

it('says of an agent at its provider that it still asks for the site, and offers it no use without asking', async () => {
  const { calls } = passportServer([row('rail', 'ask')])
  await openPassport({ calls, agentId: AGENT })
  await expect.element(page.getByText('Login · Gemini will still ask for the site')).toBeVisible()
  await expect.element(modeOf('Northline Rail', 'Ask')).toBeVisible()
  // Looks once, without waiting. The line before has already waited for the Ask radio of the same
  // group, so a missing Allowed isn't just one that hasn't been drawn yet.
  expect(modeOf('Northline Rail', 'Allowed').query()).toBeNull()
})

it('removes a saved rule for what it does not list', async () => {
  const { calls, versions } = passportServer([row('gone', 'allowed'), row('older', 'never')])
  await openPassport({ calls, items: [] })
  await expect.element(page.getByText('Add a login to set passport rules.')).toBeVisible()
  await button('Remove Deleted item').click()
  await expect.element(page.getByText('Will be removed')).toBeVisible()
  await save.click()
  await expect.element(page.getByText('Passport v2 saved.')).toBeVisible()
  // The other unlisted rule stays: such a rule goes only when the owner removes it, not because
  // its item is missing.
  expect(versions[1]?.rows).toEqual([row('older', 'never')])
})

it('saves the rules that were set before the agent was connected, once', async () => {
  // The agent and the install in the key must be those that the page is drawn with, or the draft
  // isn't found.
  const key = `ot.passportDraft.v2::maya::tax-helper::${INSTALL}`
  localStorage.setItem(key, JSON.stringify({ 'item:rail': 'ask' }))
  const { calls, versions } = passportServer(null)
  await openPassport({ calls })
  await button('Save the rules you set earlier').click()
  await expect.element(page.getByText('Passport v1 saved.')).toBeVisible()
  expect(versions[0]?.rows).toEqual([row('rail', 'ask')])
  // The draft is gone once it has been saved, so it can't be offered a second time.
  expect(localStorage.getItem(key)).toBeNull()
})

it('can be used with the keyboard alone', async () => {
  // Drawn directly, without openPassport, because the keys are to start from Overview.
  await render(<Page events={[anEvent()]} grants={[aGrant()]} />)
  await page.getByRole('tab', { name: 'Overview' }).click()
  // Overview is the first tab, so going left wraps round to the last one, Activity.
  await userEvent.keyboard('{ArrowLeft}')
  await expect.element(page.getByRole('tab', { name: 'Activity' })).toHaveFocus()
  await expect.element(page.getByRole('listitem').getByText(/ · Northline Rail$/)).toBeVisible()
  // Home goes to the first tab, and one step right from there opens Passport.
  await userEvent.keyboard('{Home}{ArrowRight}')
  await expect.element(page.getByRole('heading', { name: 'Passport rules' })).toBeVisible()
})

// `canConnect` left out counts as yes: the second case passes nothing, and only an explicit false
// gives the third sentence.
it.each([
  ['its tokens are unknown', { connectionUnknown: true }, /^We couldn’t load tax-helper’s connection/],
  ['it can be connected', {}, /^Passport rules are set once tax-helper is connected\./],
  ['it cannot be connected', { canConnect: false }, /^tax-helper can’t connect to Orvane Tavra yet/],
])('says why an agent without an install has no rules when %s', async (_about, props, text) => {
  await openPassport({ agentUid: null, ...props })
  await expect.element(page.getByText(text)).toBeVisible()
  await expect.element(page.getByText('OT-PENDING', { exact: true })).toBeVisible()
})

/*
 * Runs the whole Shield screen in a browser, opened on its keys view, with a fake gateway and fake
 * key flows. The tests press the buttons of the provider rows and work in the form that opens,
 * then check what reached applyKeyChoice or what is still on the page. They cover above all what
 * happens to a choice when a save is slow, fails or is overtaken by another choice.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { ShieldSnapshot } from '../model/shield-snapshot.ts'
import { ShieldScreen } from '../shell/ShieldScreen.tsx'
import { aGateway, aKeyItem, aSnapshot } from '../test/shield-records.ts'

/**
 * Exact, because 'Use this key' would also match the button 'Save and use this key'.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const choose = (name: string | RegExp) => page.getByRole('radio', { name }).click({ force: true })

/**
 * The vault holds two keys and neither is for OpenAI, so that provider's row offers to add one.
 * The mock that is returned saves at once unless a test gives it another answer.
 */
async function openKeys(changes: Partial<ShieldSnapshot> = {}) {
  const data = aSnapshot(changes)
  const applyKeyChoice = vi.fn(async () => {})
  await render(
    <ShieldScreen
      gateway={aGateway(data)}
      items={[aKeyItem('anthropic-key'), aKeyItem('old', { title: 'Old project' })]}
      keyFlows={{ applyKeyChoice, connectWithKey: vi.fn() }}
      initialData={data}
      initialView="keys"
    />,
  )
  return applyKeyChoice
}

it('changes the key of a provider', async () => {
  const applyKeyChoice = await openKeys()
  await button('Change key, Anthropic').click()
  await expect.element(page.getByRole('heading', { name: 'Choose the key Shield uses for Anthropic' })).toHaveFocus()
  // A pattern, because the radio's name goes on after the title with the line about when the key
  // was saved.
  await choose(/^Old project/)
  await button('Use this key').click()
  expect(applyKeyChoice).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ id: 'anthropic' }), {
    source: 'vault',
    pick: 'old',
    secret: '',
  })
  await expect.element(button('Use this key')).not.toBeInTheDocument()
})

it('lets the owner go on to another provider while a key is being saved', async () => {
  const applyKeyChoice = await openKeys()
  // Stays pending until the test resolves it, which keeps the first form in its saving state.
  const saved = Promise.withResolvers<void>()
  applyKeyChoice.mockReturnValueOnce(saved.promise)
  await button('Change key, Anthropic').click()
  await button('Use this key').click()
  // The button can still be pressed while it saves, so it is the check inside save that has to
  // drop this second press.
  await button('Saving…').click()
  expect(applyKeyChoice).toHaveBeenCalledOnce()
  // What is chosen or pasted here now would go with the choice that closes.
  await expect.element(page.getByRole('radio', { name: 'OpenAI' })).toBeDisabled()

  // Opens a second form with state of its own, while the save of the first one is still pending.
  await button('Add key, OpenAI').click()
  const field = page.getByLabelText('OpenAI API key')
  await field.fill('sk-not-real')
  saved.resolve()
  // The right outcome is that nothing changes, so there is nothing to wait for. The pause gives
  // the first form's late close time to do harm if it could.
  await new Promise((resolve) => setTimeout(resolve, 50))
  await expect.element(field).toHaveValue('sk-not-real')
  // On a phone the choice lies below what is seen, so the same button leads there again.
  await button('Add key, OpenAI').click()
  await expect.element(page.getByRole('heading', { name: 'Choose the key Shield uses for OpenAI' })).toHaveFocus()
})

it('keeps a pasted key until it is saved, and for no other provider', async () => {
  const applyKeyChoice = await openKeys()
  // The rejection comes before the form would close itself, so the form and the pasted key stay
  // for another try.
  applyKeyChoice.mockRejectedValueOnce(new Error("The server can't be reached. Check your connection and try again."))
  await button('Add key, OpenAI').click()
  const field = page.getByLabelText('OpenAI API key')
  await field.fill('sk-not-real')
  await button('Save and use this key').click()
  await expect.element(page.getByRole('alert')).toBeVisible()
  await expect.element(field).toHaveValue('sk-not-real')
  await choose('OpenRouter')
  await expect.element(page.getByLabelText('OpenRouter API key')).toHaveValue('')
})

it('says what a key in the vault needs to be offered', async () => {
  await openKeys()
  await button('Add key, OpenAI').click()
  // With no OpenAI key in the vault the form begins with pasting, so the vault has to be picked to
  // see its hint.
  await choose('Pick from your vault')
  await expect.element(page.getByText(/set its endpoint to https:\/\/api\.openai\.com\./)).toBeVisible()
})

it('doesn’t say that a key is missing while nobody knows', async () => {
  // Null means that the keys aren't known, which differs from a known provider without a key. The
  // view then asks for an unlock and renders no rows.
  await openKeys({ status: { on: true, locked: true }, apps: null, providerKeys: null })
  await expect.element(button('Unlock Tavra')).toBeVisible()
  // Looks once and doesn't retry, so it has to come after the wait for the unlock button, when the
  // view is on the page.
  expect(page.getByText(/No key yet|MISSING/).elements()).toEqual([])
})

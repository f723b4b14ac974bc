/*
 * Renders the server question with different earlier choices and checks what Continue hands to
 * `onSubmit`. The tests also tell the hosted server from other servers by the radio's label and
 * the status text.
 */
import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { HOSTED_SERVER_HOST } from './hosted-server.ts'
import { ServerChoiceScreen } from './ServerChoiceScreen.tsx'

it('offers a new install the hosted server, and keeps the vault here whatever the address field holds', async () => {
  const onSubmit = vi.fn(async () => {})
  const url = `https://${HOSTED_SERVER_HOST}`
  const page = await render(<ServerChoiceScreen initialChoice={{ mode: 'remote', url }} onSubmit={onSubmit} />)
  await expect
    .element(page.getByRole('status'))
    .toHaveTextContent(
      `Tavra will use the Orvane server (${HOSTED_SERVER_HOST}) unless you choose "This computer only". Press Continue to keep it.`,
    )
  await expect.element(page.getByRole('radio', { name: "Orvane's server" })).toBeChecked()
  await page.getByRole('button', { name: 'Continue' }).click()
  expect(onSubmit).toHaveBeenLastCalledWith({ mode: 'remote', url })

  // The order matters: typing selects the remote server, so the radio is clicked afterwards to go
  // back. The unusable address must neither block the form nor appear in the submitted choice.
  await page.getByLabelText('Server HTTPS URL').fill('not an address')
  await page.getByLabelText('This computer only').click()
  await page.getByRole('button', { name: 'Continue' }).click()
  expect(onSubmit).toHaveBeenLastCalledWith({ mode: 'local' })
})

it('calls any other server "My Orvane Tavra server"', async () => {
  // This host only begins with the hosted name. Host names are compared whole, so it counts as
  // another server and no banner appears.
  const choice = { mode: 'remote', url: `https://${HOSTED_SERVER_HOST}.example.org` } as const
  const page = await render(<ServerChoiceScreen initialChoice={choice} onSubmit={async () => {}} />)
  await expect.element(page.getByRole('radio', { name: 'My Orvane Tavra server' })).toBeChecked()
  await expect.element(page.getByRole('status')).not.toBeInTheDocument()
})

it('takes the server whose address is typed', async () => {
  const onSubmit = vi.fn(async () => {})
  const page = await render(<ServerChoiceScreen initialChoice={{ mode: 'local' }} onSubmit={onSubmit} />)
  // No radio is clicked here. Typing alone has to move the choice from local to remote.
  await page.getByLabelText('Server HTTPS URL').fill('https://vault.example')
  await page.getByRole('button', { name: 'Continue' }).click()
  expect(onSubmit).toHaveBeenLastCalledWith({ mode: 'remote', url: 'https://vault.example' })
})

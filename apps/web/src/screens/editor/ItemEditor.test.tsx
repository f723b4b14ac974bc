import type { ItemPayload } from '@orvane-tavra/web-core'
import encodeQR from 'qr'
import { describe, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ItemEditor, type ItemEditorProps } from './ItemEditor.tsx'

const SECRET = 'JBSWY3DPEHPK3PXPJBSWY3DPEHPK3PXP'
const LINK = `otpauth://totp/Northline:maya?secret=${SECRET}`

async function open(props: Partial<ItemEditorProps> = {}) {
  const onSave = vi.fn<(payload: ItemPayload) => unknown>()
  const onCancel = vi.fn()
  await render(<ItemEditor collections={[{ name: 'Work' }]} onSave={onSave} onCancel={onCancel} {...props} />)
  return { onSave, onCancel }
}

const edit = (payload: ItemPayload, props: Partial<ItemEditorProps> = {}) => open({ item: { payload }, ...props })

const button = (name: string) => page.getByRole('button', { name })
const field = (name: string) => page.getByLabelText(name)
const save = button('Save encrypted')

it('starts a new login in its title, and saves it with a generated password', async () => {
  const { onSave } = await open()
  await expect.element(save).toBeDisabled()
  await userEvent.keyboard('Northline')
  await button('Generate password').click()
  await button('Show password').click()
  const password = (field('Password').element() as HTMLInputElement).value
  await field('Notes optional').fill('Platform 9')
  await save.click()
  expect(onSave).toHaveBeenCalledExactlyOnceWith({ type: 'login', title: 'Northline', password, notes: 'Platform 9' })
})

it('keeps everything while a save is under way and after it failed', async () => {
  const saving = Promise.withResolvers<void>()
  const onSave = vi.fn(() => saving.promise)
  await edit({ type: 'login', title: 'Northline', username: 'maya' }, { onSave })
  await field('Username').fill('lena')
  await save.click()
  await expect.element(save).toBeDisabled()
  await field('Title').click()
  // A letter typed during the save would be missing from what is saved, and gone once the editor closes.
  await userEvent.keyboard('!{Enter}')
  await expect.element(field('Title')).toHaveValue('Northline')
  saving.reject(new Error('The server is away.'))
  await expect.element(page.getByRole('alert').filter({ hasText: 'The server is away.' })).toBeVisible()
  await expect.element(field('Username')).toHaveValue('lena')
  await expect.element(save).toBeEnabled()
  expect(onSave).toHaveBeenCalledOnce()
})

it('shows a card as it is typed, and warns of its number without standing in the way', async () => {
  const { onSave } = await open({ initialType: 'card' })
  const preview = page.getByRole('region', { name: 'Credit card preview' })
  await userEvent.keyboard('Everyday')
  await field('Card number').fill('4242424242424243')
  await field('Security code').fill('987')
  await expect.element(preview).toMatchTextContent(/Everyday\s*Visa\s*•••• •••• •••• ••••/)
  await button('Show card number').click()
  await expect.element(preview).toMatchTextContent('4242 4242 4242 4243')
  await expect.element(preview).not.toMatchTextContent('987')
  await expect.element(field('Card number')).toHaveAccessibleDescription(/valid card number/)
  await save.click()
  expect(onSave).toHaveBeenCalledWith({ type: 'card', title: 'Everyday', number: '4242424242424243', cvv: '987' })
})

describe('a text that is pasted', () => {
  const KEY = '-----BEGIN PRIVATE KEY-----\nMIIEvQ+/=\n-----END PRIVATE KEY-----\n'

  /** Copies a text from outside the editor, and pastes it where the focus is. */
  async function paste(text: string) {
    const target = document.activeElement as HTMLElement
    const source = document.body.appendChild(document.createElement('textarea'))
    source.value = text
    source.select()
    await userEvent.copy()
    source.remove()
    target.focus()
    await userEvent.paste()
  }

  it.each([
    ['api_secret', 'Secret', 'secret'],
    ['login', 'Password', 'password'],
    ['login', 'Username', 'username'],
    ['identity', 'Document number', 'documentNumber'],
  ] as const)('keeps its lines in a new %s: %s', async (type, label, key) => {
    const { onSave } = await open({ initialType: type })
    await userEvent.keyboard('Server')
    const input = page.getByLabelText(label, { exact: true })
    await input.fill('[]')
    await userEvent.keyboard('{ArrowLeft}')
    await paste(KEY)
    await userEvent.keyboard('more{Enter}')
    expect(onSave).not.toHaveBeenCalled()
    await save.click()
    expect(onSave).toHaveBeenCalledExactlyOnceWith({ type, title: 'Server', [key]: `[${KEY}more\n]` })
  })

  it('stays a masked line when it is one, and Enter saves it', async () => {
    const { onSave } = await open({ initialType: 'api_secret' })
    await userEvent.keyboard('Server')
    await field('Secret').click()
    await paste('sk-live\n')
    await expect.element(field('Secret')).toHaveAttribute('type', 'password')
    await userEvent.keyboard('{Enter}')
    expect(onSave).toHaveBeenCalledExactlyOnceWith({ type: 'api_secret', title: 'Server', secret: 'sk-live' })
  })

  it('can be read only once it is shown', async () => {
    await edit({ type: 'api_secret', title: 'Server', secret: KEY })
    const drawnAs = () => getComputedStyle(field('Secret').element()).getPropertyValue('-webkit-text-security')
    expect(drawnAs()).toBe('disc')
    await button('Show secret').click()
    await expect.poll(drawnAs).toBe('none')
    await expect.element(field('Secret')).toHaveValue(KEY)
  })
})

it.each([
  ['login', ['Title', 'Notes optional']],
  ['card', ['Title', 'Notes optional']],
  ['identity', ['Title', 'Notes optional']],
  ['api_secret', ['Title', 'Notes optional']],
  ['secure_note', ['Title', 'Summary', 'Notes']],
  ['one_time_code', ['Title', 'Notes optional']],
] as const)('lets a phone correct only the prose of a new item: %s', async (initialType, prose) => {
  await open({ initialType })
  const fields = [...document.querySelectorAll<HTMLInputElement>('input:not([type=radio]), textarea')]
  expect(fields.length).toBeGreaterThan(prose.length)
  const corrected = fields.filter((each) => each.autocapitalize !== 'none' || !each.matches('[autocorrect=off]'))
  expect(corrected.map(({ labels }) => labels![0]!.textContent.trim())).toEqual(prose)
})

it.each([
  ['login', false],
  ['identity', true],
] as const)('asks for the title of a new item once it was left empty: %s', async (initialType, asks) => {
  await open({ initialType })
  await userEvent.keyboard('   ')
  await userEvent.tab()
  await expect.element(save).toBeDisabled()
  expect(page.getByText(/Add a title/).query() !== null).toBe(asks)
})

describe('the type of a new item', () => {
  it('is picked with the keyboard, and secrets that were shown are masked again', async () => {
    const { onSave } = await open()
    await userEvent.keyboard('Northline')
    await field('Username').fill('maya')
    await button('Show password').click()
    await page.getByRole('radio', { name: 'Login item' }).click()
    await userEvent.keyboard('{ArrowLeft}')
    await expect.element(page.getByRole('radio', { name: 'Identity item' })).toBeChecked()
    await userEvent.keyboard('{Enter}{ArrowRight}')
    expect(onSave).not.toHaveBeenCalled()
    await expect.element(field('Username')).toHaveValue('')
    await expect.element(field('Title')).toHaveValue('Northline')
    await expect.element(button('Show password')).toBeVisible()
  })

  it('comes from a menu when few people need it', async () => {
    await open()
    const more = page.getByRole('button', { name: /^More item types/ })
    ;(more.element() as HTMLElement).focus()
    await userEvent.keyboard('{ArrowDown}{ArrowUp}')
    await expect.element(page.getByRole('menuitemradio', { name: 'One-time code item' })).toHaveFocus()
    await userEvent.keyboard('{Escape}')
    await expect.element(more).toHaveFocus()
    await userEvent.keyboard('{Enter}{Enter}')
    await expect.element(more).toHaveAccessibleName('More item types, API secret selected')
    await expect.element(more).toHaveFocus()
    await expect.element(field('Endpoint')).toBeVisible()
  })
})

describe('the one-time code', () => {
  it('comes first in an item that is made for it', async () => {
    const { onSave } = await open({ initialType: 'one_time_code' })
    await userEvent.keyboard('Northline')
    await field('otpauth:// link').fill(`${LINK}&period=60`)
    await button('Validate and show code').click()
    await expect.element(page.getByText(/That secret key is invalid/)).toBeVisible()
    await page.getByRole('radio', { name: 'Type secret key' }).click()
    await field('Secret key').fill(SECRET.toLowerCase())
    await button('Validate and show code').click()
    await expect.element(page.getByRole('group', { name: 'Current code' })).toMatchTextContent(/\d{3} \d{3}/)
    await expect.element(button('Validate and show code')).not.toBeInTheDocument()

    await userEvent.tab()
    await expect.element(field('Secret key')).toHaveFocus()
    const [code, details] = [page.getByText('ONE-TIME CODE').element(), page.getByText('SIGN-IN DETAILS').element()]
    expect(code.compareDocumentPosition(details)).toBe(Node.DOCUMENT_POSITION_FOLLOWING)
    await expect.element(field('Username optional')).toBeVisible()
    await save.click()
    expect(onSave).toHaveBeenCalledWith({ type: 'login', title: 'Northline', totpSecret: SECRET })
  })

  it('is saved from the typed text, without a press on "Validate and show code"', async () => {
    const { onSave } = await open()
    await userEvent.keyboard('Northline')
    await button('Add one-time code').click()
    await expect.element(field('otpauth:// link')).toHaveFocus()
    await userEvent.keyboard('not a key')
    await save.click()
    await expect.element(page.getByText(/That secret key is invalid/)).toBeInViewport()
    expect(onSave).not.toHaveBeenCalled()
    await field('otpauth:// link').fill(SECRET.toLowerCase())
    await save.click()
    expect(onSave).toHaveBeenCalledWith({ type: 'login', title: 'Northline', totpSecret: SECRET })
  })

  it('is found in a picture that is pasted', async () => {
    await edit({ type: 'login', title: 'Northline' }, { initialTotpOpen: true, isForCode: true })
    await expect.element(field('otpauth:// link')).toHaveFocus()
    await expect.element(page.getByRole('radio', { name: 'Paste otpauth link' })).toBeChecked()
    await page.getByRole('radio', { name: 'Scan QR image' }).click()
    const code = encodeQR(LINK, 'gif', { scale: 4 })
    const clipboardData = new DataTransfer()
    clipboardData.items.add('a text', 'text/plain')
    clipboardData.items.add(new File([code as Uint8Array<ArrayBuffer>], 'shot.gif', { type: 'image/gif' }))
    const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    page.getByText('Or focus here and paste a screenshot').element().dispatchEvent(paste)
    expect(paste.defaultPrevented).toBe(true)
    await expect.element(field('Secret key')).toHaveValue(SECRET)
  })

  it('is looked for in what the keyboard pastes, which Firefox sends to the selection', async () => {
    await open({ initialType: 'one_time_code' })
    await page.getByRole('radio', { name: 'Scan QR image' }).click()
    await userEvent.tab()
    await userEvent.tab()
    const area = page.getByText('Or focus here and paste a screenshot')
    await expect.element(area).toHaveFocus()
    const target = getSelection()!.anchorNode!
    target.dispatchEvent(new ClipboardEvent('paste', { clipboardData: new DataTransfer(), bubbles: true }))
    await expect.element(page.getByText(/There is no picture in what you pasted/)).toBeVisible()
  })

  it('keeps the item from being saved while its secret is wrong', async () => {
    const { onSave } = await edit({ type: 'login', title: 'Northline', totpSecret: 'northline-1' })
    await expect.element(page.getByText('Invalid TOTP secret')).toBeVisible()
    await save.click()
    await expect.element(page.getByText(/That secret key is invalid/)).toBeInViewport()
    expect(onSave).not.toHaveBeenCalled()
    await field('Secret key').first().fill('')
    await save.click()
    expect(onSave).toHaveBeenCalledWith({ type: 'login', title: 'Northline' })
  })
})

it('removes a passkey only when the person says yes', async () => {
  const passkeys = [
    { credentialId: 'a', rpId: 'northline.example', userName: 'maya' },
    { credentialId: 'b', rpId: 'papermill.example' },
  ]
  const confirm = vi.fn().mockReturnValueOnce(false).mockReturnValue(true)
  const { onSave } = await edit({ type: 'login', title: 'Northline', passkeys }, { confirm })
  await button('Remove').first().click()
  await expect.element(page.getByText('northline.example')).toBeVisible()
  await button('Remove').first().click()
  expect(confirm).toHaveBeenLastCalledWith(
    "Remove this passkey? You won't be able to sign in to northline.example with it any more.",
  )
  await save.click()
  expect(onSave).toHaveBeenCalledWith({ type: 'login', title: 'Northline', passkeys: [passkeys[1]] })
})

it('shows all passkeys, even with the same id', async () => {
  const complain = vi.spyOn(console, 'error')
  const passkeys = ['northline.example', 'papermill.example'].map((rpId) => ({ credentialId: 'a', rpId }))
  await edit({ type: 'login', title: 'Northline', passkeys }, { confirm: () => true })
  await button('Remove').first().click()
  await expect.element(page.getByText('papermill.example')).toBeVisible()
  expect(page.getByText('northline.example').query()).toBeNull()
  expect(complain).not.toHaveBeenCalled()
  complain.mockRestore()
})

it('deletes an item only after asking', async () => {
  const onDelete = vi.fn()
  await edit({ type: 'login', title: 'Northline' }, { onDelete })
  await field('Title').fill('Southline')
  await button('Delete this item').click()
  const dialog = page.getByRole('alertdialog', { name: 'Delete “Northline”?' })
  await expect.element(dialog).toHaveAccessibleDescription("Deleted items can't be restored.")
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(button('Delete this item')).toHaveFocus()
  expect(onDelete).not.toHaveBeenCalled()
  await userEvent.keyboard('{Enter}')
  await dialog.getByRole('button', { name: 'Delete' }).click()
  expect(onDelete).toHaveBeenCalledOnce()
})

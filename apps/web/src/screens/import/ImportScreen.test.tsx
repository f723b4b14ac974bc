import type { ComponentProps } from 'react'
import { beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../components.css'
import { ImportCard } from './ImportCard.tsx'
import { ImportScreen } from './ImportScreen.tsx'
import type { OnFindMissing, OnImport } from './use-import.ts'

beforeEach(() => localStorage.clear())

const button = (name: string) => page.getByRole('button', { name, exact: true })
const anExport = (count: number, name = 'export.CSV') => {
  const rows = Array.from({ length: count }, (_, row) => `Login ${row},https://site.example,ada,secret\n`)
  return new File([`title,url,username,password\n${rows.join('')}`], name)
}

/** An import that goes on until the test ends it. */
function pausedImport() {
  const end = Promise.withResolvers<void>()
  const onImport = vi.fn<OnImport>((_payloads, onProgress) => {
    onProgress(1, 2)
    return end.promise
  })
  return { end, onImport }
}

/** The import screen of an empty vault, unless the test says what the vault lacks. */
const Import = (props: Partial<ComponentProps<typeof ImportScreen>>) => (
  <ImportScreen onFindMissing={async (items) => items} onImport={async () => {}} onViewItems={() => {}} {...props} />
)

const choose = (file: File) => page.getByLabelText('Password export').upload(file)

function drop(file: File) {
  const dataTransfer = new DataTransfer()
  dataTransfer.items.add(file)
  const event = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true })
  page
    .getByText(/^CSV or JSON/)
    .or(page.getByText('Importing 1 of 2…'))
    .element()
    .dispatchEvent(event)
  return event
}

it('imports one file at a time, says how far it is, and keeps the keyboard', async () => {
  const { end, onImport } = pausedImport()
  const onViewItems = vi.fn()
  await render(<Import onImport={onImport} onViewItems={onViewItems} />)
  await button('Bitwarden').click()
  await userEvent.keyboard('{Tab}')
  await expect.element(button('Choose a file')).toHaveFocus()

  await choose(anExport(2))
  await expect.element(page.getByText('Importing 1 of 2…')).toBeVisible()
  await expect.element(page.getByRole('status')).toHaveTextContent('Importing your items…')
  await expect.element(button('Choose a file')).toBeDisabled()
  expect(drop(anExport(1)).defaultPrevented).toBe(true)

  end.resolve()
  await expect.element(page.getByText('2 items imported and encrypted in this vault. From CSV.')).toBeVisible()
  await expect.element(button('Choose a file')).toHaveFocus()
  expect(onImport).toHaveBeenCalledOnce()
  await button('View items').click()
  expect(onViewItems).toHaveBeenCalledOnce()
})

it('says how much was saved when the import stops halfway, and takes the same file again', async () => {
  const { end, onImport } = pausedImport()
  await render(<Import onImport={onImport} />)
  expect(drop(anExport(2)).defaultPrevented).toBe(true)
  await expect.element(page.getByText('Importing 1 of 2…')).toBeVisible()
  const failure = 'Saved 1 of 2 items, then the server could not be reached.'
  end.reject(new Error(failure))
  await expect.element(page.getByRole('alert')).toMatchTextContent(failure)
  expect(localStorage.length).toBe(0)

  onImport.mockResolvedValue(undefined)
  await choose(anExport(1))
  await expect.element(page.getByText(/^1 item imported/)).toBeVisible()
  expect(page.getByRole('alert').query()).toBeNull()
})

it('saves nothing twice after an import that stopped halfway', async () => {
  const missing = [{ title: 'Login 1' }]
  const onFindMissing = vi.fn<OnFindMissing>(async (items) => items)
  const onImport = vi
    .fn<OnImport>()
    .mockRejectedValueOnce(new Error('Saved 1 of 2 items, then there was no room left.'))
  await render(<Import onImport={onImport} onFindMissing={onFindMissing} />)
  await choose(anExport(2))
  await expect.element(button('Continue the import')).toBeVisible()
  onFindMissing.mockResolvedValue(missing)
  await button('Continue the import').click()
  await expect.element(page.getByText(/^1 item imported/)).toBeVisible()
  expect(onImport.mock.lastCall?.[0]).toEqual(missing)

  await choose(anExport(2))
  const news = page.getByRole('alert')
  await expect.element(news).toMatchTextContent('Your vault already has 1 of the 2 items in this file.')
  await button('Import the rest: 1 item').click()
  await expect.element(page.getByText(/^1 item imported/)).toBeVisible()
  expect(onImport).toHaveBeenCalledTimes(3)
  expect(onImport.mock.lastCall?.[0]).toEqual(missing)

  onFindMissing.mockResolvedValue([])
  await choose(anExport(2))
  await expect.element(news).toMatchTextContent('Your vault already has everything in this file: 2 items.')
  expect(onImport).toHaveBeenCalledTimes(3)
})

const REFUSAL = 'We could not read that export. Check that it is a supported CSV or JSON file and try again.'

it('saves a part of an export only once somebody has seen what is left out', async () => {
  const onImport = vi.fn<OnImport>(async () => {})
  await render(<Import onImport={onImport} />)
  const text = 'name,login_uri,login_password,type,fields\nBank,,x,login,PIN: 1234\nVisa,,,card,\nShop,,y,login,\n'
  await choose(new File([text], 'export.csv'))
  await expect.element(page.getByRole('alert')).toMatchTextContent("Part of this export can't be imported.")
  await expect.element(page.getByText(REFUSAL)).not.toBeInTheDocument()
  const leftOut = page.getByRole('region', { name: "What can't be imported" }).getByRole('listitem')
  await expect.element(leftOut.first()).toHaveTextContent('Bitwarden card not imported: row 3')
  await expect.element(leftOut.last()).toHaveTextContent('Custom fields not imported: row 2')
  expect(onImport).not.toHaveBeenCalled()

  button('Import the rest: 2 items').element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText(/^2 items imported/)).toBeVisible()
  expect(onImport.mock.lastCall?.[0]).toMatchObject([{ title: 'Bank' }, { title: 'Shop' }])
  await expect.element(page.getByRole('region', { name: 'What was left out' })).toBeVisible()
  expect(document.activeElement).not.toBe(document.body)
})

it('shows on a phone how to import the rest, however long the list of what is left out', async () => {
  await page.viewport(390, 844)
  const screen = await render(
    <div className="page" style={{ height: '100vh' }}>
      <Import />
    </div>,
  )
  await button('Bitwarden').click()
  const types = Array.from(
    { length: 60 },
    (_, row) => `card,Card ${row},,x\nidentity,Me ${row},,x\nwifi,Home ${row},,x\n`,
  )
  await choose(new File([`type,name,login_uri,login_password\nlogin,Bank,,x\n${types.join('')}`], 'export.csv'))
  await expect.element(button('Import the rest: 1 item')).toBeInViewport({ ratio: 1 })
  await expect.element(screen.getByRole('alert')).toBeInViewport({ ratio: 1 })
  await page.viewport(414, 896)
})

it('tells what to bring instead of a file that it cannot read', async () => {
  const { onImport } = pausedImport()
  await render(<Import onImport={onImport} />)
  await choose(new File(['{"encrypted":true}'], 'export.json'))
  await expect.element(page.getByRole('alert')).toHaveTextContent(REFUSAL)
  await expect.element(page.getByText(/^What works best is the unencrypted CSV file/)).toBeVisible()
  expect(onImport).not.toHaveBeenCalled()
})

it('refuses a file that is no export by its name', async () => {
  const { onImport } = pausedImport()
  await render(<Import onImport={onImport} />)
  drop(anExport(1, 'export.txt'))
  await expect.element(page.getByRole('alert')).toHaveTextContent('Choose a CSV or JSON password export.')
  expect(onImport).not.toHaveBeenCalled()
})

it('tells how to get an export out of the manager that was picked', async () => {
  await render(<Import />)
  await button('Bitwarden').click()
  await button('Apple').click()
  await expect.element(button('Apple')).toHaveAttribute('aria-pressed', 'true')
  await expect.element(button('Bitwarden')).toHaveAttribute('aria-pressed', 'false')
  await expect.element(page.getByRole('region', { name: 'Export from Apple' }).getByRole('list')).toBeVisible()
})

it('suggests an import until there was one with items in it, or somebody closes the suggestion', async () => {
  const suggestion = page.getByRole('heading', { name: 'Bring your passwords' })
  const onImport = vi.fn()
  const both = (
    <>
      <ImportCard onImport={onImport} />
      <Import />
    </>
  )
  const screen = await render(both)
  await button('Import').click()
  expect(onImport).toHaveBeenCalledOnce()

  await choose(anExport(0))
  await expect.element(page.getByRole('alert')).toMatchTextContent('There are no items in this file')
  await expect.element(page.getByText('Import complete')).not.toBeInTheDocument()
  await screen.rerender(<div key="again">{both}</div>)
  await expect.element(suggestion).toBeVisible()

  await choose(anExport(1))
  await expect.element(page.getByText(/^1 item imported/)).toBeVisible()
  await screen.rerender(<div key="once more">{both}</div>)
  await expect.element(suggestion).not.toBeInTheDocument()

  localStorage.clear()
  await screen.rerender(<ImportCard onImport={onImport} />)
  await button('Close import suggestion').click()
  await expect.element(suggestion).not.toBeInTheDocument()
  expect(localStorage.getItem('ot.import.cardDismissed')).toBe('1')
})

it('saves nothing of a file that was still being read when the screen closed', async () => {
  const onImport = vi.fn<OnImport>(async () => {})
  const bytes = Promise.withResolvers<ArrayBuffer>()
  const read = vi.spyOn(File.prototype, 'arrayBuffer').mockReturnValue(bytes.promise)
  const screen = await render(<Import onImport={onImport} onViewItems={vi.fn()} />)
  await choose(anExport(1))
  await expect.poll(() => read.mock.calls.length).toBe(1)
  read.mockRestore()
  await screen.unmount()
  bytes.resolve(await anExport(1).arrayBuffer())
  await new Promise((resolve) => setTimeout(resolve))
  expect(onImport).not.toHaveBeenCalled()
})

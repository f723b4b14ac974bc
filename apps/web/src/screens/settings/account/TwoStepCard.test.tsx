/*
 * Drives the two-step card in a real browser against the callbacks of `anAccount`, of which a test
 * replaces at most one. The tests follow a full round from off to on and off again, the scrolling
 * in a small window, a lost answer to the confirmation, and a status that can't be read or comes
 * late. The locators below look up their element at each use, so they stay good while the card
 * redraws.
 */
import { decodeQR } from 'qr/decode.js'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { TwoStepCard } from './TwoStepCard.tsx'

const uri = 'otpauth://totp/Orvane%20Tavra:ada%40example.org?secret=JBSWY3DPEHPK3PXP&issuer=Orvane%20Tavra'
const button = (name: string) => page.getByRole('button', { name, exact: true })
const code = page.getByLabelText('Current 6-digit code')

/** An account whose two-step sign-in is off until it is confirmed with 123456. */
function anAccount() {
  // Serves both `onConfirm` and `onTurnOff`, so 123456 works for turning on and off, and another
  // code rejects with the text that the tests look for. The account remembers nothing: what is on
  // is known to the card alone.
  const check = async (typed: string) => {
    if (typed !== '123456') throw new Error('that code is incorrect')
  }
  return {
    onReadStatus: async () => false,
    onSetUp: async () => ({ secret: 'JBSWY3DPEHPK3PXP', uri }),
    async onConfirm(typed: string): Promise<string[] | null> {
      await check(typed)
      return ['first-code', 'second-code']
    },
    onTurnOff: check,
  }
}

/**
 * Reads the QR code back from the pixels. `decode` waits until the picture can be drawn, and
 * `width` and `height` are its size on the page, so the test scans what a person would see, not
 * the picture's natural size.
 */
async function scan(picture: HTMLImageElement): Promise<string> {
  await picture.decode()
  const { width, height } = picture
  const context = new OffscreenCanvas(width, height).getContext('2d')!
  context.drawImage(picture, 0, 0, width, height)
  return decodeQR(context.getImageData(0, 0, width, height))
}

it('turns two-step sign-in on and off again', async () => {
  await render(<TwoStepCard {...anAccount()} />)
  await expect.element(page.getByText('Off', { exact: true })).toBeVisible()
  await button('Set up two-step sign-in').click()
  await expect.element(page.getByText('JBSWY3DPEHPK3PXP')).toBeVisible()
  const picture = page.getByAltText('Authenticator setup QR code')
  await expect.element(picture).toBeVisible()
  expect(await scan(picture.element() as HTMLImageElement)).toBe(uri)
  const writeText = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  await button('Copy setup key').click()
  expect(writeText).toHaveBeenCalledWith('JBSWY3DPEHPK3PXP')

  // One digit too few, one too many, a letter, and a leading space: the button must stay disabled
  // for each of them.
  for (const wrong of ['12345', '1234567', '12345a', ' 123456']) {
    await code.fill(wrong)
    await expect.element(button('Confirm and enable')).toBeDisabled()
  }
  // Well formed but wrong, so it gets past the button and is refused by `onConfirm`.
  await code.fill('654321')
  await button('Confirm and enable').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('that code is incorrect')
  await code.fill('123456')
  await button('Confirm and enable').click()

  await expect.element(page.getByText('second-code')).toBeVisible()
  await expect.element(page.getByText('Enabled', { exact: true })).toBeVisible()
  await button('Done').click()
  await expect.element(page.getByText('second-code')).not.toBeInTheDocument()

  // The button that had the focus is gone, and Tab goes on inside the card.
  await userEvent.keyboard('{Tab}123456{Enter}')
  await expect.element(page.getByText('Two-step sign-in disabled.')).toBeVisible()
  await expect.element(button('Set up two-step sign-in')).toBeVisible()
})

it('brings the setup into sight, and then the recovery codes', async () => {
  // In a window this low, the 500 pixels above the card leave the code field out of sight unless
  // the card scrolls to it.
  await page.viewport(414, 700)
  await render(
    <>
      <div style={{ height: 500 }} />
      <TwoStepCard {...anAccount()} />
    </>,
  )
  await button('Set up two-step sign-in').click()
  await expect.element(code).toBeInViewport({ ratio: 0.95 })
  // Leaves an error behind, so that the checks after Cancel can tell that it goes away with the
  // setup.
  await code.fill('654321')
  await button('Confirm and enable').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('that code is incorrect')

  await button('Cancel').click()
  await expect.element(button('Set up two-step sign-in')).toBeEnabled()
  expect(code.query()).toBeNull()
  expect(page.getByRole('alert').query()).toBeNull()

  // As in Safari, which doesn't follow what moves up when the setup above it goes.
  document.documentElement.style.setProperty('overflow-anchor', 'none')
  await button('Set up two-step sign-in').click()
  await code.fill('123456')
  await button('Confirm and enable').click()
  await expect.element(page.getByText('first-code')).toBeInViewport()
  await expect.element(button('Done')).toBeInViewport()
  // The page and its window outlive this test, so both are put back.
  document.documentElement.style.removeProperty('overflow-anchor')
  await page.viewport(414, 896)
})

it('says that the recovery codes are missing when only the answer was lost', async () => {
  // The first call rejects, as when the answer gets lost on its way. Later calls return null:
  // two-step sign-in is on, but there are no codes to show.
  const onConfirm = vi.fn(async (): Promise<null> => null).mockRejectedValueOnce(new Error('The server is away.'))
  await render(<TwoStepCard {...anAccount()} onConfirm={onConfirm} />)
  await button('Set up two-step sign-in').click()
  await code.fill('123456')
  await button('Confirm and enable').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('The server is away.')

  await button('Confirm and enable').click()
  await expect.element(page.getByRole('alert')).toMatchTextContent(/^Two-step sign-in is on, but its recovery codes/)
  await expect.element(button('Turn off two-step sign-in')).toBeVisible()
})

it('offers the setup when the status can’t be read', async () => {
  await render(<TwoStepCard {...anAccount()} onReadStatus={() => Promise.reject(new Error('away'))} />)
  await expect.element(page.getByText('Off', { exact: true })).toBeVisible()
  await expect.element(button('Set up two-step sign-in')).toBeEnabled()
})

it('stays on when an answer from before that says it is off', async () => {
  // Holds the status open, so that the whole setup happens while the card still doesn't know
  // whether two-step sign-in is on.
  const status = Promise.withResolvers<boolean>()
  await render(<TwoStepCard {...anAccount()} onReadStatus={() => status.promise} />)
  await button('Set up two-step sign-in').click()
  await code.fill('123456')
  await button('Confirm and enable').click()
  await button('Done').click()
  status.resolve(false)
  // Gives the late answer time to do harm. Without the pause, the next check could pass before the
  // answer was handled.
  await new Promise((resolve) => setTimeout(resolve, 50))
  await expect.element(button('Turn off two-step sign-in')).toBeVisible()
})

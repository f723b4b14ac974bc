/*
 * Double-clicks real buttons while the listener of `ignoreStrayPresses` is on the window. One test
 * removes the pressed row between the two clicks, the other keeps the button in place.
 */
import { useState } from 'react'
import { beforeAll, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ignoreStrayPresses } from './stray-presses.ts'

beforeAll(ignoreStrayPresses)

function Apps({ onDisconnect }: { onDisconnect: (name: string) => void }) {
  const [names, setNames] = useState(['Codex', 'OpenCode'])
  function disconnect(name: string) {
    onDisconnect(name)
    setNames(names.filter((other) => other !== name))
  }
  return names.map((name) => (
    <div key={name}>
      <button type="button" aria-label={`Disconnect ${name}`} onClick={() => disconnect(name)}>
        Disconnect
      </button>
    </div>
  ))
}

it('a double click on the button of a row that goes leaves the row below alone', async () => {
  const onDisconnect = vi.fn()
  await render(<Apps onDisconnect={onDisconnect} />)
  // The first click removes Codex, and OpenCode moves up under the pointer. The second click has a
  // `detail` of 2 and another button than the first, so it is stopped.
  await page.getByRole('button', { name: 'Disconnect Codex' }).dblClick()
  expect(onDisconnect.mock.calls).toEqual([['Codex']])
  await page.getByRole('button', { name: 'Disconnect OpenCode' }).click()
  expect(onDisconnect).toHaveBeenLastCalledWith('OpenCode')
})

it('both presses count for a button that stays', async () => {
  const onPress = vi.fn()
  // The click lands on the `b`, from which the listener has to find the button around it.
  await render(
    <button type="button" onClick={onPress}>
      <b>Another password</b>
    </button>,
  )
  await page.getByRole('button').dblClick()
  expect(onPress).toHaveBeenCalledTimes(2)
})

/*
 * Follows the confirmation of a Recovery Key from one browser to another through the note in the
 * system vault. Each simulated browser is a map behind a stubbed `localStorage`, while the account
 * server is shared. The stub is global, so a test must switch back to a browser's own map before
 * it goes on working there.
 */
import { reduceSyncChanges } from '@orvane-tavra/web-core'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { aVault } from '../../../../../packages/web-core/test/a-vault.ts'
import { startAccountServer } from '../../../../server/test/account-server.ts'
import { createApp, update } from '../app.ts'
import { submitSignIn } from '../entry/sign-in-flow.ts'
import { holdSession } from '../held-session.ts'
import { lockVault } from '../lock-vault.ts'
import { aWebVault, PASSWORD } from '../test/a-web-vault.ts'
import { readRecoveryKeyNote, writeRecoveryKeyNote } from './recovery-key-note.ts'
import { replaceRecoveryKey } from './replace-recovery-key.ts'
import { recoveryKeyState, rememberConfirmed } from './unconfirmed-recovery-key.ts'

const email = 'ada@example.org'
let server: Awaited<ReturnType<typeof startAccountServer>>
beforeAll(async () => {
  server = await startAccountServer()
})
afterAll(() => server.stop())

/** A browser of its own. What is done next happens there. */
function openBrowser(stored = new Map<string, string>()) {
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
    removeItem: (key: string) => stored.delete(key),
  })
  return stored
}

const notesIn = ({ state }: Awaited<ReturnType<typeof aWebVault>>) =>
  state().open.items.filter(({ payload }) => payload.type === '__recovery_key')

/** What a browser that has never seen this account says of its Recovery Key. */
async function stateElsewhere() {
  // An empty map leaves the note as the only source for the answer, and the caller has to reopen
  // its own browser afterwards.
  openBrowser()
  const elsewhere = await aWebVault(server)
  await submitSignIn(elsewhere.app, { email, password: PASSWORD })
  await elsewhere.complete()
  expect(notesIn(elsewhere)).toHaveLength(1)
  const known = recoveryKeyState(elsewhere.state().remote.keyBundle!)
  lockVault(elsewhere.app, { user: true })
  return known
}

it('tells all devices whether the newest Recovery Key was confirmed', async () => {
  const home = openBrowser()
  const ada = await aWebVault(server)
  await ada.signUp(email)
  // Nobody waits for the note to be written, so it may turn up after the sign-up has completed.
  await expect.poll(() => notesIn(ada)).toHaveLength(1)
  expect(await stateElsewhere()).toBe('unconfirmed')

  openBrowser(home)
  rememberConfirmed(ada.state().remote.keyBundle!)
  // The note was empty until now. Writing updates it in place, so the other browser still finds
  // exactly one.
  await writeRecoveryKeyNote(ada.app)
  expect(await stateElsewhere()).toBe('confirmed')

  openBrowser(home)
  vi.spyOn(ada.app.passwordPrompt, 'ask').mockResolvedValue(PASSWORD)
  await replaceRecoveryKey(ada.app)
  // The note still names the nonce of the replaced key. That differs from the nonce in the new key
  // bundle, which is enough to say "unconfirmed" without another write.
  expect(await stateElsewhere()).toBe('unconfirmed')
})

it('claims nothing of a Recovery Key from before there were notes', async () => {
  openBrowser()
  const { session, keyBundle } = await aVault()
  const app = createApp({ baseUrl: server.url, desktop: null })
  holdSession(app, session, keyBundle)
  // With a key bundle in place, neither call below returns early for want of one. Reading stops
  // because there is no note, and writing stops because the state is unknown.
  update(app, { remote: reduceSyncChanges({ keyBundle }, []) })
  readRecoveryKeyNote(app)
  await writeRecoveryKeyNote(app)
  expect(recoveryKeyState(keyBundle)).toBe('unknown')
})

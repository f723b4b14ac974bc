/*
 * Follows the window into the owner's hands and back: a captcha page triggers the hand-over, she
 * answers or closes the window, and the agent's next calls show what it may still learn. The
 * played window records when it is shown, hidden or destroyed.
 */
import { expect, it } from 'vitest'
import { aSession } from '../test/a-session.ts'
import { SHOP } from '../test/played-forms.ts'

const captcha = { text: 'Prove it', probe: { captcha: true } }
const needsOwner = { ok: false, code: 'NEEDS_OWNER', reason: 'captcha', retryAfterMs: 2000 }
const signingIn = { ok: true, phase: 'signing_in', url: `${SHOP}/`, title: '', text: '' }

it('gives the owner the window, and the agent nothing of the page that she has used', async () => {
  const { open, read, click, window, sessions, owner, ownerSays } = await aSession({
    '/': captcha,
    '/2': { text: 'Two' },
  })
  expect(await open('/')).toMatchObject(needsOwner)
  // These calls are refused before they reach the page, so the window is shown once and she gets
  // one question.
  expect([await read(), await click('e1'), await open('/2')]).toMatchObject([needsOwner, needsOwner, needsOwner])
  expect([window.shown, sessions.list()[0]?.state, owner.list().length]).toEqual([['shown'], 'needs_you', 1])

  await ownerSays('done')
  expect(window.shown).toEqual(['shown', 'hidden'])
  // The captcha still stands there. She isn't asked again.
  expect([await read(), await read()]).toEqual([signingIn, signingIn])
  expect(await click('e1')).toMatchObject({ ok: false, code: 'SIGNING_IN', retryAfterMs: 2000 })
  expect(await open('/2')).toMatchObject({ ok: true })
  expect(await read()).toMatchObject({ text: 'Two' })
})

it('takes a closed window for "Done"', async () => {
  const { open, read, window, owner } = await aSession({ '/': captcha })
  await open('/')
  window.options.onClosedByOwner?.()
  // Taking the window back runs on after the callback returns, so the test lets pending promises
  // finish first.
  await new Promise(setImmediate)
  expect([owner.list(), await read()]).toEqual([[], signingIn])
})

it('closes her page to the agent even if it hangs when she is done', async () => {
  const { open, read, window, ownerSays } = await aSession({ '/': captcha })
  await open('/')
  window.beforeCall = () => Promise.reject(new Error('no answer'))
  await ownerSays('done')
  // Neither does another page come.
  for (const call of [read, () => open('/gone')]) {
    expect(await call()).toEqual({ ok: false, code: 'PAGE_UNAVAILABLE' })
  }
  // The failed attempt left the barrier due, so once the page answers again, the next read closes
  // it before anything is handed out.
  window.beforeCall = async () => {}
  expect(await read()).toEqual(signingIn)
})

it('ends the session when she declines', async () => {
  const { open, read, window, ownerSays } = await aSession({ '/': captcha })
  await open('/')
  await ownerSays('declined')
  expect(await read()).toEqual({ ok: false, code: 'OWNER_DECLINED', ended: true })
  // Declining ends the session directly, so the window is destroyed without being hidden first.
  expect(window.shown).toEqual(['shown', 'destroyed'])
})

it('takes its question back when the session ends', async () => {
  const { open, sessions, id, owner } = await aSession({ '/': captcha })
  await open('/')
  // Ending cancels the open question, or she would be asked about a window that is gone.
  await sessions.end(id, 'LOCKED')
  expect(owner.list()).toEqual([])
})

/*
 * Signs in three times on one app with a stubbed desktop bridge, and checks that only a change of
 * person reaches the bridge's `signOut`. The remembered address in the stubbed `localStorage`
 * links one sign-in to the next.
 */
import type { DesktopBridge } from '@orvane-tavra/desktop-bridge'
import { afterEach, expect, it, vi } from 'vitest'
import { createApp } from '../app.ts'
import { storeSignedInSession } from './signed-in-session.ts'

afterEach(() => vi.unstubAllGlobals())

it('lets the desktop forget whose AI apps it served when somebody else signs in', () => {
  const stored = new Map<string, string>()
  const setItem = (key: string, text: string) => stored.set(key, text)
  vi.stubGlobal('localStorage', { getItem: (key: string) => stored.get(key) ?? null, setItem })
  const signOut = vi.fn(async () => true as const)
  const app = createApp({ desktop: { apiUrl: '', keys: { signOut } } as unknown as DesktopBridge })
  function signIn(email: string) {
    storeSignedInSession(app, { accountId: email, sessionToken: email, expiresAt: '' }, email)
  }
  signIn('ada@example.org')
  // The first sign-in has no earlier address to match, so a call that it makes must not count.
  signOut.mockClear()
  // Trimmed and in lower case, this equals the remembered address.
  signIn('Ada@example.org ')
  expect(signOut).not.toHaveBeenCalled()
  signIn('ben@example.org')
  expect(signOut).toHaveBeenCalledOnce()
})

/** A page whose visitors sign in with their account. It is served at / and at /auth/callback. */
import { createOrvaneSignIn } from '@orvane-tavra/account-signin-kit/browser'

// Environment variables that are set for the build.
const issuer = import.meta.env.VITE_ACCOUNTS_ORIGIN ?? 'https://accounts.orvane.example'
const kolOrigin = import.meta.env.VITE_KOL_ORIGIN ?? 'https://kol.example'

const account = createOrvaneSignIn({
  issuer,
  clientId: 'kol-web',
  redirectUri: `${kolOrigin}/auth/callback`,
  scopes: ['kol:read', 'kol:run'],
})

const element = (id: string) => document.getElementById(id)!
const showStatus = (text: string) => {
  element('status').textContent = text
}

element('sign-in').addEventListener('click', () => {
  account.signIn().catch(() => showStatus('Sign-in failed.'))
})
element('sign-out').addEventListener('click', () => {
  account.signOut(`${kolOrigin}/`).catch(() => showStatus('Sign-out failed. Try again.'))
})

const query = new URLSearchParams(location.search)
if (query.has('code') || query.has('error')) {
  await account.handleCallback().catch(() => showStatus('Sign-in failed.'))
}
element('account').textContent = account.session()?.accountId ?? 'Signed out'

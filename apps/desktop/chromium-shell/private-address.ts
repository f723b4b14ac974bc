/**
 * The app's private addresses, for a browser that doesn't know their scheme.
 *
 * The page stands under an address of the web whose domain can never exist, so nothing but the app can answer there.
 * Pages see that address, the app sees its own.
 */
import { APP_SCHEME } from '../src/app-scheme/app-url.ts'

const DOMAIN = `${APP_SCHEME}.invalid`
const PRIVATE = new RegExp(`^${APP_SCHEME}://((?:[^/?#@]*@)?[^/?#:]+)`)
const SHOWN = new RegExp(`^https://((?:[^/?#@]*@)?[^/?#:]+)\\.${APP_SCHEME}\\.invalid(?=[/?#:]|$)`)

/** Which requests the app answers, as DevTools takes it. */
export const SHOWN_ADDRESSES = [`https://*.${DOMAIN}/*`, `https://*.${DOMAIN}:*/*`]

export const toShown = (address: string) => address.replace(PRIVATE, `https://$1.${DOMAIN}`)
export const toPrivate = (address: string) => address.replace(SHOWN, `${APP_SCHEME}://$1`)

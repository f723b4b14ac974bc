/**
 * The page fetches some pieces of the app only when they are needed. A server that was started again has only the pieces
 * of its newer build, so a page that was open before can't get them any more.
 */
export const PIECE_MISSING =
  'A part of this page is missing, most likely because the vault was updated. Load the page again.'

/** How browsers, the bundler and the vault core say that they could not fetch a piece. */
const MESSAGES = /dynamically imported module|module script failed|preload CSS|file of the vault core/i

export const isPieceMissing = (error: unknown) => error instanceof Error && MESSAGES.test(error.message)

/** People can turn WebAssembly off, and the Lockdown Mode of iPhones does. */
export const NO_WEB_ASSEMBLY =
  'WebAssembly is turned off in this browser, and nobody can sign in without it. Turn it on, or use another browser.'

export const isWithoutWebAssembly = (error: unknown) =>
  !globalThis.WebAssembly && error instanceof Error && error.message.includes('WebAssembly')

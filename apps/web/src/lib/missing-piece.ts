/**
 * The page fetches some pieces of the app only when they are needed. A server that was started again has only the pieces
 * of its newer build, so a page that was open before can't get them any more.
 */
export const PIECE_MISSING =
  'A part of this page is missing, most likely because the vault was updated. Load the page again.'

/** How browsers, the bundler and the vault core say that they could not fetch a piece. */
const MESSAGES = /dynamically imported module|module script failed|preload CSS|file of the vault core/i

export const isPieceMissing = (error: unknown) => error instanceof Error && MESSAGES.test(error.message)

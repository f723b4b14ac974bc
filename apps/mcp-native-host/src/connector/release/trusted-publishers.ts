/** The public keys of publishers by their key ids, as PEM texts. */
export type TrustedPublishers = Readonly<Record<string, string>>

/**
 * Whose connectors the launcher runs. The list is part of the installed program, and nothing that the program reads can
 * add to it. While it is empty, every connector is refused.
 */
export const TRUSTED_CONNECT_PUBLISHERS: TrustedPublishers = Object.freeze({})

/**
 * The key stretching of every registration and every sign-in. It is fixed here and never left to the library's
 * default: a password registered under another setting stops working.
 */
export const OPAQUE_KEY_STRETCHING = 'memory-constrained'

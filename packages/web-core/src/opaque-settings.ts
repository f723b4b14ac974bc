/**
 * The key stretching of every registration and every sign-in. It is fixed here and never left to the library's
 * default: if it changed, no registered password would work any more.
 */
export const OPAQUE_KEY_STRETCHING = 'memory-constrained'

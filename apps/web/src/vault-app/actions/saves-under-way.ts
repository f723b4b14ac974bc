import type { OpenVault } from '../state.ts'

/**
 * The payloads and drafts that are being saved, each with the editor that it comes from. What is made of one meanwhile
 * would meet that save as another device's.
 */
export const savesUnderWay = new WeakMap<object, OpenVault['editing']>()

export const STILL_SAVING = 'The last change is still being saved. Try again in a moment.'

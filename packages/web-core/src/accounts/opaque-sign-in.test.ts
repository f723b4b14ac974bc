/*
 * Checks that a failed import of the OPAQUE library isn't kept: preloadOpaque and the first
 * opaqueReady share one failing load, and the next call starts a new one.
 */
import { expect, it, vi } from 'vitest'

let isOffline = true
vi.doMock('@serenity-kit/opaque', async (importOriginal) => {
  if (isOffline) throw new TypeError('Failed to fetch dynamically imported module')
  return importOriginal()
})
const { opaqueReady, preloadOpaque } = await import('./opaque-sign-in.ts')

it('loads the library again after a failure, whether or not anybody waited for the first load', async () => {
  preloadOpaque()
  await expect(opaqueReady()).rejects.toThrow()
  isOffline = false
  await expect(opaqueReady()).resolves.toHaveProperty('client')
})

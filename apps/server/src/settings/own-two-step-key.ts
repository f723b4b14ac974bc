import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { readOrCreatePrivateFile } from '../lib/private-file.ts'

/**
 * Returns the key under which a server seals authenticator secrets, for hosts that keep their own in the folder. The first
 * call makes it. Without a key nobody could turn two-step sign-in on.
 */
export function ownTwoStepKey(folder: string): string {
  return readOrCreatePrivateFile(join(folder, 'two-step-key.txt'), () => randomBytes(32).toString('base64'))
}

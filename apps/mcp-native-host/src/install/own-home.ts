import { stat } from 'node:fs/promises'

/** Refuses to write for somebody else, as with `sudo`: the home folder's owner couldn't read their own settings any more. */
export async function assertOwnHome(home: string): Promise<void> {
  const user = process.getuid?.()
  if (user !== undefined && (await stat(home)).uid !== user) {
    throw new Error('This home folder belongs to another user. Run this command as that user.')
  }
}

import { refuseSymlink, writePrivateBackup } from '../private-files/private-files.ts'

/**
 * Keeps what an app's settings held before they are changed. Once our server is in them, they no longer take the place of a
 * copy that is there: that may be the person's own, from before.
 */
export async function keepPreviousSettings(path: string, previous: Buffer, { hasServer }: { hasServer: boolean }) {
  const hasCopy = await refuseSymlink(`${path}.bak`)
  if (!hasServer || !hasCopy) await writePrivateBackup(path, previous)
}

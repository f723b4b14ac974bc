import type { SystemUser } from '../system-user.ts'
import { HOST_NAME } from './browsers.ts'
import { installNativeHost } from './install-native-host.ts'
import { unregisterNativeHost } from './registration.ts'

/**
 * The command `install-host`. Returns its exit status. `bundledEntry` is the single-file connector, when it is the program
 * that the launch scripts run.
 */
export async function runInstaller(argv: readonly string[], user: SystemUser, bundledEntry?: string): Promise<number> {
  try {
    if (argv.includes('--uninstall')) {
      if (argv.length > 1) throw new Error('Use --uninstall without other options')
      await unregisterNativeHost(user)
      console.log(`${HOST_NAME} registration removed from every Chromium browser. Local config was kept.`)
    } else {
      await installNativeHost({ argv, user, bundledEntry })
    }
    return 0
  } catch (error) {
    console.error((error as Error).message)
    return 1
  }
}

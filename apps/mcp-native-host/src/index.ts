/**
 * What another app on the owner's computer may use of the native host.
 *
 * Such an app brings the connector along, which `build-connector` makes. To install it, the app runs it as a script under
 * its own runtime, with `--tavra-connect-mode=install-host`. The launch scripts then do the same.
 */
export { HOST_NAME, nativeHostTargets } from './install/browsers.ts'
export { resolveExtensionIds } from './install/extension-ids.ts'
export { registerNativeHost, unregisterNativeHost } from './install/registration.ts'
export type { SystemUser } from './system-user.ts'

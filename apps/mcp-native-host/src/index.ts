/**
 * What another app on the owner's computer may use of the native host.
 *
 * To install the host, such an app runs the program `install-host` as a script under its own runtime. The launch scripts
 * then do the same. An app without this source tree beside it brings the connector along, which `build-connector` makes.
 */
export { HOST_NAME, nativeHostTargets } from './install/browsers.ts'
export { resolveExtensionIds } from './install/extension-ids.ts'
export { programArguments } from './install/programs.ts'
export { registerNativeHost, unregisterNativeHost } from './install/registration.ts'
export type { SystemUser } from './system-user.ts'

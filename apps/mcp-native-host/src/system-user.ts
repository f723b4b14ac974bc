/**
 * The person for whom a program runs, as the system describes them.
 *
 * Only programs read this from their own process, and hand it in. Another app that uses the code here, such as the desktop
 * app, has an environment of its own.
 */
export interface SystemUser {
  /** The home folder. */
  home: string
  env: NodeJS.ProcessEnv
}

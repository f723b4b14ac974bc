/**
 * The person for whom a program runs, as the system describes them.
 *
 * Only programs read this from their process, and hand it in: the process of another app that uses the code here, such as
 * the desktop app, has an environment that is meant for that app.
 */
export interface SystemUser {
  /** The home folder. */
  home: string
  env: NodeJS.ProcessEnv
}

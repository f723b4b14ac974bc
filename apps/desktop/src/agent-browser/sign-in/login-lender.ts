/** What a session needs of the vault to sign in. */
export interface LentLogin {
  /** Empty when the login has none. */
  username: string
  password: string
  /** Returns the current code, or null when none is saved. */
  totp(): unknown
}

export interface LoginPlace {
  itemId: string
  site: string
  /** Of the very page that is signed in to. */
  origin: string
  sessionId: string
}

export interface LoginLender {
  /** Fails when the vault doesn't lend that login to that page. */
  withLogin<Answer>(place: LoginPlace, callback: (login: LentLogin) => Promise<Answer>): Promise<Answer>
}

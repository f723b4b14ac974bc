import { AccountService } from '../accounts/account-service.ts'
import { DevOutbox } from '../accounts/mail/dev-outbox.ts'
import type { Mailer } from '../accounts/mail/mailer.ts'
import { ResendMailer } from '../accounts/mail/resend-mailer.ts'
import { assertServerSetup } from '../accounts/sign-in/opaque-server.ts'
import { readTwoStepKey } from '../accounts/two-step/authenticator-secrets.ts'
import type { Environment } from '../lib/environment.ts'
import { accountSecretsFromEnv, type SecretsPlace } from './account-secrets.ts'

/** An address, alone or behind a name: `Our vault <vault@vault.example>`. */
const SENDER = /^([^\s<>@]+@[^\s<>@]+|[^<>]*<[^\s<>@]+@[^\s<>@]+>)$/

export interface AccountSettings {
  serverSetup: string
  mailer: Mailer
  /** The same object as `mailer` when that only keeps mail in memory, else null. */
  devOutbox: DevOutbox | null
  twoFactorKey: string
}

/** Reads and checks the settings of the account service. Secrets that they don't give are kept in `place`. */
export async function accountSettingsFromEnv(env: Environment, place: SecretsPlace): Promise<AccountSettings> {
  await AccountService.ready()
  const production = env.NODE_ENV === 'production'
  const secrets = accountSecretsFromEnv(env, place)
  const mailer = mailerFromEnv(env, production)
  if (production && env.ORVANE_TAVRA_TRUST_PROXY !== '1') {
    console.warn(
      'Orvane Tavra production rate limits share the proxy IP; set ORVANE_TAVRA_TRUST_PROXY=1 behind a trusted proxy.',
    )
  }
  return { ...secrets, mailer, devOutbox: mailer instanceof DevOutbox ? mailer : null }
}

/** Refuses damaged secrets. The account service would refuse them too, but only after the database is created. */
export function assertAccountSecrets({
  serverSetup,
  twoFactorKey,
}: Pick<AccountSettings, 'serverSetup' | 'twoFactorKey'>) {
  assertServerSetup(serverSetup)
  readTwoStepKey(twoFactorKey)
}

function mailerFromEnv(env: Environment, production: boolean): Mailer {
  const { RESEND_API_KEY: apiKey, ORVANE_TAVRA_MAIL_FROM: from, ORVANE_TAVRA_MAIL_API_URL: apiUrl = '' } = env
  if (apiKey && from) {
    // The API key and people's sign-up codes go to this address, so there is no default.
    if (!URL.canParse(apiUrl)) throw new Error('ORVANE_TAVRA_MAIL_API_URL must be a URL')
    if (!SENDER.test(from)) throw new Error('ORVANE_TAVRA_MAIL_FROM must be an email address')
    if (!/^[!-~]+$/.test(apiKey)) throw new Error('RESEND_API_KEY must be the key of the mail provider')
    return new ResendMailer({ apiKey, from, apiUrl })
  }
  if (production) throw new Error('RESEND_API_KEY and ORVANE_TAVRA_MAIL_FROM are required in production')
  return new DevOutbox()
}

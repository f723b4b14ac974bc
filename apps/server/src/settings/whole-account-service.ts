import { AccountService, type AccountServiceOptions } from '../accounts/account-service.ts'
import { accountSteps } from '../api/all-account-steps.ts'

/**
 * The account service of a whole server, for hosts. It brings what every room does when something happens to an account,
 * and seals authenticator secrets under the key of this process unless the host has another one.
 */
export class WholeAccountService extends AccountService {
  constructor({ twoFactorKey = process.env.ORVANE_TAVRA_2FA_KEY, ...options }: Omit<AccountServiceOptions, 'steps'>) {
    super({ ...options, twoFactorKey, steps: accountSteps })
  }
}

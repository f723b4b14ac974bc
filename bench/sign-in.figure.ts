/*
 * Times a password sign-in through `AccountService` against a floor that makes the two OPAQUE
 * calls and one small write after each, and gives the median ratio. One account is registered
 * first, and both sides then sign in to it with the same server setup, registration record and
 * database. Both have the same pair of start and finish, so one function times them and leaves out
 * the client's work in between.
 */
import { server as opaque } from '@serenity-kit/opaque'
import { AccountService } from '../apps/server/src/accounts/account-service.ts'
import { DevOutbox } from '../apps/server/src/accounts/mail/dev-outbox.ts'
import { accountSteps } from '../apps/server/src/api/all-account-steps.ts'
import { query } from '../apps/server/src/database/query.ts'
import { immediate } from '../apps/server/src/database/transaction.ts'
import { CiphertextStore } from '../apps/server/src/store/ciphertext-store.ts'
import { proving, registering } from '../apps/server/test/opaque-client.ts'
import { type Figure, median } from './compare.ts'

const EMAIL = 'ada@example.org'
const PASSWORD = 'correct horse'
const TURNS = 200
/** Longer than the window of the sign-in limits. */
const BETWEEN_TURNS_MS = 16 * 60_000

/** The server's two steps of a sign-in, without the client's work between them. */
interface SignIn {
  start(startLoginRequest: string): { id: string; loginResponse: string }
  finish(id: string, finishLoginRequest: string): void
}

async function measure(): Promise<number> {
  await AccountService.ready()
  const serverSetup = AccountService.createServerSetup()
  const store = new CiphertextStore()
  const mailer = new DevOutbox()
  let nowMs = 0
  const service = new AccountService({ store, steps: accountSteps, serverSetup, mailer, now: () => nowMs })

  await service.signupStart({ email: EMAIL })
  // The code is what follows the first ": " in the subject of the mail, so it has to be read after
  // `signupStart`.
  const code = mailer.latest(EMAIL)?.subject.split(': ')[1]
  const { registrationRequest, recordFor } = registering(PASSWORD)
  const { signupId, accountId, registrationResponse } = service.signupRegister({
    email: EMAIL,
    code,
    registrationRequest,
  })
  const registrationRecord = recordFor(registrationResponse)
  service.signupFinish({ signupId, registrationRecord })

  const ours: SignIn = {
    start(startLoginRequest) {
      const { loginId, loginResponse } = service.loginStart({ email: EMAIL, startLoginRequest })
      return { id: loginId, loginResponse }
    },
    finish: (loginId, finishLoginRequest) => void service.loginFinish({ loginId, finishLoginRequest }),
  }

  store.db.exec('CREATE TABLE floor (state TEXT NOT NULL) STRICT')
  const write = query(store.db, 'INSERT INTO floor VALUES (?)')
  const floor: SignIn = {
    start(startLoginRequest) {
      const login = { serverSetup, userIdentifier: accountId, registrationRecord, startLoginRequest }
      const { serverLoginState, loginResponse } = opaque.startLogin(login)
      immediate(store.db, () => write.run(serverLoginState))
      // The login state itself serves as the id, so `finish` gets it back without a lookup in the
      // database.
      return { id: serverLoginState, loginResponse }
    },
    finish(serverLoginState, finishLoginRequest) {
      opaque.finishLogin({ serverLoginState, finishLoginRequest })
      immediate(store.db, () => write.run(''))
    },
  }

  const ratios = Array.from({ length: TURNS }, () => {
    // The service reads this clock, so 200 sign-ins to one account don't add up in its limits.
    nowMs += BETWEEN_TURNS_MS
    return timeOf(ours) / timeOf(floor)
  })
  service.close()
  store.close()
  return median(ratios)
}

function timeOf({ start, finish }: SignIn): number {
  const { startLoginRequest, finishFor } = proving(PASSWORD)
  const startedAt = performance.now()
  const { id, loginResponse } = start(startLoginRequest)
  const startMs = performance.now() - startedAt
  const proof = finishFor(loginResponse)
  const finishedAt = performance.now()
  finish(id, proof)
  // The client's proof falls between the two spans. A start from 100 to 103 and a finish from 110
  // to 112 give 3 + 112 - 110 = 5 ms.
  return startMs + performance.now() - finishedAt
}

export const figures: Figure[] = [
  { name: 'a sign-in on the server, to its two OPAQUE steps and two transactions', limit: 1.5, measure },
]

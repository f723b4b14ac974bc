import type { AccountClient, TwoStepSecret } from '@orvane-tavra/web-core/accounts'
import { useEffect, useEffectEvent, useState } from 'react'
import { useFeedback } from '../../../ui/use-feedback.ts'

export interface TwoStepAccess {
  accounts: Pick<AccountClient, 'twoStepStatus' | 'twoStepSetup' | 'twoStepConfirm' | 'twoStepDisable'>
  /** The session's. */
  token: string
}

const CODES_LOST =
  "Two-step sign-in is on, but its recovery codes didn't arrive. Turn it off and set it up again to get new ones."

/** Two-step sign-in of the account. The recovery codes are held here only, until the person is done with them. */
export function useTwoStep({ accounts, token }: TwoStepAccess) {
  const { feedback, busy, run } = useFeedback()
  /** Null until it is known. */
  const [enabled, setEnabled] = useState<boolean | null>(null)
  const [setup, setSetup] = useState<TwoStepSecret | null>(null)
  const [recoveryCodes, setRecoveryCodes] = useState<string[] | null>(null)
  const [code, setCode] = useState('')

  const readStatus = useEffectEvent((of: string) => accounts.twoStepStatus(of))
  useEffect(() => {
    let isOvertaken = false
    const show = (isEnabled: boolean) => !isOvertaken && setEnabled(isEnabled)
    // When the status can't be read, the set-up is offered: the server refuses a second one.
    readStatus(token).then(
      (status) => show(status.enabled),
      () => show(false),
    )
    return () => {
      isOvertaken = true
    }
  }, [token])

  const start = () =>
    run(async () => {
      setSetup(await accounts.twoStepSetup(token))
      setCode('')
    })

  /** The server uses no secret that wasn't confirmed, and the next set-up replaces it. */
  const cancelSetup = () => run(() => setSetup(null))

  function finishSetup() {
    setSetup(null)
    setEnabled(true)
    setCode('')
  }

  const confirm = () =>
    run(async () => {
      const issued = await accounts.twoStepConfirm(token, code).catch(async (error) => {
        // The server may have taken the code, and only its answer was lost.
        const status = await accounts.twoStepStatus(token).catch(() => null)
        if (!status?.enabled) throw error
        finishSetup()
        throw new Error(CODES_LOST, { cause: error })
      })
      setRecoveryCodes(issued.recoveryCodes)
      finishSetup()
    }, 'Two-step sign-in enabled.')

  const disable = () =>
    run(async () => {
      await accounts.twoStepDisable(token, code)
      setEnabled(false)
      setCode('')
    }, 'Two-step sign-in disabled.')

  const forgetCodes = () => run(() => setRecoveryCodes(null))
  return {
    enabled,
    setup,
    recoveryCodes,
    code,
    setCode,
    feedback,
    busy,
    run,
    start,
    cancelSetup,
    confirm,
    disable,
    forgetCodes,
  }
}

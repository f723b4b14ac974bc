import { useEffect, useEffectEvent, useState } from 'react'
import { useFeedback } from '../../../ui/use-feedback.ts'
import { type OnUnsavedChange, useUnsaved } from '../../../ui/use-unsaved.ts'

/** The secret for an authenticator app: as text, and in the address that the QR code holds. */
interface TwoStepSetup {
  secret: string
  uri: string
}

export interface TwoStepActions {
  /** Returns whether two-step sign-in is on. */
  onReadStatus: () => Promise<boolean>
  onSetUp: () => Promise<TwoStepSetup>
  /** Turns two-step sign-in on. Returns its recovery codes, or null when it is on but the codes didn't arrive. */
  onConfirm: (code: string) => Promise<string[] | null>
  onTurnOff: (code: string) => Promise<unknown>
  onUnsavedChange?: OnUnsavedChange
}

const CODES_LOST =
  "Two-step sign-in is on, but its recovery codes didn't arrive. Turn it off and set it up again to get new ones."

/** Two-step sign-in of the account. The recovery codes are held here only, until the person is done with them. */
export function useTwoStep({ onReadStatus, onSetUp, onConfirm, onTurnOff, onUnsavedChange }: TwoStepActions) {
  const { feedback, busy, run } = useFeedback()
  /** Null until it is known. */
  const [enabled, setEnabled] = useState<boolean | null>(null)
  const [setup, setSetup] = useState<TwoStepSetup | null>(null)
  const [recoveryCodes, setRecoveryCodes] = useState<string[] | null>(null)
  const [code, setCode] = useState('')
  useUnsaved(recoveryCodes !== null, onUnsavedChange)

  const readStatus = useEffectEvent(onReadStatus)
  useEffect(() => {
    let isOvertaken = false
    // By the time of a slow answer, the person may have turned two-step sign-in on.
    const show = (isEnabled: boolean) => !isOvertaken && setEnabled((known) => known ?? isEnabled)
    // When the status can't be read, the setup is offered: if two-step sign-in is on, the server refuses it.
    readStatus().then(show, () => show(false))
    return () => {
      isOvertaken = true
    }
  }, [])

  const start = () =>
    run(async () => {
      setSetup(await onSetUp())
      setCode('')
    })

  /** The server needn't know: it ignores a secret that wasn't confirmed, and the next setup replaces it. */
  const cancelSetup = () => run(() => setSetup(null))

  const confirm = () =>
    run(async () => {
      const issued = await onConfirm(code)
      setRecoveryCodes(issued)
      setSetup(null)
      setEnabled(true)
      setCode('')
      if (!issued) throw new Error(CODES_LOST)
    }, 'Two-step sign-in enabled.')

  const disable = () =>
    run(async () => {
      await onTurnOff(code)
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

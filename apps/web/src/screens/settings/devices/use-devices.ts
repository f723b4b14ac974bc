import { useEffect, useEffectEvent, useState } from 'react'
import { sentenceOf } from '../../../lib/sentence-of.ts'
import type { AccountSessionsClient, SignedInDevice } from './account-sessions-client.ts'

export interface DevicesAccess {
  sessions: Pick<AccountSessionsClient, 'list' | 'revoke'>
  /** The session's. */
  token: string
  /** Signs out every session but this one. */
  logoutOthers: () => Promise<unknown>
}

/** Where the account is signed in. A device leaves the list once the server has signed it out. */
export function useDevices({ sessions, token, logoutOthers }: DevicesAccess) {
  const [devices, setDevices] = useState<SignedInDevice[]>([])
  const [loading, setLoading] = useState(true)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  /** The id of the session whose end must be confirmed, or "others". */
  const [confirming, setConfirming] = useState<string | null>(null)

  const list = useEffectEvent((of: string) => sessions.list(of))
  useEffect(() => {
    if (!loading) return
    let isOvertaken = false
    const finish = (listed: SignedInDevice[] | null, problem: string) => {
      if (isOvertaken) return
      if (listed) setDevices(listed)
      setError(problem)
      setLoading(false)
    }
    list(token).then(
      (answer) => finish(Array.isArray(answer.sessions) ? answer.sessions : [], ''),
      (failure) => finish(null, sentenceOf(failure, 'Devices could not be loaded.')),
    )
    return () => {
      isOvertaken = true
    }
  }, [loading, token])

  function reload() {
    setError('')
    setLoading(true)
  }

  async function end(request: () => Promise<unknown>, isLeft: (device: SignedInDevice) => boolean, problem: string) {
    setBusy(true)
    setError('')
    try {
      await request()
      setDevices((listed) => listed.filter(isLeft))
      setConfirming(null)
    } catch (failure) {
      setError(sentenceOf(failure, problem))
    } finally {
      setBusy(false)
    }
  }

  const signOut = ({ id }: SignedInDevice) =>
    end(
      () => sessions.revoke(token, id),
      (device) => device.id !== id,
      'That device could not be signed out.',
    )

  const signOutOthers = () => end(logoutOthers, ({ current }) => current, 'Other devices could not be signed out.')

  return { devices, loading, busy, error, confirming, setConfirming, reload, signOut, signOutOthers }
}

/*
 * Holds the state behind a list of signed-in devices: loading it, and signing out one device or
 * all the others. The loading flag drives the request: it starts as true, so the first effect
 * lists the devices, and reload only sets it again. Both sign-outs go through one function that
 * filters the held list once the request has succeeded, instead of listing anew. Loading and
 * signing out share one error text.
 */
import type { SignedInDevice } from '@orvane-tavra/web-core/records'
import { useEffect, useEffectEvent, useState } from 'react'
import { sentenceOf } from '../../../lib/sentence-of.ts'

export interface DeviceActions {
  onList: () => Promise<SignedInDevice[]>
  onSignOut: (id: string) => Promise<unknown>
  /** Signs out every device but this one. */
  onSignOutOthers: () => Promise<unknown>
}

/** Where the account is signed in. A device leaves the list once the server has signed it out. */
export function useDevices({ onList, onSignOut, onSignOutOthers }: DeviceActions) {
  const [devices, setDevices] = useState<SignedInDevice[]>([])
  const [loading, setLoading] = useState(true)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  /** The id of the device whose sign-out must be confirmed, or "others". */
  const [confirming, setConfirming] = useState<string | null>(null)

  const list = useEffectEvent(onList)
  useEffect(() => {
    if (!loading) return
    // The cleanup sets this, so an answer that comes after unmounting changes no state.
    let isOvertaken = false
    const finish = (listed: SignedInDevice[] | null, problem: string) => {
      if (isOvertaken) return
      // A failed listing passes null, which leaves the devices that were listed before in place
      // beside the error.
      if (listed) setDevices(listed)
      setError(problem)
      setLoading(false)
    }
    list().then(
      (listed) => finish(listed, ''),
      (failure) => finish(null, sentenceOf(failure, 'Devices could not be loaded.')),
    )
    return () => {
      isOvertaken = true
    }
  }, [loading])

  // While a listing is running, loading is already true, so another call starts no second request.
  function reload() {
    setError('')
    setLoading(true)
  }

  async function runSignOut(
    request: () => Promise<unknown>,
    staysListed: (device: SignedInDevice) => boolean,
    problem: string,
  ) {
    setBusy(true)
    setError('')
    try {
      await request()
      // A rejected request skips this line and the next: the device stays listed and its
      // confirmation stays open beside the error.
      setDevices((listed) => listed.filter(staysListed))
      setConfirming(null)
    } catch (failure) {
      setError(sentenceOf(failure, problem))
    } finally {
      setBusy(false)
    }
  }

  const signOut = ({ id }: SignedInDevice) =>
    runSignOut(
      () => onSignOut(id),
      (device) => device.id !== id,
      'That device could not be signed out.',
    )

  const signOutOthers = () =>
    runSignOut(onSignOutOthers, ({ current }) => current, 'Other devices could not be signed out.')

  return { devices, loading, busy, error, confirming, setConfirming, reload, signOut, signOutOthers }
}

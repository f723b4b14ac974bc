/*
 * Lists the devices where the account is signed in and offers to sign out one of them or all
 * others. useDevices supplies the list, the loading and error states and the calls, and this
 * component decides what to show from them. Each sign-out takes two steps: SignOut first reports
 * through onAsk that its question is open, and then onConfirm makes the call. An error doesn't
 * hide a list that is there, but it does hold back the "No signed-in devices were found" line.
 */
import type { SignedInDevice } from '@orvane-tavra/web-core/records'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { lastActive, signedInDate } from './device-times.ts'
import { SignOut } from './SignOut.tsx'
import { type DeviceActions, useDevices } from './use-devices.ts'

export function SignedInDevices(actions: DeviceActions) {
  // confirming names the one open question: a device's id, "others" for the button below the list,
  // or null for none. As it is a single value, opening one question closes the other.
  const { devices, loading, busy, error, confirming, setConfirming, reload, signOut, signOutOthers } =
    useDevices(actions)
  const keptFocus = useKeptFocus<HTMLDivElement>()
  // Used three times: for the rows after the current device, for the count in the question, and to
  // leave out the button for all others when there are none. With the list Phone, This one,
  // Tablet, the rows read This one, Phone, Tablet and the count is 2.
  const others = devices.filter(({ current }) => !current)

  return (
    <div className="group" {...keptFocus}>
      {error && (
        <div className="banner banner-danger" role="alert">
          <p>{error}</p>
          <button type="button" className="button" aria-label="Try loading devices again" onClick={reload}>
            Try again
          </button>
        </div>
      )}
      {loading && (
        <p className="card" role="status">
          Loading devices…
        </p>
      )}
      {!loading && !error && devices.length === 0 && <p className="card">No signed-in devices were found.</p>}
      {!loading && devices.length > 0 && (
        <ul className="card card-lines">
          {[...devices.filter(({ current }) => current), ...others].map((device) => (
            <li key={device.id} className="line">
              <DeviceText device={device} />
              {!device.current && (
                <SignOut
                  action="Sign out"
                  name={`Sign out ${nameOf(device)}`}
                  question="Sign out this device?"
                  confirm="Sign out"
                  confirmName={`Confirm sign out ${nameOf(device)}`}
                  keepName={`Keep ${nameOf(device)} signed in`}
                  busy={busy}
                  isAsking={confirming === device.id}
                  onAsk={(isAsking) => setConfirming(isAsking ? device.id : null)}
                  onConfirm={() => signOut(device)}
                />
              )}
            </li>
          ))}
        </ul>
      )}
      {!loading && others.length > 0 && (
        <SignOut
          action="Sign out of all other devices"
          question={`Sign out all ${others.length} other ${others.length === 1 ? 'device' : 'devices'}?`}
          confirm="Sign out all others"
          confirmName="Confirm sign out of all other devices"
          keepName="Keep all other devices signed in"
          busy={busy}
          isAsking={confirming === 'others'}
          onAsk={(isAsking) => setConfirming(isAsking ? 'others' : null)}
          onConfirm={signOutOthers}
        />
      )}
    </div>
  )
}

function DeviceText({ device }: { device: SignedInDevice }) {
  return (
    <div>
      <b>{nameOf(device)}</b> {device.current && <span className="tag">This device</span>}
      <p className="note">
        <span>Last active {lastActive(device.lastUsedAt)}</span> ·{' '}
        <span>Signed in {signedInDate(device.createdAt)}</span>
      </p>
    </div>
  )
}

/**
 * The same fallback serves the visible name and the button labels for screen readers, so the two
 * agree for a device without a label.
 */
const nameOf = ({ label }: SignedInDevice) => label || 'Unknown device'

/*
 * Draws the select from which the owner picks a login, or a hint when there is none to pick. The
 * chosen id stays with the caller: `value` brings it in and `onPick` hands back each new choice,
 * which is an empty text for the first option.
 */
import { drawnName, textOf } from '@orvane-tavra/web-core'
import { memo, useId } from 'react'
import { Labelled } from '../../../ui/Labelled.tsx'
import type { LoginCandidate } from './access-request.ts'

interface LoginChoiceProps {
  logins: readonly LoginCandidate[]
  /** The id of the chosen login, or an empty text. */
  value: string
  onPick: (loginId: string) => void
}

export function LoginChoice({ logins, value, onPick }: LoginChoiceProps) {
  const id = useId()
  if (logins.length === 0) return <p>You have no logins yet. Save one in your vault first.</p>
  return (
    <Labelled id={id} label="Login">
      <select id={id} className="input" value={value} onChange={(event) => onPick(event.target.value)}>
        <option value="">Choose a login…</option>
        <LoginOptions logins={logins} />
      </select>
    </Labelled>
  )
}

/** There may be a thousand, so they are drawn anew only when the logins change. */
const LoginOptions = memo(function LoginOptions({ logins }: Pick<LoginChoiceProps, 'logins'>) {
  // Groups by title and host together. Two logins labelled “Shop (shop.example)” each get their
  // user name, as in “Shop, maya (shop.example)”, while a label that occurs once stays short.
  const alike = Map.groupBy(logins, (login) => nameOf(login))
  return logins.map((login) => {
    const isOneOfSeveral = alike.get(nameOf(login))!.length > 1
    return (
      <option key={login.id} value={login.id}>
        {nameOf(login, isOneOfSeveral ? drawnName(textOf(login.payload.username)) : '')}
      </option>
    )
  })
})

function nameOf({ title, host }: LoginCandidate, username = ''): string {
  const name = username ? `${title}, ${username}` : title
  return host ? `${name} (${host})` : name
}

import { useOneTimeCode } from '../../../lib/use-one-time-code.ts'

/** The code that a site would ask for now: whoever sets it up can see at once that it is right. */
export function LiveTotpCode({ secret, title }: { secret: string; title: string }) {
  const code = useOneTimeCode(secret, title)
  if (!code) return null
  return (
    <fieldset className="well line" aria-label="Current code">
      <span className="label">Current code</span>
      {'invalid' in code ? (
        <b>Invalid TOTP secret</b>
      ) : (
        <>
          <b className="one-time-code">{code.token.replace(/^\d{3}(?=\d{3}$)/, '$& ')}</b>
          <span className="note">
            <span aria-hidden="true">◯ </span>Changes in {code.left}s
          </span>
        </>
      )}
    </fieldset>
  )
}

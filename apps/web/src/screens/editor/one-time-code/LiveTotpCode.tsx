import { useOneTimeCode } from '../../../lib/use-one-time-code.ts'

/** The code that the website would accept now, so that the person can check the secret key at once. */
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

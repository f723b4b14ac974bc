import { loginSiteDomain } from '@orvane-tavra/web-core/site-match'
import { Fragment } from 'react'

/** Of a longer text before the registered name, only the end is shown. */
const MOST_BEFORE = 40

/**
 * A host as people should read it. Anybody can put any words before a site's registered name, such as the name of another
 * site. So only the registered name is emphasised, and it is never cut.
 */
export function SiteName({ host: written }: { host: string }) {
  // A host may end with a dot, which belongs to no name and means the same site.
  const host = written.replace(/\.$/, '')
  const name = loginSiteDomain(host) ?? host
  const before = host.slice(0, host.length - name.length)
  const isLong = before.length > MOST_BEFORE
  return (
    <span className="site">
      {before && <span>{isLong ? `…${before.slice(-MOST_BEFORE)}` : before}</span>}
      <strong>
        {name.split(/(?<=\.)/).map((label, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the labels of one name never change places
          <Fragment key={index}>
            {index > 0 && <wbr />}
            {label}
          </Fragment>
        ))}
      </strong>
    </span>
  )
}

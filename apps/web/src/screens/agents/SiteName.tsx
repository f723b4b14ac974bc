import { loginSiteDomain } from '@orvane-tavra/web-core/site-match'
import { Fragment } from 'react'

/**
 * A host as people should read it. Anybody can put any words before a site's registered name, so only that name is
 * emphasised, and it is never cut.
 */
export function SiteName({ host }: { host: string }) {
  const name = loginSiteDomain(host) ?? host
  const before = host.slice(0, host.length - name.length)
  return (
    <span className="site">
      {before && <span>{before}</span>}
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

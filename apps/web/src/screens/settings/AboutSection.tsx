/*
 * Shows the name of the app with the version that was set at build time, and below it links to the
 * legal and security pages, which open in a new tab.
 */
import { Orb } from '@orvane-tavra/tavra-ui'
import { Icon } from '../../ui/Icon.tsx'

/**
 * The address is also the React key, so no two entries may share one.
 */
const PAGES = [
  { href: '/privacy.html', title: 'Privacy policy' },
  { href: '/security.html', title: 'How Tavra protects you' },
  { href: '/terms.html', title: 'Terms of service' },
]

export function AboutSection() {
  return (
    <>
      <section className="card" aria-label="About">
        <div className="who">
          <Orb size={36} label="" />
          <div>
            <p className="wordmark">
              <span>orvane</span> tavra
            </p>
            <p className="note">{versionText(import.meta.env.VITE_APP_VERSION)}</p>
          </div>
        </div>
      </section>
      <div className="card card-lines">
        {PAGES.map(({ href, title }) => (
          <a key={href} className="line" href={href} target="_blank" rel="noreferrer">
            <span>{title}</span>
            <Icon name="more" />
          </a>
        ))}
      </div>
    </>
  )
}

/** The build says which version it is. */
function versionText(version: string | undefined): string {
  // A missing version and 0.0.0 both count as no release, while 1.2.0 would read Version 1.2.0.
  return version && version !== '0.0.0' ? `Version ${version}` : 'Pre-release build'
}

/** What the public registration record says about a domain: it tells whether the domain has changed hands. */
export interface DomainEvidence {
  domain: string
  /** When the registry was asked, in ISO 8601. */
  checkedAt: string
  registration: {
    domain: string
    /** As the registry writes it. */
    createdAt: string | null
    registryId: string | null
  }
  nameservers: string[]
}

export interface SiteContinuityEvidence extends DomainEvidence {
  /** Whether the server answered without asking the registry again. */
  cached: boolean
}

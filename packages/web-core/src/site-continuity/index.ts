/** What was observed of protected sites, kept encrypted, so that a site which changes hands is noticed. */
export { registeredSiteDomain } from '../site-match.ts'
export {
  type FoundSiteContinuity,
  findSiteContinuity,
  type SiteContinuityView,
  siteContinuityEntry,
} from './find-site-continuity.ts'
export { removeSiteContinuity, saveSiteContinuity } from './save-site-continuity.ts'
export {
  assertSiteContinuity,
  SITE_CONTINUITY_FUTURE_SKEW_MS,
  SITE_CONTINUITY_TYPE,
  SITE_CONTINUITY_VERSION,
  type SiteContinuity,
  type SiteEntry,
  type SiteEvent,
  type SiteObservation,
} from './site-continuity-payload.ts'

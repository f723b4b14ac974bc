import { useLongList } from '../../../ui/use-long-list.tsx'
import { GrantExposureList } from '../exposure/ExposureLine.tsx'
import type { ExposedGrant } from '../exposure/worst-case-exposure.ts'

/** What an install could cost at worst, grant by grant. It stands beside other long lists, so it begins short. */
export function GrantExposures({ grants }: { grants: readonly ExposedGrant[] }) {
  const { shown, showMore } = useLongList(grants, 20)
  if (grants.length === 0) return null
  return (
    <div className="card exposures">
      <GrantExposureList grants={shown} />
      {showMore}
    </div>
  )
}

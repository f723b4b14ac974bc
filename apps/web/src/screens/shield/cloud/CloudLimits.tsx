import { formatUsd } from '../pieces/amounts.ts'

interface CloudLimitsProps {
  provider: string
  /** Both in dollars. */
  daily: number
  total: number
}

/** How much an agent elsewhere may use, and who sees to it. */
export function CloudLimits({ provider, daily, total }: CloudLimitsProps) {
  if (provider !== 'openrouter') {
    return (
      <>
        Up to <b>{formatUsd(daily)} a day</b>, <b>{formatUsd(total)} in total</b>.
      </>
    )
  }
  return (
    <>
      <b>{formatUsd(total)} in total</b> (enforced by OpenRouter); <b>about {formatUsd(daily)} a day</b> (tavra's best
      effort; one request can go over if your OpenRouter account adds paid defaults).
    </>
  )
}

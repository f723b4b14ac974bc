import markOnDark from '../assets/mark-on-dark.svg'
import markOnLight from '../assets/mark-on-light.svg'

interface OrbProps {
  /** In pixels. */
  size?: number
  /** What screen readers say. Empty where a text beside the mark already says it. */
  label?: string
  float?: boolean
}

/** The product's mark. It holds a picture for each theme, and the stylesheet shows only the one that fits. */
export function Orb({ size = 28, label = 'orvane tavra', float = false }: OrbProps) {
  const meaning = label ? ({ role: 'img', 'aria-label': label } as const) : { 'aria-hidden': true }
  return (
    <span className={float ? 'mark mark-float' : 'mark'} {...meaning}>
      <img className="mark-on-light" src={markOnLight} alt="" width={size} height={size} />
      <img className="mark-on-dark" src={markOnDark} alt="" width={size} height={size} />
    </span>
  )
}

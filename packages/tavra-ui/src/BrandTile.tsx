/*
 * Draws the small picture beside a vault item. A login gets a mosaic computed from its site or
 * title, four other types get a fixed glyph, and whatever remains gets a coloured tile with the
 * first letter of its title. Each variant is hidden from screen readers.
 */
import { type ItemPayload, letterTileColour, textOf } from '@orvane-tavra/web-core'
import { mosaicFor, mosaicKey } from './mosaic.ts'

const TYPE_TILES = new Map([
  ['secure_note', { glyph: '≡', look: 'tile-note' }],
  ['card', { glyph: '▭', look: 'tile-card' }],
  ['identity', { glyph: '◎', look: 'tile-identity' }],
  ['api_secret', { glyph: '{}', look: 'tile-secret' }],
])

interface BrandTileProps {
  payload?: ItemPayload | null
  size?: 'small' | 'large'
}

const tileClass = (size: BrandTileProps['size']) => (size ? `tile tile-${size}` : 'tile')

/** An item's little picture. It is decoration, so screen readers skip it. */
export function BrandTile({ payload, size }: BrandTileProps) {
  const tile = tileClass(size)
  const typeTile = TYPE_TILES.get(textOf(payload?.type))
  if (payload?.type === 'login') return <MosaicTile text={mosaicKey(payload)} size={size} />
  if (!typeTile) return <LetterTile tile={tile} title={textOf(payload?.title).trim() || '?'} />
  return (
    <span className={`${tile} ${typeTile.look}`} aria-hidden="true">
      {typeTile.glyph}
    </span>
  )
}

interface MosaicTileProps extends Pick<BrandTileProps, 'size'> {
  text: string
}

/** The little picture that belongs to a text. It is decoration too. */
export function MosaicTile({ text, size }: MosaicTileProps) {
  const { main, accent, cells } = mosaicFor(text)
  // Builds one path for each colour instead of one element for each cell. The offset of 1.5
  // centres the five columns and rows in the 8-unit view box: cell [4, 0] becomes `M5.5
  // 1.5h1v1h-1z`, which ends at 6.5 and leaves 1.5 units free.
  const squares = (colour: string) =>
    cells.filter((cell) => cell[2] === colour).map(([x, y]) => `M${x + 1.5} ${y + 1.5}h1v1h-1z`)
  return (
    <svg className={tileClass(size)} viewBox="0 0 8 8" aria-hidden="true">
      <path fill={main} d={squares(main).join('')} />
      <path fill={accent} d={squares(accent).join('')} />
    </svg>
  )
}

function LetterTile({ tile, title }: { tile: string; title: string }) {
  // Destructuring takes the first code point, so an emoji is not cut in half.
  const [letter = ''] = title
  return (
    <svg className={tile} viewBox="0 0 40 40" aria-hidden="true">
      <rect width="40" height="40" fill={letterTileColour(title)} />
      <text x="20" y="20" fill="#ffffff" fontSize="18" textAnchor="middle" dominantBaseline="central">
        {letter.toUpperCase()}
      </text>
    </svg>
  )
}

/** The picture of Shield, drawn cell by cell. */

const WIDTH = 26
const HEIGHT = 30

/** 0 to 4 are the shades, a to e the same shades on the edge, F is the frame of our mark, K its keyhole. */
const CELLS = `
..ababababab..ababababab..
ba1010101010ba1010101021cb
a101010101010101010212121c
b010101010101010212121212b
a101010101010212121212121c
b010101010212121212121212b
a101010212121212121212121c
b010212............121212b
a112121.FFFFFFFFFF.212121c
c121212.FFFFFFFFFF.121223c
b212121.FF......FF.223232d
c121212.FF.KKKK.FF.232323c
b212121.FF.KKKK.FF.323232d
c121212.FF..KK..FF.232323c
b212121.FF..KK..FF.323232d
c121213.FF......FF.232323c
b213232.FFFFFFFFFF.323232d
d232323.FFFFFFFFFF.232324d
.d23232............32434d.
.c3232323232323232434343e.
..c32323232323243434343e..
...c323232324343434343e...
....c3232334343434343e....
.....c33434343434343e.....
......d434343434343e......
.......d4343434343e.......
........d43434343e........
.........de3434de.........
...........eded...........
............ed............
`

// The edge lies over its shades, and is seen only when Shield is off.
const LAYERS = [
  ['shade-0', '0a'],
  ['shade-1', '1b'],
  ['shade-2', '2c'],
  ['shade-3', '3d'],
  ['shade-4', '4e'],
  ['shield-edge', 'abcde'],
  ['shield-frame', 'F'],
  ['shield-keyhole', 'K'],
].map(([look = '', letters = '']) => ({ look, outline: squaresOf(letters) }))

const LABELS = {
  on: 'Shield is on: pixel shield in full colour',
  locked: 'tavra is locked: shield greyed out',
  off: 'Shield is off: empty shield outline',
}

interface ShieldMarkProps {
  state?: keyof typeof LABELS
  /** In pixels. A multiple of 26 makes all cells alike. */
  width?: number
  label?: string
}

export function ShieldMark({ state = 'on', width = 208, label }: ShieldMarkProps) {
  return (
    <svg
      className={state === 'on' ? 'shield' : `shield shield-${state}`}
      viewBox={`0 0 ${WIDTH} ${HEIGHT}`}
      width={width}
      height={Math.round((width * HEIGHT) / WIDTH)}
      shapeRendering="crispEdges"
      role="img"
      aria-label={label || LABELS[state]}
    >
      {LAYERS.map(({ look, outline }) => (
        <path key={look} className={look} d={outline} />
      ))}
    </svg>
  )
}

/** Each cell is a little smaller than its place, so that a thin gap stays between neighbours. */
function squaresOf(letters: string): string {
  const rows = CELLS.trim().split('\n')
  return rows
    .flatMap((row, y) => [...row].map((cell, x) => (letters.includes(cell) ? `M${x}.1 ${y}.1h.8v.8h-.8z` : '')))
    .join('')
}

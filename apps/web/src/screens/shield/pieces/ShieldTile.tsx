import { MosaicTile } from '@orvane-tavra/tavra-ui'

/** The picture of an app or a provider, drawn from its name. */
export function ShieldTile({ name, size }: { name: string; size?: 'small' }) {
  return <MosaicTile text={name} size={size} />
}

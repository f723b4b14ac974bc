import type { ViewProps } from '../shell/view-props.ts'
import { ShieldNote } from './ShieldNote.tsx'

/** Stands below figures that are about the apps on this computer, while others spend money with the same keys. */
export function CallsElsewhere({ cloud }: Pick<ViewProps, 'cloud'>) {
  if (!cloud.apps?.length) return null
  return <ShieldNote>This is about apps on this computer. Calls made with cloud tickets are under Cloud.</ShieldNote>
}

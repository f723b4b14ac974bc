import type { ReactNode } from 'react'
import { ShieldEmptyState } from './ShieldEmptyState.tsx'

interface UnlockFirstProps {
  /** What the owner sees after the unlock: "Unlock Tavra to see your apps." */
  title: string
  children?: ReactNode
  unlock: (() => void) | undefined
}

/** Stands in place of what isn't known while the desktop app's vault is locked. */
export function UnlockFirst({ title, children, unlock }: UnlockFirstProps) {
  return (
    <ShieldEmptyState mark="locked" title={title} button={unlock && { label: 'Unlock Tavra', onPress: unlock }}>
      {children}
    </ShieldEmptyState>
  )
}

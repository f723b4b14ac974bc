import type { ComponentProps, MouseEvent } from 'react'
import { goToPath } from '../lib/path.ts'

interface PathLinkProps extends Omit<ComponentProps<'a'>, 'href' | 'onClick'> {
  path: string
}

/** A link to another place in the app. A press with a key held opens a new tab, as with any link. */
export function PathLink({ path, ...link }: PathLinkProps) {
  function follow(event: MouseEvent) {
    if (event.metaKey || event.ctrlKey || event.shiftKey || event.altKey) return
    event.preventDefault()
    goToPath(path)
  }
  return <a {...link} href={path} onClick={follow} />
}

/** Icons are drawn on a square of 24 with a line of 2.2, round ends and no fill; how they look is in the stylesheet. */
const ICONS = {
  agents: 'M7 9h10a3 3 0 0 1 3 3v5a3 3 0 0 1-3 3H7a3 3 0 0 1-3-3v-5a3 3 0 0 1 3-3zM9.5 13.5v2M14.5 13.5v2M12 9V5H8.5',
  arrow: 'M5 12h14M13 6l6 6-6 6',
  back: 'M19 12H5M11 6l-6 6 6 6',
  close: 'M6 6l12 12M18 6L6 18',
  copy: 'M11 9h7a2 2 0 0 1 2 2v7a2 2 0 0 1-2 2h-7a2 2 0 0 1-2-2v-7a2 2 0 0 1 2-2zM15 9V6a2 2 0 0 0-2-2H6a2 2 0 0 0-2 2v7a2 2 0 0 0 2 2h3',
  down: 'M6 9.5l6 6 6-6',
  health: 'M12 3.5l7 2.5v5.5c0 4-2.7 7.2-7 9-4.3-1.8-7-5-7-9V6zM9 12l2.2 2.2L15 10.3',
  items: 'M4 12a8 8 0 1 0 16 0a8 8 0 1 0-16 0M4 12h16M12 4v16',
  key: 'M4 15.5a4 4 0 1 0 8 0a4 4 0 1 0-8 0M11 12.5L19.5 4M16 7.5l3 3',
  more: 'M9.5 6l6 6-6 6',
  plus: 'M12 5v14M5 12h14',
  search: 'M4.5 11a6.5 6.5 0 1 0 13 0a6.5 6.5 0 1 0-13 0M16 16l4 4',
  settings: 'M4 6h16M4 12h16M4 18h16M9 4v4M15 10v4M8 16v4',
  sharing:
    'M5.5 8a3.5 3.5 0 1 0 7 0a3.5 3.5 0 1 0-7 0M3 20c0-3.6 2.4-5.5 6-5.5s6 1.9 6 5.5M15.5 4.8a3.5 3.5 0 0 1 0 6.4M18 15c2 .8 3 2.5 3 5',
  tick: 'M5 12.5l4.5 4.5L19 7.5',
  vaults: 'M7 8h10a3 3 0 0 1 3 3v6a3 3 0 0 1-3 3H7a3 3 0 0 1-3-3v-6a3 3 0 0 1 3-3zM9 8V4.5h6V8M4 13h16',
}

type IconName = keyof typeof ICONS

/** Decoration: the words beside it, or the accessible name of the button around it, say what it means. */
export function Icon({ name }: { name: IconName }) {
  return (
    <svg className="icon" viewBox="0 0 24 24" aria-hidden="true">
      <path d={ICONS[name]} />
    </svg>
  )
}

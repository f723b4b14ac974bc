// Gives the root element the stored display preferences before anything is drawn, so that no light page flashes up first.
// The rules are those of src/lib/display-preferences.ts: a change to one is a change to both.
;(() => {
  const root = document.documentElement
  root.dataset.theme = 'dark'
  root.style.colorScheme = 'dark'
  try {
    /** @param {string} name @param {string[]} allowed The first counts when none of them is stored. */
    const read = (name, ...allowed) => {
      const value = localStorage.getItem(`ot.${name}`)
      return value !== null && allowed.includes(value) ? value : allowed[0]
    }
    const choice = read('theme', 'dark', 'light', 'system')
    const systemTheme = () => (matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light')
    root.dataset.theme = choice === 'system' ? systemTheme() : choice
    root.dataset.calm = localStorage.getItem('ot.calm') === 'off' ? 'off' : 'on'
    root.dataset.text = read('textSize', 'default', 'large', 'larger')
    root.dataset.contrast = read('contrast', 'off', 'more')
    root.dataset.motion = read('motion', 'off', 'reduce')
    root.dataset.focus = read('focus', 'off', 'always')
    root.dataset.underline = read('underline', 'off', 'on')
    root.style.colorScheme = root.dataset.theme ?? 'dark'
  } catch {
    // A browser that refuses storage: what is set so far stays, and the app follows with its defaults.
  }
})()

/** Pixels of one mode, and of the menu with those that don't fit. */
const modeWidth = 66
const menuWidth = 62

/**
 * Parts the modes of an inspector into those that fit a bar and those for its menu. The active mode always has a
 * button: it takes the place of the last one.
 */
export function fitModes<Mode extends { id: string }>(
  modes: readonly Mode[],
  activeId: string | undefined,
  width: number,
): { shown: Mode[]; rest: Mode[] } {
  if (width === 0 || modes.length * modeWidth <= width) return { shown: [...modes], rest: [] }
  const count = Math.max(1, Math.floor((width - menuWidth) / modeWidth))
  const shown = modes.slice(0, count)
  const active = modes.find((mode) => mode.id === activeId)
  if (active && !shown.includes(active)) shown[count - 1] = active
  return { shown, rest: modes.filter((mode) => !shown.includes(mode)) }
}

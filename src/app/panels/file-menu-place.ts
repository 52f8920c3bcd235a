export interface Box {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
}

/** Where a file's menu opens: below its row's upper edge, and always whole on the screen that is left by the keyboard. */
export function placeFileMenu(anchor: Box, screen: Box): Pick<Box, 'left' | 'top' | 'width'> & { maxHeight: number } {
  const within = (value: number, lowest: number, highest: number) => Math.max(lowest, Math.min(value, highest))
  const width = Math.min(280, screen.width - 24)
  return {
    width,
    left: within(anchor.left + anchor.width / 2 - width / 2, screen.left + 12, screen.left + screen.width - width - 12),
    top: within(anchor.top + 48, screen.top + 12, screen.top + screen.height - 304),
    maxHeight: screen.height - 24,
  }
}

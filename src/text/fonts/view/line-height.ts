const SIZE = 1000

/** The height of one line set solid, in ems, as the page draws a loaded face: for font files that can't be read. */
export function measureFontLineHeight(family: string, weight: number, style: 'normal' | 'italic'): number | undefined {
  const line = document.createElement('div')
  line.textContent = ' '
  line.style.cssText = 'position: absolute; visibility: hidden; white-space: pre; padding: 0; border: 0'
  line.style.font = `${style} ${weight} ${SIZE}px/normal ${JSON.stringify(family)}`
  document.body.append(line)
  const height = line.getBoundingClientRect().height / SIZE
  line.remove()
  return height > 0 ? height : undefined
}

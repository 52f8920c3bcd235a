/**
 * Where a line goes on below, browsers put a caret at its end behind the space there, and what is typed would begin the
 * next line: the place behind the line's last word, or none where the caret stands well. `boxAt` tells where a letter of
 * the text is seen. `y`, on the screen as well, tells which of the two lines is meant; else it is the upper.
 */
export function endOfBrokenLine(
  text: string,
  offset: number,
  boxAt: (offset: number) => DOMRect | undefined,
  y?: number,
): number | undefined {
  const end = text.slice(0, offset).replace(/ +$/, '').length
  if (end === 0 || end === offset || !/^\S/.test(text.slice(offset))) return undefined
  const [last, next] = [boxAt(end - 1), boxAt(offset)]
  if (!last?.height || !next?.height) return undefined
  const [above, below] = [last, next].map(({ top, height }) => top + height / 2) as [number, number]
  const isBroken = below - above > next.height / 2
  return isBroken && (y === undefined || Math.abs(y - above) <= Math.abs(y - below)) ? end : undefined
}

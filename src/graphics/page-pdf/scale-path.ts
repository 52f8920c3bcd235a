const NUMBER = /[\s,]*([+-]?(?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?)/y
const FLAG = /[\s,]*([01])/y
/** What each number of a command is: along x, along y, a radius of each, or something that no size changes. */
const ARGUMENTS: Readonly<Record<string, string>> = {
  M: 'xy',
  L: 'xy',
  T: 'xy',
  H: 'x',
  V: 'y',
  C: 'xyxyxy',
  S: 'xyxy',
  Q: 'xyxy',
  A: 'uvrfgxy',
  Z: '',
}

/** SVG path data, stretched along both axes. Nothing for data that can't be read. */
export function scalePath(path: string, scaleX: number, scaleY: number): string | undefined {
  const isMirrored = scaleX * scaleY < 0
  const factors: Readonly<Record<string, number>> = { x: scaleX, y: scaleY, u: Math.abs(scaleX), v: Math.abs(scaleY) }
  const out: string[] = []
  let at = 0
  const read = (pattern: RegExp): number | undefined => {
    pattern.lastIndex = at
    const found = pattern.exec(path)
    if (found) at = pattern.lastIndex
    return found ? Number(found[1]) : undefined
  }
  while (at < path.length) {
    const [head, command] = /^[\s,]*([a-zA-Z])/.exec(path.slice(at)) ?? []
    if (!head || !command) return /^[\s,]*$/.test(path.slice(at)) ? out.join('') : undefined
    at += head.length
    const kinds = ARGUMENTS[command.toUpperCase()]
    if (kinds === undefined) return undefined
    out.push(command)
    for (let round = 0; kinds; round++) {
      const start = at
      const values = [...kinds].map((kind) => {
        const value = read(kind === 'f' || kind === 'g' ? FLAG : NUMBER)
        if (value === undefined) return undefined
        if (kind === 'g') return isMirrored ? 1 - value : value
        return Number((value * (factors[kind] ?? 1)).toFixed(4))
      })
      if (values.includes(undefined)) {
        at = start
        if (round === 0) return undefined
        break
      }
      out.push(`${round ? ' ' : ''}${values.join(' ')}`)
    }
  }
  return out.join('')
}

import { addEastAsianLetters } from './open-fonts'

/**
 * The first font of the interface's own list; it exists only where the machine has no letters for a script. Further
 * down, Chromium would keep some of the boxes that it drew before the font came.
 */
const FAMILY = 'Vornhall Letters'
const SCRIPTS = [
  ['中', 'Noto Sans SC'],
  ['한', 'Noto Sans KR'],
] as const

let installing: Promise<void> | undefined

/**
 * Brings the interface's texts, file names among them, the East Asian letters that the machine lacks. The browser loads
 * them when it meets one.
 */
export function installInterfaceLetters(): Promise<void> {
  installing ??= Promise.all(
    SCRIPTS.filter(([letter]) => isDrawnAsBox(letter)).map(([, family]) => addEastAsianLetters(family, FAMILY)),
  ).then(() => undefined)
  installing.catch(() => (installing = undefined))
  return installing
}

/** A character that no font has looks like one that doesn't exist. */
export function isDrawnAsBox(character: string): boolean {
  const context = document.createElement('canvas').getContext('2d')
  if (!context) return false
  context.font = '100px sans-serif'
  const [own, none] = [context.measureText(character), context.measureText('\u0378')]
  return own.width === none.width && own.actualBoundingBoxAscent === none.actualBoundingBoxAscent
}

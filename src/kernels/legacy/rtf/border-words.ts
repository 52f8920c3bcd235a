/*
 * Gathers the look of a border from a run of control words. `begin` hands an empty border to its
 * owner at once, and each later call of `change` fills in that same object until the next `begin`.
 */
import type { Border } from '../document/borders'

const KINDS: Readonly<Record<string, string>> = {
  brdrs: 'single',
  brdrth: 'thick',
  brdrdb: 'double',
  brdrdot: 'dotted',
  brdrdash: 'dashed',
  brdrhair: 'single',
  brdrinset: 'inset',
  brdroutset: 'outset',
  brdrdashsm: 'dashSmallGap',
  brdrdashd: 'dotDash',
  brdrdashdd: 'dotDotDash',
  brdrtriple: 'triple',
  brdrtnthsg: 'thickThinSmallGap',
  brdrthtnsg: 'thinThickSmallGap',
  brdrwavy: 'wave',
  brdrwavydb: 'doubleWave',
  brdremboss: 'threeDEmboss',
  brdrengrave: 'threeDEngrave',
}

/** Borders are told in several words: first the side, then what it looks like. */
export class BorderBox {
  private current: Border | undefined

  begin(place: (border: Border) => void): void {
    this.current = {}
    place(this.current)
  }

  /** False for words that don't belong to borders. */
  change(word: string, value: number | undefined): boolean {
    // Side words such as `brdrt` also start with "brdr" and would be swallowed here without
    // effect, so callers need to look for sides first.
    const { current } = this
    if (!word.startsWith('brdr') && word !== 'brsp') return false
    // Words ahead of any side are taken but change nothing.
    if (!current) return true
    if (KINDS[word]) current.kind = KINDS[word]!
    else if (word === 'brdrnone' || word === 'brdrnil' || word === 'brdrtbl') delete current.kind
    else if (word === 'brdrw') current.width = value ?? 0
    else if (word === 'brdrcf') current.color = value ?? 0
    else if (word === 'brsp') current.space = value ?? 0
    return true
  }
}

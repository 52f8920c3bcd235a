/*
 * Applies the control words of paragraphs to a `ParagraphFormat`. Tables map most words straight
 * to a field, while tabs and borders need state between calls: the kind and leader wait in `tab`
 * for the position, and a side opens a border in the shared `BorderBox`. The words for a border's
 * look aren't taken here, so the caller has to pass them to that box.
 */
import type { ParagraphFormat } from '../document/paragraph-format'
import type { BorderBox } from './border-words'

const ALIGNS: Readonly<Record<string, string>> = {
  ql: 'left',
  qc: 'center',
  qr: 'right',
  qj: 'both',
  qd: 'distribute',
}

/**
 * Some words share a field: `li` and `lin` both set `left`, and the later one wins.
 */
const NUMBERS: Readonly<Record<string, keyof ParagraphFormat>> = {
  s: 'style',
  li: 'left',
  lin: 'left',
  ri: 'right',
  rin: 'right',
  fi: 'first',
  sb: 'before',
  sa: 'after',
  sl: 'line',
  cbpat: 'background',
  ls: 'list',
  ilvl: 'level',
  outlinelevel: 'outline',
  itap: 'depth',
}

const SWITCHES: Readonly<Record<string, keyof ParagraphFormat>> = {
  keepn: 'keepNext',
  keep: 'keepLines',
  pagebb: 'pageBreakBefore',
  contextualspace: 'contextualSpacing',
  rtlpar: 'rightToLeft',
  intbl: 'isInTable',
}

const TAB_KINDS: Readonly<Record<string, string>> = { tqr: 'right', tqc: 'center', tqdec: 'decimal' }
const TAB_LEADERS: Readonly<Record<string, string>> = {
  tldot: 'dot',
  tlmdot: 'middleDot',
  tlhyph: 'hyphen',
  tlul: 'underscore',
  tlth: 'heavy',
}

const BORDER_SIDES: Readonly<Record<string, readonly string[]>> = {
  brdrt: ['top'],
  brdrl: ['left'],
  brdrb: ['bottom'],
  brdrr: ['right'],
  brdrbtw: ['between'],
  brdrbar: ['bar'],
  box: ['top', 'left', 'bottom', 'right'],
}

/** Reads the control words of paragraphs. Tabs and borders are told in several words. */
export class ParagraphWords {
  /**
   * Kind and leader of the next tab; they come before its position.
   */
  private tab: { kind?: string; leader?: string } = {}

  constructor(private readonly borders: BorderBox) {}

  /** False for words that don't belong to paragraphs. */
  change(format: ParagraphFormat, word: string, value: number | undefined): boolean {
    const set = (name: keyof ParagraphFormat, to: unknown) => {
      ;(format as unknown as Record<string, unknown>)[name] = to
      return true
    }
    if (ALIGNS[word]) return set('align', ALIGNS[word])
    if (NUMBERS[word]) return set(NUMBERS[word]!, value ?? 0)
    // A switch without a number is on; `keepn0` turns it off.
    if (SWITCHES[word]) return set(SWITCHES[word]!, value !== 0)
    if (TAB_KINDS[word]) {
      this.tab.kind = TAB_KINDS[word]!
      return true
    }
    if (TAB_LEADERS[word]) {
      this.tab.leader = TAB_LEADERS[word]!
      return true
    }
    const sides = BORDER_SIDES[word]
    if (sides) {
      this.borders.begin((border) => {
        // With `box` the four sides hold the same border object, so the words that follow change
        // all of them. `borders` is copied rather than changed, which leaves formats that share
        // the old one alone.
        format.borders = { ...format.borders, ...Object.fromEntries(sides.map((side) => [side, border])) }
      })
      return true
    }
    switch (word) {
      case 'slmult':
        return set('isLineMultiple', value === 1)
      case 'ltrpar':
        // Taken back to unset, not to false.
        return set('rightToLeft', undefined)
      case 'tx':
      case 'tb': {
        // `tqr`, `tldot`, `tx9000` give a right tab at 9000 with dots. The state is cleared at
        // once, so a `tx` directly after it is a plain left tab.
        const { kind = 'left', leader } = this.tab
        this.tab = {}
        // A new array, so a format that was copied from this one keeps its own tabs.
        return set('tabs', [...format.tabs, { position: value ?? 0, kind: word === 'tb' ? 'bar' : kind, leader }])
      }
      default:
        return false
    }
  }
}

/*
 * Names the parts of an equation in both the tree's words and those of Office Math Markup, and
 * translates their properties each way. `toOmmlProps` spells out what a node leaves open, and
 * `fromOmmlProps` fills in what the markup leaves open. The two sides assume different things: a
 * bar without a position is written as top but read as bottom. That is why the writer states such
 * values outright instead of leaving them out.
 */
import { officeNamespace } from '@/ooxml'
import type { MathNode, MathNodeKind, MathProps } from './math-ast'

/*
 * How the equation tree and Office Math Markup name the same things. Both directions read these tables.
 */

export const OFFICE_MATH_NS = officeNamespace('m')

/**
 * Partial, since kinds such as `run` and `row` have no entry here: a lookup can give undefined.
 */
export const ommlElements: Readonly<Partial<Record<MathNodeKind, string>>> = {
  fraction: 'f',
  function: 'func',
  functionName: 'fName',
  accent: 'acc',
  numerator: 'num',
  denominator: 'den',
  radical: 'rad',
  degree: 'deg',
  base: 'e',
  superscript: 'sSup',
  subscript: 'sSub',
  subSuperscript: 'sSubSup',
  preSubSuper: 'sPre',
  subArgument: 'sub',
  superArgument: 'sup',
  nary: 'nary',
  delimiter: 'd',
  equationArray: 'eqArr',
  limit: 'lim',
  limitLower: 'limLow',
  limitUpper: 'limUpp',
  matrix: 'm',
  matrixRow: 'mr',
  box: 'box',
  bar: 'bar',
  borderBox: 'borderBox',
  phantom: 'phant',
  groupChar: 'groupChr',
}

/** The slots that an element must have, in their order. */
export const ommlSlots: Readonly<Partial<Record<MathNodeKind, readonly MathNode['kind'][]>>> = {
  fraction: ['numerator', 'denominator'],
  function: ['functionName', 'base'],
  radical: ['degree', 'base'],
  superscript: ['base', 'superArgument'],
  subscript: ['base', 'subArgument'],
  subSuperscript: ['base', 'subArgument', 'superArgument'],
  preSubSuper: ['subArgument', 'superArgument', 'base'],
  nary: ['subArgument', 'superArgument', 'base'],
  limitLower: ['base', 'limit'],
  limitUpper: ['base', 'limit'],
  accent: ['base'],
  bar: ['base'],
  box: ['base'],
  borderBox: ['base'],
  phantom: ['base'],
  groupChar: ['base'],
}

/** Properties in the order in which the schema wants them. */
export const ommlProperties: Readonly<Record<string, string>> = {
  char: 'chr',
  fractionType: 'type',
  limitLocation: 'limLoc',
  position: 'pos',
  verticalJustification: 'vertJc',
  hideDegree: 'degHide',
  hideSubArgument: 'subHide',
  hideSuperArgument: 'supHide',
  hideTop: 'hideTop',
  hideBottom: 'hideBot',
  hideLeft: 'hideLeft',
  hideRight: 'hideRight',
  strikeHorizontal: 'strikeH',
  strikeVertical: 'strikeV',
  strikeBottomLeftToTopRight: 'strikeBLTR',
  strikeTopLeftToBottomRight: 'strikeTLBR',
  noBreak: 'noBreak',
  showPhantom: 'show',
  beginChar: 'begChr',
  separatorChar: 'sepChr',
  endChar: 'endChr',
}

/** Accents that the tree holds as characters of their own and office programs as combining ones. */
const combiningAccents: Readonly<Record<string, string>> = {
  '\u02d9': '\u0307',
  '\u00a8': '\u0308',
  '\u02dc': '\u0303',
}

/** What the markup says of a node, where the tree leaves it to the reader. */
export function toOmmlProps({ kind, children, props = {} }: MathNode): MathProps {
  const has = (slot: MathNodeKind) => children.some((child) => child.kind === slot)
  switch (kind) {
    case 'accent':
      // An accent outside the table, or none at all, passes through as it is; only three are
      // exchanged, such as U+02D9 for U+0307.
      return { char: combiningAccents[String(props.char)] ?? props.char }
    case 'bar':
      return { position: props.position === 'bottom' ? 'bot' : 'top' }
    case 'groupChar': {
      // The justification alone decides the side here: 'bot' means the sign stands over the base,
      // so it is written with position 'top'. Both values are derived from this one, so they can't
      // contradict each other.
      const isOver = props.verticalJustification === 'bot'
      return {
        char: props.char ?? '⏞',
        position: isOver ? 'top' : 'bot',
        verticalJustification: isOver ? 'bot' : 'top',
      }
    }
    case 'nary':
      // The spread comes first so that the settled values below replace the node's own. A sum
      // without an upper limit gets `hideSuperArgument: true`, because the slot is missing among
      // its children.
      return {
        ...props,
        char: props.char ?? '∫',
        limitLocation: props.limitLocation === 'subSup' ? 'subSup' : 'undOvr',
        hideSubArgument: props.hideSubArgument || !has('subArgument'),
        hideSuperArgument: props.hideSuperArgument || !has('superArgument'),
      }
    case 'radical':
      return { hideDegree: props.hideDegree || !has('degree') }
    default:
      return props
  }
}

/** The tree's properties from those of the markup, with what the markup leaves unsaid. */
export function fromOmmlProps(kind: MathNodeKind, props: MathProps, childCount: number): MathProps {
  switch (kind) {
    case 'accent': {
      const char = Object.keys(combiningAccents).find((own) => combiningAccents[own] === props.char)
      // Turns the character back into the tree's own, so U+0307 becomes U+02D9 again. Without this
      // an accent would change with each export and import.
      return char ? { ...props, char } : props
    }
    case 'bar':
      return { position: props.position === 'top' ? 'top' : 'bottom' }
    case 'groupChar': {
      const { position, verticalJustification, char = '⏟' } = props
      // A stated position wins; the justification counts only when there is none. With neither,
      // the sign stands below, which fits the default '⏟'.
      const isOver = position === undefined ? verticalJustification === 'bot' : position === 'top'
      return { char, verticalJustification: isOver ? 'bot' : 'top' }
    }
    case 'phantom':
      // Only a missing value becomes true; an explicit false stays.
      return { ...props, showPhantom: props.showPhantom ?? true }
    case 'delimiter':
      // The spread comes last, so a separator that the markup names replaces '|'. With a single
      // child there is nothing to separate, and none is added.
      return childCount > 1 ? { separatorChar: '|', ...props } : props
    default:
      return props
  }
}

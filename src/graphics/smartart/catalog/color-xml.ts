/*
 * Writes the XML of a built-in colour scheme from its id. The id is looked up in the catalog and
 * reduced to a few colours: fills, line, text and a base. Groups of style labels then get their
 * lists from these, either as they are or tinted. Colours stay short strings until the very end,
 * when they become elements.
 */
import { attributeText, declaredPrefixes } from '@/ooxml'
import { DRAWINGML_SMARTART_COLOR_DEFINITIONS } from './color-catalog'

/** A colour of the theme with its changes, such as "accent1 shade 80000", or several of them. */
type Colors = readonly string[]

interface Scheme {
  readonly fills: Colors
  /** How several fills are shared out: in turn, or evenly from the first to the last. */
  readonly method?: 'repeat' | 'span' | 'cycle'
  /**
   * Nodes are outlined in it. When it is "lt1", bars take their own fills as outlines instead.
   */
  readonly line: string
  /**
   * For nodes and bars only; the other labels have fixed text colours.
   */
  readonly text: string
  /** What everything else is tinted from. */
  readonly base: string
}

/**
 * Names are split at single spaces, so a double one would make a label without a name.
 */
const NODES = 'node0 node1 node2 node3 node4 lnNode1 vennNode1 asst0 asst1 asst2 asst3 asst4'
/** Bars and steps, too thin for an outline in another colour. */
const BARS = 'alignNode1'
const PICTURES = 'fgImgPlace1 alignImgPlace1 bgImgPlace1'
const ARROWS = 'sibTrans2D1 fgSibTrans2D1 bgSibTrans2D1 parChTrans2D1 parChTrans2D2 parChTrans2D3 parChTrans2D4'
const LINES = 'sibTrans1D1 parChTrans1D1 parChTrans1D2 parChTrans1D3 parChTrans1D4 callout'
const PANELS =
  'fgAcc0 fgAcc1 fgAcc2 fgAcc3 fgAcc4 conFgAcc1 alignAcc1 trAlignAcc1 bgAcc1 solidFgAcc1 solidAlignAcc1 solidBgAcc1'
const DETAILS = 'fgAccFollowNode1 alignAccFollowNode1 bgAccFollowNode1'
const GROUND = 'bgShp trBgShp fgShp'

const colorsXml = (colors: Colors) =>
  colors
    .map((color) => {
      const [name, ...changes] = color.split(' ')
      // After the name, changes come in pairs of kind and value: "accent1 shade 80000" gives the
      // colour accent1 with a shade of 80000 inside.
      const inner = changes.flatMap((change, i) => (i % 2 === 0 ? [`<a:${change} val="${changes[i + 1]}"/>`] : []))
      return inner.length > 0
        ? `<a:schemeClr val="${name}">${inner.join('')}</a:schemeClr>`
        : `<a:schemeClr val="${name}"/>`
    })
    .join('')

/**
 * Gives every name in the list the same colours. A scheme without a method passes undefined, for
 * which the default "repeat" steps in.
 */
function labelsXml(
  names: string,
  fills: Colors,
  lines: Colors,
  text: string,
  method = 'repeat',
  lineMethod = 'repeat',
): string {
  // Without colours the element stays empty and has no method, as for the fills and lines of
  // "revTx".
  const list = (name: string, colors: Colors, how = 'repeat') =>
    colors.length > 0 ? `<dgm:${name} meth="${how}">${colorsXml(colors)}</dgm:${name}>` : `<dgm:${name}/>`
  return names
    .split(' ')
    .map(
      (name) =>
        `<dgm:styleLbl name="${name}">${list('fillClrLst', fills, method)}${list('linClrLst', lines, lineMethod)}` +
        `<dgm:effectClrLst/><dgm:txLinClrLst/>${list('txFillClrLst', [text])}<dgm:txEffectClrLst/></dgm:styleLbl>`,
    )
    .join('')
}

/**
 * Expects an id from the catalog: an unknown one isn't refused here but would still get some
 * scheme.
 */
function schemeOf(id: string): Scheme {
  const range = /^colorful([2-5])$/.exec(id)?.[1]
  if (range) {
    // For colorful3 these are accent3 and accent4, and accent3 is also the base.
    const fills = [`accent${range}`, `accent${Number(range) + 1}`]
    return { fills, method: 'span', line: 'lt1', text: 'lt1', base: fills[0]! }
  }
  if (id === 'colorful1') {
    const fills = [2, 3, 4, 5, 6].map((n) => `accent${n}`)
    return { fills, line: 'lt1', text: 'lt1', base: 'accent2' }
  }
  if (id === 'accent0_1') return { fills: ['lt1'], line: 'dk1', text: 'dk1', base: 'dk1' }
  if (id === 'accent0_2') return { fills: ['lt1'], line: 'dk2', text: 'dk2', base: 'dk2' }
  if (id === 'accent0_3') return { fills: ['dk2'], line: 'lt1', text: 'lt1', base: 'dk2' }
  // Ids without an underscore have returned by now, so there are always two pieces: accent4_5
  // gives "accent4" and "5".
  const [accent, kind] = id.split('_') as [string, string]
  const common = { line: 'lt1', text: 'lt1', base: accent }
  const [dark, light] = [`${accent} shade 80000`, `${accent} tint 60000`]
  if (kind === '1') return { ...common, fills: ['lt1'], line: accent, text: 'dk1' }
  if (kind === '3') return { ...common, fills: [dark, light], method: 'span' }
  // Ends on the colour that it starts with, so that the cycle closes without a jump.
  if (kind === '4') return { ...common, fills: [dark, light, dark], method: 'cycle' }
  if (kind === '5') return { ...common, fills: [`${accent} alpha 90000`, `${accent} alpha 50000`], method: 'span' }
  // What is left is kind 2, the plain accent as the only fill.
  return { ...common, fills: [accent] }
}

/** The text of a built-in colour scheme as documents hold it; nothing for an id that there isn't. */
export function drawingmlOfficeSmartArtColorsXml(id: string): string | undefined {
  // The lookup has to come before the scheme is made, since it alone sorts out unknown ids.
  const definition = DRAWINGML_SMARTART_COLOR_DEFINITIONS.find((one) => one.id === id)
  if (!definition) return undefined
  const { fills, method, line, text, base } = schemeOf(id)
  // Schemes of several colours have them everywhere.
  const bases = id.startsWith('colorful') ? fills : [base]
  // One tint for each base: tinted(50) gives "accent2 tint 50000" for accent2, and for colorful1
  // five such colours.
  const tinted = (percent: number) => bases.map((color) => `${color} tint ${percent * 1000}`)
  return (
    '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>' +
    `<dgm:colorsDef${declaredPrefixes('dgm a')} uniqueId="${definition.uniqueId}">` +
    `<dgm:title val="${attributeText(definition.name)}"/><dgm:desc val=""/>` +
    `<dgm:catLst><dgm:cat type="${definition.category}" pri="10000"/></dgm:catLst>` +
    labelsXml(NODES, fills, [line], text, method) +
    labelsXml(BARS, fills, line === 'lt1' ? fills : [line], text, method, method) +
    labelsXml(PICTURES, tinted(50), ['lt1'], 'lt1') +
    labelsXml(ARROWS, tinted(60), tinted(60), 'lt1') +
    labelsXml(LINES, bases, bases, 'tx1') +
    labelsXml(PANELS, ['lt1'], bases, 'dk1') +
    labelsXml(DETAILS, tinted(30), tinted(30), 'dk1') +
    labelsXml(GROUND, [`${base} tint 40000`], [`${base} tint 40000`], 'dk1') +
    labelsXml('dkBgShp', [`${base} shade 80000`], [base], 'lt1') +
    labelsXml('revTx', [], [], 'tx1') +
    '</dgm:colorsDef>'
  )
}

/** Every label that colour schemes and styles know. */
export const DIAGRAM_STYLE_LABELS = [NODES, PICTURES, ARROWS, LINES, PANELS, DETAILS, GROUND, 'dkBgShp', 'revTx']
  .join(' ')
  .split(' ')

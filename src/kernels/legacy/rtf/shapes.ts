/*
 * Reads the place of a shape and its named properties out of parsed groups. shapeProperties
 * gathers pairs of name and value, and its texts have the form that placeOf expects as its second
 * argument. placeOf starts from the control words of the shape and lets those properties override
 * them.
 */
import { placeByProperties, type ShapePlace } from '../document/drawings'
import { findGroup, groupsOf, purposeOf, type RtfGroup, wordValue } from './syntax'

/**
 * Indexed by the number of shpwr. Without that word the index is 0, so text stays above and below;
 * a number past the end gives wrapNone.
 */
const WRAPS = ['wrapTopAndBottom', 'wrapTopAndBottom', 'wrapSquare', 'wrapNone', 'wrapSquare', 'wrapSquare']

export function placeOf(instance: RtfGroup, properties: ReadonlyMap<string, string>): ShapePlace {
  const number = (word: string) => wordValue(instance, word) ?? 0
  const has = (word: string) => instance.nodes.some((node) => node.kind === 'word' && node.word === word)
  // Size comes from the edges: left 100 and right 1540 give a width of 1440. Edges that coincide
  // or are reversed give 1, never zero or less.
  const [left, top] = [number('shpleft'), number('shptop')]
  return {
    left,
    top,
    width: Math.max(1, number('shpright') - left),
    height: Math.max(1, number('shpbottom') - top),
    horizontal: has('shpbxpage') ? 'page' : has('shpbxmargin') ? 'margin' : 'column',
    vertical: has('shpbypage') ? 'page' : has('shpbymargin') ? 'margin' : 'paragraph',
    wrap: WRAPS[number('shpwr')] ?? 'wrapNone',
    isBehind: number('shpfblwtxt') === 1,
    ...placeByProperties(properties),
  }
}

/** Properties of a shape by name; those that are groups, such as pictures, are kept apart. */
export function shapeProperties(instance: RtfGroup): {
  readonly texts: ReadonlyMap<string, string>
  readonly groups: ReadonlyMap<string, RtfGroup>
} {
  const texts = new Map<string, string>()
  const groups = new Map<string, RtfGroup>()
  for (const property of groupsOf(instance).filter((group) => purposeOf(group).word === 'sp')) {
    const [name, value] = [findGroup(property, 'sn'), findGroup(property, 'sv')]
    const key = name ? plainTextOf(name) : ''
    if (!key || !value) continue
    texts.set(key, plainTextOf(value))
    // plainTextOf sees just the direct text of a value, so a picture leaves an empty text and is
    // found through its group.
    const [inner] = groupsOf(value)
    if (inner) groups.set(key, inner)
  }
  return { texts, groups }
}

/**
 * Bytes become characters one by one, without the encoding of a font. They are spread as arguments
 * of a call, whose number engines limit, hence the cut at 1000 bytes for each piece of text.
 */
const plainTextOf = ({ nodes }: RtfGroup) =>
  nodes
    .map((node) => (node.kind === 'text' ? String.fromCharCode(...node.bytes.subarray(0, 1000)) : ''))
    .join('')
    .trim()

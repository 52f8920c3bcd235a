/*
 * Builds the definition trees of SmartArt layouts that show how items relate: cycles, hubs,
 * overlapping and nested circles, matrices, pyramids and opposed pairs. Regular ones repeat one
 * item through a ring, row, column or grid. Where places depend on the number of items, an
 * arrangement is worked out for each count ahead of time, nth ties its parts to an item, and
 * byCount puts the choice into the tree. Layouts made for two items go through two or choice,
 * which switch to a general layout beyond that. The table's functions keep no state between calls.
 */
import {
  algorithm,
  arrow,
  type ArrowOptions,
  byCount,
  column,
  composed,
  constraint,
  constraints,
  type Content,
  type DefinitionElement,
  diagram,
  element,
  flowPart,
  frame,
  type Frame,
  grid,
  isOdd,
  item,
  layoutNode,
  letters,
  nth,
  type Part,
  part,
  renamed,
  partElement,
  type PartOptions,
  ring,
  row,
  single,
  topCount,
  when,
} from './build'
import { box, type Definitions, details, panel, plain, text } from './lists'

const rounded = (options: PartOptions = {}) => single({ shape: 'roundRect', handles: [0.1], ...options })

/** Places on a circle, clockwise from the top. */
const around = (count: number, radius: number, size: number, turn = 0): Frame[] =>
  Array.from({ length: count }, (_, i) => {
    // Measured from the top and growing clockwise: sine moves right and minus cosine moves up,
    // since the vertical axis points down. With four places the second has an angle of 90 degrees
    // and lies straight to the right. The turn is in degrees.
    const angle = (2 * Math.PI * i) / count + (turn * Math.PI) / 180
    return [0.5 + radius * Math.sin(angle) - size / 2, 0.5 - radius * Math.cos(angle) - size / 2, size, size]
  })

interface HubOptions {
  /** Width of the middle as a share of a spoke. */
  readonly hub?: number
  /** Between the middle and its spokes, as a share of the middle. */
  readonly space?: number
  /**
   * Between neighbouring spokes, as a share of a spoke; below zero they overlap.
   */
  readonly gap?: number
  readonly centre?: PartOptions
  readonly spoke?: PartOptions
  /**
   * Width to height of a spoke, and of the middle as well when that is given a shape other than an
   * ellipse.
   */
  readonly ratio?: number
  /**
   * Where the first spoke stands, in degrees clockwise from the top; span is the arc that the
   * spokes share.
   */
  readonly start?: number
  readonly span?: number
  readonly link?: DefinitionElement
}

/** One item in the middle, and those below it around it. What stands beside it in the outline goes round, too. */
function hub({
  hub: share = 1,
  space = 0.4,
  gap = 0.2,
  centre = {},
  spoke = {},
  ratio = 1,
  start = 0,
  span = 360,
  link,
}: HubOptions = {}): DefinitionElement {
  const middle = partElement(
    part([0, 0, 1, 1], { name: 'title', shape: 'ellipse', style: 'node0', text: 'self', ...centre }),
  )
  const outer = single({ shape: 'ellipse', ...spoke })
  // Both loops look at the same child point, and just the one whose type fits yields something: a
  // transition gives the link, a node the spoke.
  const joined = [
    link && element('forEach', { axis: 'self', ptType: 'parTrans' }, link),
    element('forEach', { axis: 'self', ptType: 'node' }, outer),
  ]
  // The first top item becomes the middle and its children the spokes; top items from the second
  // on join the circle. With an outline of A holding a and b, followed by B, A is in the middle
  // and a, b and B go round. The second loop uses copies renamed with 2 and fetches the link's
  // transition from the nearest preceding sibling. Their names must match item2 and space2 in the
  // constraints below, or those sizes would not reach them.
  const content: Content = [
    element('forEach', { axis: 'ch', ptType: 'node', cnt: 1 }, middle, element('forEach', { axis: 'ch' }, joined)),
    element(
      'forEach',
      { axis: 'ch', ptType: 'node', st: 2 },
      element('forEach', { axis: 'precedSib', ptType: 'parTrans', st: -1, cnt: 1 }, link && renamed(link, '2')),
      renamed(outer, '2'),
    ),
  ]
  const sizes = (forName: string, attributes: Readonly<Record<string, string | number>>) => ({
    for: 'ch',
    forName,
    ...attributes,
  })
  const ofTitle = { refFor: 'ch', refForName: 'title' }
  // The title's width is the unit for the other sizes: a spoke has 1 / share of it, and gap is
  // divided by share to turn spoke widths into title widths. radial4 has share 1.05 and ratio
  // 1.25, so a spoke is 0.95 wide and 0.76 high, while the title stays round because its centre
  // names no shape. ctrShpMap puts the first node in the centre instead of on the circle.
  return layoutNode(
    'diagram',
    element(
      'varLst',
      {},
      element('dir'),
      element('animLvl', { val: 'ctr' }),
      element('resizeHandles', { val: 'exact' }),
    ),
    algorithm('cycle', { stAng: start, spanAng: span, ctrShpMap: 'fNode' }),
    element('shape'),
    element('presOf'),
    constraints(
      constraint('w', sizes('title', { refType: 'w' })),
      constraint(
        'h',
        sizes('title', { refType: 'w', ...ofTitle, fact: centre.shape && centre.shape !== 'ellipse' ? 1 / ratio : 1 }),
      ),
      ['item', 'item2'].map((name) => [
        constraint('w', sizes(name, { refType: 'w', ...ofTitle, fact: 1 / share })),
        constraint('h', sizes(name, { refType: 'w', ...ofTitle, fact: 1 / share / ratio })),
      ]),
      ['space', 'space2'].map((name) => constraint('w', sizes(name, { refType: 'w', ...ofTitle, fact: space }))),
      constraint('sp', { refType: 'w', ...ofTitle, fact: space }),
      constraint('sibSp', { refType: 'w', ...ofTitle, fact: gap / share }),
      letters(content.flat() as DefinitionElement[]),
    ),
    content,
  )
}

const line = (options: ArrowOptions = {}) => arrow({ isLine: true, hasTip: false, style: 'parChTrans1D2', ...options })

/** Wedges of a circle, one for each of up to eight items. */
function wedges(explosion = 0): DefinitionElement {
  const arrangements = Array.from({ length: 8 }, (_, i) => {
    const count = i + 1
    return Array.from({ length: count }, (__, at): Part[] => {
      // Wedge angles in degrees, clockwise from the right, so -90 starts at the top. Of four
      // wedges the first covers -90 to 0. A wedge's end is computed like the start of its
      // neighbour, so the rounding below gives both the same value and leaves no slit.
      const [from, to] = [-90 + (360 * at) / count, -90 + (360 * (at + 1)) / count]
      const middle = (((from + to) / 2) * Math.PI) / 180
      const [dx, dy] = count > 1 ? [Math.cos(middle), Math.sin(middle)] : [0, 0]
      const away = count > 1 ? explosion : 0
      // The circle shrinks by the explosion on both sides, so a wedge pushed outwards stays in the
      // frame: with 0.03 the circle is 0.94 wide and starts between 0 and 0.06.
      const whole = 1 - 2 * explosion
      const reach = whole * ([0, 0, 0.25, 0.28][count] ?? 0.31)
      const size = [0, 0.7, 0.34, 0.3][count] ?? Math.max(0.17, 1.15 / count)
      const shape =
        count === 1
          ? { shape: 'ellipse' }
          : { shape: 'pie', handles: [Math.round(from * 10) / 10, Math.round(to * 10) / 10] }
      return [
        nth(at + 1, plain([explosion + away * dx, explosion + away * dy, whole, whole], { name: 'wedge', ...shape })),
        nth(
          at + 1,
          text([0.5 + (reach + away) * dx - size / 2, 0.5 + (reach + away) * dy - (size * 0.7) / 2, size, size * 0.7], {
            name: 'title',
            style: 'node1',
            text: 'all',
          }),
        ),
      ]
    }).flat()
  })
  return frame(byCount(arrangements), { ratio: 1 })
}

/** Circles that overlap each other. */
function venn(): DefinitionElement {
  const arrangements = Array.from({ length: 8 }, (_, i) => {
    const count = i + 1
    const size = count === 1 ? 1 : count < 5 ? 0.6 : 0.42
    const turn = count === 2 ? 90 : 0
    const circles = around(count, 0.5 - size / 2, size, turn)
    // Texts lie further out than the centres of their circles, away from the common overlap: for
    // three circles, 0.5 - 0.252 = 0.248 against a radius of 0.2.
    const words = around(count, count === 2 ? 0.27 : 0.5 - size * 0.42, size * 0.56, turn)
    // Circles come before texts, so a neighbour's circle does not cover a text.
    return [
      ...circles.map((at, place) =>
        nth(place + 1, plain(at, { name: 'circle', shape: 'ellipse', style: 'vennNode1' })),
      ),
      ...words.map(([left, top, width, height], place) =>
        nth(
          place + 1,
          text([left, top + height * 0.15, width, height * 0.7], { name: 'title', text: 'all', style: 'vennNode1' }),
        ),
      ),
    ]
  })
  return frame(byCount(arrangements), { ratio: 1 })
}

/** Each in the one before it, with a common lower edge; the texts stand in the strips that stay free. */
function nestedCircles(): DefinitionElement {
  const arrangements = Array.from({ length: 7 }, (_, i) => {
    const count = i + 1
    return Array.from({ length: count }, (__, at): Part[] => {
      // Diameters shrink evenly, and the extra 0.35 in the divisor leaves the innermost circle
      // larger than one step: three items have 1, 0.70 and 0.40, with steps of 0.30.
      const size = 1 - at / (count + 0.35)
      const next = at === count - 1 ? 0 : 1 - (at + 1) / (count + 0.35)
      const strip = size - next
      const [top, height] = at === count - 1 ? [1 - size * 0.8, size * 0.6] : [1 - size + strip * 0.16, strip * 0.8]
      // As wide as the circle is where the text begins.
      const chord = 2 * Math.sqrt(strip * 0.16 * (size - strip * 0.16))
      // The chord limits a text near the top of its circle. For the outermost of three, the strip
      // is 0.30, the text starts at 0.048, and the chord there is about 0.43, less than 0.48, so
      // the chord wins.
      const width = at === count - 1 ? size * 0.7 : Math.min(size * 0.48, chord)
      return [
        nth(at + 1, plain([(1 - size) / 2, 1 - size, size, size], { name: 'circle', shape: 'ellipse' })),
        nth(at + 1, text([(1 - width) / 2, top, width, height], { name: 'title', style: 'node1', text: 'all' })),
      ]
    }).flat()
  })
  return frame(byCount(arrangements), { ratio: 1 })
}

/** Rings with one middle; lines lead from them to the texts beside them. */
function target(hasRows: boolean): DefinitionElement {
  const arrangements = Array.from({ length: 7 }, (_, i) => {
    const count = i + 1
    const parts = Array.from({ length: count }, (__, at): Part[] => {
      const size = 1 - at / count
      const band: Frame = hasRows
        ? [0.34, at / count, 0.66, 1 / count]
        : [0.76, (at * 0.9) / count / 1.4, 0.24, 0.9 / count / 1.4]
      // With rows, the rings share the lower edge, and a ring's top, 1 - size = at / count, meets
      // the top of its row; otherwise they share the centre. The width is 0.67 of the size because
      // the frame is 1.5 times as wide as it is high, which makes the rings round.
      const circle: Frame = hasRows
        ? [0.335 - 0.335 * size, 1 - size, 0.67 * size, size]
        : [0.335 - 0.335 * size, 0.5 - size / 2, 0.67 * size, size]
      if (!hasRows) {
        // The line leaves the rings' axis at the height of the band's middle and ends at 0.755,
        // just before the text. Order 40 lifts line and text above the rings of later items.
        const y = band[1] + band[3] / 2
        return [
          nth(at + 1, plain(circle, { name: 'ring', shape: 'ellipse' })),
          nth(at + 1, plain([0.335, y, 0.42, 0], { name: 'line', shape: 'line', style: 'callout', order: 40 })),
          nth(at + 1, text(band, { name: 'title', text: 'all', align: 'l', order: 40 })),
        ]
      }
      // A card runs from its row down to the bottom and hides the right half of the rings,
      // beginning at their axis; the next card then covers its lower part.
      return [
        nth(at + 1, plain(circle, { name: 'ring', shape: 'ellipse' })),
        nth(at + 1, plain([0.335, at / count, 0.665, 1 - at / count], { name: 'card', style: 'alignAcc1' })),
        nth(at + 1, text([0.36, band[1], 0.28, band[3]], { name: 'title' })),
        nth(at + 1, details([0.65, band[1], 0.35, band[3]], { anchor: 'mid' })),
      ]
    })
    return parts.flat()
  })
  return frame(byCount(arrangements), { ratio: 1.5 })
}

/** Definitions hold one layout node; which one is there depends on the number of items. */
const choice = (test: Readonly<Record<string, string | number>>, yes: DefinitionElement, no: DefinitionElement) =>
  layoutNode(
    'diagram',
    element('varLst', {}, element('dir'), element('resizeHandles', { val: 'exact' })),
    when(
      test,
      yes.children.filter(({ name }) => name !== 'varLst'),
      renamed(no, '9').children.filter(({ name }) => name !== 'varLst'),
    ),
  )

/**
 * For up to two items, the left parts go to the first and the right parts to the second, with
 * backs listed ahead of them and bound to neither. Three or more use content, the general layout.
 */
const two = (left: readonly Part[], right: readonly Part[], content: DefinitionElement, backs: readonly Part[] = []) =>
  choice(
    topCount('lte', 2),
    frame([...backs, ...left.map((one) => nth(1, one)), ...right.map((one) => nth(2, one))]),
    content,
  )

const gears = () => {
  const gear = (at: Frame, shape: string, number: number) => [
    nth(number, plain(at, { name: 'gear', shape, square: 'ctr' })),
    nth(
      number,
      text([at[0] + at[2] * 0.25, at[1] + at[3] * 0.27, at[2] * 0.5, at[3] * 0.46], {
        name: 'title',
        style: 'node1',
        text: 'all',
      }),
    ),
  ]
  return frame(
    [
      ...gear([0.42, 0.42, 0.56, 0.56], 'gear9', 1),
      ...gear([0.1, 0.27, 0.42, 0.42], 'gear6', 2),
      ...gear([0.35, 0, 0.41, 0.41], 'gear6', 3),
    ],
    { ratio: 1 },
  )
}

const funnel = () => {
  // The last item comes out of the funnel.
  const ball = (at: Frame, i: number): Part => {
    const one = nth(i + 1, box(at, { name: 'title', shape: 'ellipse', text: 'all', square: 'ctr' }))
    // Shown just when more than i + 1 items exist, so the last item is left for the result: three
    // items give two balls, one item gives none. Of five, the fourth has no place, as there are
    // three balls. The override calls the build of the part it copies, not itself.
    return { ...one, build: (isMirrored) => when(topCount('gt', i + 1), one.build(isMirrored)) }
  }
  const balls: readonly Frame[] = [
    [0.39, 0.3, 0.27, 0.27],
    [0.2, 0.1, 0.27, 0.27],
    [0.52, 0.03, 0.27, 0.27],
  ]
  const result = text([0.1, 0.8, 0.8, 0.2], { name: 'result', text: 'all', anchor: 't' })
  return frame(
    [
      plain([0.08, 0.03, 0.84, 0.26], { name: 'rim', shape: 'ellipse', style: 'bgShp' }),
      ...balls.map(ball),
      plain([0.04, 0, 0.92, 0.66], { name: 'funnel', shape: 'funnel', style: 'trAlignAcc1' }),
      plain([0.42, 0.68, 0.16, 0.1], { name: 'arrow', shape: 'downArrow', style: 'node1' }),
      {
        ...result,
        // Start -1 with count 1 picks the last item, whatever their number.
        build: (isMirrored) =>
          element('forEach', { axis: 'ch', ptType: 'node', st: -1, cnt: 1 }, result.build(isMirrored)),
      },
    ],
    { ratio: 1.05 },
  )
}

/** Four quarters; further items have no place. */
const quarters = (
  frames: readonly Frame[],
  options: PartOptions,
  back: readonly Part[] = [],
  front: readonly Part[] = [],
) =>
  frame(
    [...back, ...frames.map((at, i) => nth(i + 1, box(at, { name: 'title', text: 'all', ...options }))), ...front],
    { ratio: 1 },
  )

const square = (size: number, gap: number): Frame[] => {
  // Start of the near and the far pair, mirrored about 0.5: size 0.39 and gap 0.03 give 0.095 and
  // 0.515.
  const [near, far] = [0.5 - size - gap / 2, 0.5 + gap / 2]
  return [
    [near, near, size, size],
    [far, near, size, size],
    [near, far, size, size],
    [far, far, size, size],
  ]
}

/** The first four below the only item, else the first four after it. */
function titledMatrix(): DefinitionElement {
  // A path of two steps: the first top item, then its child number i + 1.
  const below = (i: number) => ({ axis: 'ch ch', ptType: 'node node', st: `1 ${i + 1}`, cnt: '1 1' })
  const beside = (i: number) => ({ axis: 'ch', ptType: 'node', st: i + 2, cnt: 1 })
  // Puts both sources of a quarter into the definition, each under a test on the number of top
  // items, and the two tests exclude each other. Names run from 1 to 4 for children of a lone item
  // and from 5 to 8 for its siblings, which keeps them apart.
  const corner = (make: (name: string) => Part, i: number): Part[] =>
    [true, false].map((isOnly) => {
      const made = make(String(isOnly ? i + 1 : i + 5))
      const build = (isMirrored: boolean) => {
        const found = element('forEach', isOnly ? below(i) : beside(i), made.build(isMirrored))
        return when(topCount(isOnly ? 'equ' : 'gt', 1), found)
      }
      return { ...made, build }
    })
  const places: readonly Frame[] = [
    [0, 0, 0.495, 0.49],
    [0.505, 0, 0.495, 0.49],
    [0, 0.51, 0.495, 0.49],
    [0.505, 0.51, 0.495, 0.49],
  ]
  // The rounded corner of round1Rect is the upper right; the rotations 270, 0, 180 and 90 turn it
  // to the outer corner of each quarter. Texts end at 0.36 or start at 0.64, clear of the centre
  // box from 0.375 to 0.625.
  return frame([
    ...places.flatMap((at, i) =>
      corner(
        (number) => plain(at, { name: `quarter${number}`, shape: 'round1Rect', rotation: [270, 0, 180, 90][i]! }),
        i,
      ),
    ),
    // The texts stay clear of the middle.
    ...places.flatMap(([left, top, width], i) =>
      corner(
        (number) =>
          text([left + 0.01, top === 0 ? 0.02 : 0.64, width - 0.02, 0.34], {
            name: `title${number}`,
            text: 'all',
            style: 'node1',
          }),
        i,
      ),
    ),
    nth(1, box([0.35, 0.375, 0.3, 0.25], { name: 'centre', shape: 'roundRect', style: 'fgShp', order: 9 })),
  ])
}

function pyramid(isInverted: boolean): DefinitionElement {
  const level = single({ name: 'title', shape: 'trapezoid', style: 'node1' })
  return layoutNode(
    'diagram',
    element(
      'varLst',
      {},
      element('dir'),
      element('animLvl', { val: 'lvl' }),
      element('resizeHandles', { val: 'exact' }),
    ),
    algorithm('pyra', { linDir: isInverted ? 'fromT' : 'fromB', txDir: 'fromT' }),
    element('shape'),
    element('presOf'),
    constraints(letters([level])),
    element('forEach', { axis: 'ch', ptType: 'node' }, level),
  )
}

/** Triangles that fill a larger one, row by row. */
function segmentedPyramid(): DefinitionElement {
  // Rows of 1, 3 and 5 triangles add up to square numbers, so the arrangements hold 1, 4 or 9.
  const arrangements = [1, 4, 9].map((count) => {
    const rows = Math.sqrt(count)
    const size = 1 / rows
    const parts: Part[] = []
    let number = 0
    for (let line = 0; line < rows; line++) {
      for (let at = 0; at < 2 * line + 1; at++) {
        const isUp = at % 2 === 0
        // A row is centred and its triangles move by half their width, because those pointing up
        // and down interlock. With two rows, size is 0.5 and the triangles of the second row start
        // at 0, 0.25 and 0.5.
        const left = 0.5 - ((line + 1) * size) / 2 + (at * size) / 2
        parts.push(
          nth(
            ++number,
            box([left, line * size, size, size], {
              name: 'title',
              text: 'all',
              shape: 'triangle',
              ...(!isUp && { rotation: 180 }),
            }),
          ),
        )
      }
    }
    return composed(parts)
  })
  const [one, four, nine] = arrangements
  // Takes the smallest arrangement that holds the items: five already need nine places, and a
  // tenth item has none.
  return frame(
    when(
      { axis: 'ch', ptType: 'node', func: 'cnt', op: 'lte', val: 1 },
      one,
      when({ axis: 'ch', ptType: 'node', func: 'cnt', op: 'lte', val: 4 }, four, nine),
    ),
    { ratio: 1.15 },
  )
}

/** A beam that carries the details of the first two items. */
function balance(): DefinitionElement {
  const side = (number: number, left: number): Part[] => [
    nth(number, box([left, 0, 0.3, 0.16], { name: 'title', shape: 'roundRect' })),
    nth(number, {
      name: 'stack',
      at: [left, 0.22, 0.3, 0.56],
      isSymmetric: true,
      build: () => {
        const flow = column(single({ name: 'detail', shape: 'roundRect' }), {
          name: 'detail',
          gap: 0.06,
          most: 0.24,
          isBackwards: true,
        })
        // The column lends just its constraints and content; a node of its own puts them under a
        // lin algorithm from the bottom, so the boxes pile up from the beam.
        const stack = layoutNode(
          'stack',
          algorithm('lin', { linDir: 'fromB', vertAlign: 'b' }),
          element('shape'),
          element('presOf'),
          constraints(...flow.constraints),
          flow.content,
        )
        // Both sides are built alike, so the number keeps the names of the two stacks apart.
        return renamed(stack, String(number))
      },
    }),
  ]
  return frame(
    [
      ...side(1, 0.15),
      ...side(2, 0.55),
      plain([0.06, 0.8, 0.88, 0.05], { name: 'beam', style: 'bgAccFollowNode1' }),
      plain([0.42, 0.86, 0.16, 0.14], { name: 'stand', shape: 'triangle', style: 'bgAccFollowNode1' }),
    ],
    { ratio: 1.25 },
  )
}

const arrowSide = (shape: string, at: Frame, words: Frame): Part[] => [
  plain(at, { name: 'arrow', shape }),
  text(words, { name: 'title', text: 'all' }),
]

export const RELATIONS: Definitions = {
  funnel1: funnel,
  gear1: gears,
  arrow6: () =>
    two(
      [text([0.14, 0.26, 0.34, 0.4], { text: 'all', style: 'node1' })],
      [text([0.52, 0.34, 0.34, 0.4], { text: 'all', style: 'node1' })],
      diagram(row(rounded(), { gap: 0.03 })),
      [plain([0, 0.1, 1, 0.8], { name: 'ribbon', shape: 'leftRightRibbon', style: 'node1' })],
    ),
  arrow4: () =>
    two(
      arrowSide('upArrow', [0, 0, 0.27, 0.48], [0.3, 0, 0.7, 0.48]),
      arrowSide('downArrow', [0.08, 0.52, 0.27, 0.48], [0.38, 0.52, 0.62, 0.48]),
      diagram(
        column(item([plain([0, 0, 0.2, 1], { shape: 'upArrow' }), text([0.24, 0, 0.76, 1], { text: 'all' })]), {
          gap: 0.05,
        }),
      ),
    ),
  arrow3: () =>
    two(
      arrowSide('downArrow', [0.02, 0, 0.28, 0.42], [0.36, 0.02, 0.6, 0.4]),
      arrowSide('upArrow', [0.7, 0.58, 0.28, 0.42], [0.04, 0.58, 0.6, 0.4]),
      diagram(
        column(item([plain([0, 0, 0.2, 1], { shape: 'downArrow' }), text([0.24, 0, 0.76, 1], { text: 'all' })]), {
          gap: 0.05,
        }),
      ),
      [plain([0, 0.46, 1, 0.08], { name: 'beam', shape: 'mathMinus', style: 'fgShp', handles: [0.9] })],
    ),
  // The first arrow points right and the second left, so two items point at each other; arrow1
  // swaps the shapes. More than two go on a ring.
  arrow5: () =>
    choice(
      topCount('lte', 2),
      diagram(
        row(
          when(
            isOdd,
            single({ shape: 'rightArrow', handles: [0.5, 0.35] }),
            single({ shape: 'leftArrow', handles: [0.5, 0.35] }),
          ),
          { gap: 0.04 },
        ),
      ),
      arrowsAround(true),
    ),
  arrow1: () =>
    choice(
      topCount('lte', 2),
      diagram(
        row(
          when(
            isOdd,
            single({ shape: 'leftArrow', handles: [0.5, 0.35] }),
            single({ shape: 'rightArrow', handles: [0.5, 0.35] }),
          ),
          { gap: 0.04 },
        ),
      ),
      arrowsAround(false),
    ),
  cycle2: () => diagram(ring(single({ shape: 'ellipse' }), { gap: 0.36, between: arrow({ height: 1.3 }) })),
  cycle1: () =>
    diagram(
      ring(single({ shape: 'rect', style: 'revTx' }), {
        gap: 0.3,
        between: arrow({ height: 1, isLine: true, isCurved: true, style: 'sibTrans1D1' }),
      }),
    ),
  cycle5: () => diagram(ring(rounded(), { ratio: 1.54, gap: 0.2, between: arrow({ isLine: true, isCurved: true }) })),
  cycle6: () =>
    diagram(
      ring(rounded(), { ratio: 1.54, gap: 0.2, between: arrow({ isLine: true, isCurved: true, hasTip: false }) }),
    ),
  cycle3: () =>
    diagram(
      ring(rounded({ shape: 'roundRect' }), { ratio: 2, gap: 0.1, between: arrow({ isLine: true, isCurved: true }) }),
    ),
  cycle7: () => diagram(ring(rounded(), { ratio: 2, gap: 0.45, between: arrow({ height: 0.42, isDouble: true }) })),
  cycle8: () => wedges(0.03),
  chart3: () => wedges(),
  radial6: () => hub({ hub: 1.4, space: 0.15, gap: 0.35 }),
  radial1: () => hub({ space: 0.25, link: line() }),
  radial5: () => hub({ hub: 0.9, space: 0.4, link: arrow({ height: 0.85 }) }),
  radial3: () =>
    hub({ hub: 2, space: -0.14, gap: -0.1, centre: { style: 'vennNode1' }, spoke: { style: 'vennNode1' } }),
  cycle4: () => {
    const places = square(0.3, 0.012)
    // square gives reading order; swapping the last two makes it clockwise, like the corners and
    // the pie angles.
    const wedge = [places[0]!, places[1]!, places[3]!, places[2]!]
    const corners: readonly Frame[] = [
      [0, 0, 0.4, 0.3],
      [0.6, 0, 0.4, 0.3],
      [0.6, 0.7, 0.4, 0.3],
      [0, 0.7, 0.4, 0.3],
    ]
    const insides: readonly Frame[] = corners.map(([left, top]) => [
      left === 0 ? 0.01 : 0.7,
      top === 0 ? 0.01 : 0.78,
      0.29,
      0.21,
    ])
    // A pie's box is that of the whole circle, 0.6 wide, while its place is the visible quarter of
    // 0.3. So the right wedges move left by 0.3 and the lower ones up by 0.3. The first box lands
    // at 0.194 and the second at 0.206, which leaves the gap of 0.012 between the quarters.
    return frame(
      [
        ...corners.map((at, i) =>
          nth(i + 1, { ...plain(at, { name: 'card', shape: 'roundRect', style: 'bgAcc1', handles: [0.1] }) }),
        ),
        ...insides.map((at, i) => nth(i + 1, details(at, { name: 'details', anchor: i < 2 ? 't' : 'b' }))),
        ...wedge.map((at, i) =>
          nth(
            i + 1,
            plain([at[0] - (i === 1 || i === 2 ? 0.3 : 0), at[1] - (i > 1 ? 0.3 : 0), 0.6, 0.6], {
              name: 'wedge',
              shape: 'pie',
              handles: [
                [180, 270],
                [270, 360],
                [0, 90],
                [90, 180],
              ][i]!,
            }),
          ),
        ),
        ...wedge.map((at, i) =>
          nth(
            i + 1,
            text([at[0] + (i === 0 || i === 3 ? 0.07 : 0.01), at[1] + (i < 2 ? 0.1 : 0.03), 0.22, 0.17], {
              name: 'title',
              style: 'node1',
            }),
          ),
        ),
      ],
      { ratio: 1.35 },
    )
  },
  RadialCluster: () =>
    hub({ hub: 1.2, space: 0.3, centre: { shape: 'roundRect' }, spoke: { shape: 'roundRect' }, link: line() }),
  // Start -90 and span 180 spread the items over the upper half, from left to right.
  radial4: () =>
    hub({
      hub: 1.05,
      space: 0.5,
      ratio: 1.25,
      start: -90,
      span: 180,
      spoke: { shape: 'roundRect', handles: [0.1] },
      link: arrow({ height: 0.8, style: 'parChTrans2D1' }),
    }),
  radial2: () =>
    frame([
      plain([0, 0.06, 0.2, 0.88], { name: 'middle', shape: 'flowChartDelay', style: 'bgShp' }),
      flowPart(
        [0.1, 0, 0.9, 1],
        column(
          item([
            box([0.02, 0, 0.26, 1], { shape: 'ellipse', square: 'l' }),
            details([0.32, 0, 0.68, 1], { anchor: 'mid' }),
          ]),
          { gap: 0.08, most: 0.45 },
        ),
      ),
    ]),
  balance1: balance,
  CircleRelationship: () => hub({ hub: 1.7, space: 0.03, gap: 0.1, spoke: { style: 'fgAcc1' } }),
  HexagonCluster: () => diagram(grid(single({ shape: 'hexagon', handles: [0.28] }), { ratio: 1.16, gap: 0.04 })),
  OpposingIdeas: () => {
    const side = (left: number): Part[] => [
      text([left, 0.14, 0.32, 0.14], { align: 'l' }),
      details([left, 0.3, 0.32, 0.56], { anchor: 't' }),
    ]
    return two(
      side(0.16),
      side(0.53),
      diagram(row(item([box([0, 0, 1, 0.22], { style: 'revTx' }), panel([0, 0.22, 1, 0.78])]), { gap: 0.05 })),
      [
        plain([0.13, 0.1, 0.74, 0.8], { name: 'card', shape: 'roundRect', style: 'bgAcc1', handles: [0.05] }),
        plain([0.5, 0.18, 0, 0.64], { name: 'line', shape: 'line' }),
        plain([0, 0.1, 0.11, 0.62], { name: 'one', shape: 'upArrow' }),
        plain([0.89, 0.28, 0.11, 0.62], { name: 'other', shape: 'downArrow' }),
      ],
    )
  },
  PlusandMinus: () =>
    two(
      [text([0.06, 0.32, 0.4, 0.64], { text: 'all', anchor: 't' })],
      [text([0.54, 0.32, 0.4, 0.64], { text: 'all', anchor: 't' })],
      diagram(row(single(), { gap: 0.05 })),
      [
        plain([0.03, 0.18, 0.94, 0.82], { name: 'card', style: 'bgAcc1' }),
        plain([0.5, 0.32, 0, 0.6], { name: 'line', shape: 'line' }),
        plain([0, 0, 0.2, 0.28], { name: 'plus', shape: 'plus', handles: [0.33], square: 'l' }),
        plain([0.8, 0.1, 0.2, 0.08], { name: 'minus', shape: 'rect' }),
      ],
    ),
  ReverseList: () =>
    two(
      [box([0.1, 0.14, 0.38, 0.72], { shape: 'round2SameRect', rotation: 270, text: 'all' })],
      [box([0.52, 0.14, 0.38, 0.72], { shape: 'round2SameRect', rotation: 90, text: 'all' })],
      diagram(row(rounded(), { gap: 0.05 })),
      [
        plain([0.38, 0, 0.24, 0.12], { name: 'over', shape: 'curvedDownArrow', style: 'fgShp' }),
        plain([0.38, 0.88, 0.24, 0.12], { name: 'under', shape: 'curvedDownArrow', rotation: 180, style: 'fgShp' }),
      ],
    ),
  target2: () => {
    const arrangements = Array.from({ length: 5 }, (_, i) => {
      const count = i + 1
      return Array.from({ length: count }, (__, at): Part[] => {
        // Cards move in by 0.06 on both sides per level. Of three, the second starts at 0.31 and
        // ends at 0.97, inside the first, since the lower edge rises by 0.03 per level. Titles and
        // details are 0.84 / count high and fit the strip of 0.92 / count above the next card.
        const [left, top] = [(at * 0.06) / 1, at / count]
        return [
          nth(
            at + 1,
            plain([left, top * 0.92, 1 - left * 2, 1 - top * 0.92 - at * 0.03], {
              name: 'card',
              shape: 'roundRect',
              handles: [0.06],
            }),
          ),
          nth(
            at + 1,
            text([left + 0.02, top * 0.92 + 0.01, 0.26, 0.84 / count], { name: 'title', style: 'node1', align: 'l' }),
          ),
          nth(
            at + 1,
            details([left + 0.3, top * 0.92 + 0.01, 0.64 - left * 2, 0.84 / count], {
              name: 'details',
              style: 'node1',
              anchor: 'mid',
            }),
          ),
        ]
      }).flat()
    })
    return frame(byCount(arrangements))
  },
  target1: () => target(false),
  target3: () => target(true),
  venn1: venn,
  venn3: () => diagram(row(single({ shape: 'ellipse', style: 'vennNode1' }), { ratio: 1, gap: -0.2 })),
  venn2: nestedCircles,
  matrix3: () =>
    quarters(square(0.39, 0.03), { shape: 'roundRect' }, [
      plain([0, 0, 1, 1], { name: 'back', shape: 'diamond', style: 'bgShp' }),
    ]),
  matrix1: titledMatrix,
  matrix2: () =>
    quarters(square(0.4, 0.07), { shape: 'roundRect' }, [
      plain([0, 0, 1, 1], { name: 'back', shape: 'quadArrow', style: 'bgShp', handles: [0.02, 0.04, 0.05] }),
    ]),
  pyramid1: () => pyramid(false),
  pyramid3: () => pyramid(true),
  pyramid4: segmentedPyramid,
  pyramid2: () =>
    frame(
      [
        plain([0, 0, 0.8, 1], { name: 'back', shape: 'triangle', style: 'node1' }),
        flowPart([0.4, 0.1, 0.6, 0.82], column(rounded({ style: 'lnNode1' }), { gap: 0.12 })),
      ],
      { ratio: 1.25 },
    ),
}

/** More than two arrows that point to their middle or away from it. */
function arrowsAround(isInwards: boolean): DefinitionElement {
  // For the item at the top of the ring, down is towards the middle. The handle of 0.5 makes the
  // shaft the middle half, so the text takes 0.26 to 0.74; its top shifts from 0.03 to 0.19 when
  // the tip is above.
  return diagram(
    ring(
      item([
        plain([0, 0, 1, 1], { name: 'arrow', shape: isInwards ? 'downArrow' : 'upArrow', handles: [0.5, 0.35] }),
        // The shaft, and what of the tip is as wide.
        text([0.26, isInwards ? 0.03 : 0.19, 0.48, 0.78], { text: 'all', style: 'node1' }),
      ]),
      { ratio: 1, gap: 0.1 },
    ),
  )
}

/*
 * Builds diagram definitions for hierarchies as nested elements, each made on demand by a function
 * in the exported table. Most come from one builder, whose options decide direction, connectors,
 * gaps and the look of a box. It nests named loops that refer back to themselves, so a finite
 * definition covers data of unlimited depth. A second builder makes nested blocks whose heights
 * depend on the depth of the data. A wrapper takes a finished tree, gives it a new root name and
 * lays it over stripes that follow the number of levels.
 */
import {
  algorithm,
  constraint,
  constraints,
  type Content,
  type DefinitionElement,
  directed,
  element,
  frame,
  item,
  layoutNode,
  letters,
  type Part,
  partElement,
  type PartOptions,
  sizes,
  when,
} from './build'
import { box, type Definitions, picture, plain, text } from './lists'

/**
 * The name is held twice, on the part and in the attributes of what it builds, so both are changed
 * together. The rest of the part is kept.
 */
const named = (one: Part, name: string): Part => {
  const build = (isMirrored: boolean) => {
    const made = one.build(isMirrored)
    return { ...made, attributes: { ...made.attributes, name } }
  }
  return { ...one, name, build }
}

interface TreeOptions {
  /** Levels run from left to right. */
  readonly isSideways?: boolean
  /** Width to height of a box. */
  readonly ratio?: number
  /** Between levels, as a share of a box's height, and between neighbours, as a share of its width. */
  readonly levelGap?: number
  /**
   * For sideways trees the two shares swap: levelGap then counts in box widths and gap in box
   * heights.
   */
  readonly gap?: number
  /** What a member looks like; the top level has a style of its own. */
  readonly box?: PartOptions
  /**
   * When given, this replaces the single box, and the box option is not used.
   */
  readonly parts?: (style: string) => readonly Part[]
  /** Below the second level, members hang in a column. */
  readonly hangs?: boolean
  /**
   * Adds assistants and lets each member choose its branch layout through a variable.
   */
  readonly isChart?: boolean
  readonly link?: 'bend' | 'stra' | 'none'
}

/**
 * A condition for when(): true where the member's hierBranch variable equals val.
 */
const hierarchyBranch = (val: string) => ({ func: 'var', arg: 'hierBranch', op: 'equ', val })

/** Members with those below them. */
function tree({
  isSideways,
  ratio = 1.6,
  levelGap = 0.45,
  gap = 0.12,
  box: look = {},
  parts,
  hangs,
  isChart,
  link = 'bend',
}: TreeOptions = {}): DefinitionElement {
  /** Each place in the definition has names of its own: 1 for the top level, 2 for those below, 3 for assistants. */
  const looks = (style: string, place: number): DefinitionElement =>
    parts
      ? item(
          parts(style).map((one) => named(one, `${one.name}${place}`)),
          { name: `box${place}` },
        )
      : partElement(box([0, 0, 1, 1], { name: `box${place}`, style, ...look }))
  // The connector runs from a point on the upper member to one on the lower, without an arrowhead.
  const connector = (begin: string, end: string): DefinitionElement =>
    layoutNode(
      'link',
      algorithm('conn', { dim: '1D', begPts: begin, endPts: end, endSty: 'noArr', connRout: link }),
      element('shape', { type: 'conn' }, element('adjLst')),
      element('presOf', { axis: 'self' }),
      constraints(constraint('begPad', {}), constraint('endPad', {})),
    )
  // In each directed() pair the first is for left to right and the second its mirror image, so the
  // joining sides swap too.
  const links =
    link === 'none'
      ? undefined
      : isSideways
        ? directed(connector('midR', 'midL'), connector('midL', 'midR'))
        : // Those that hang are joined at their sides.
          hangs
          ? directed(connector('bL', 'midL'), connector('bR', 'midR'))
          : connector('bCtr', isChart ? 'auto' : 'tCtr')
  // Serves twice: for the children of a member and, at the root, for the top-level members.
  const across = isSideways
    ? directed(
        algorithm('hierChild', { linDir: 'fromT', chAlign: 'l' }),
        algorithm('hierChild', { linDir: 'fromT', chAlign: 'r' }),
      )
    : directed(algorithm('hierChild', { linDir: 'fromL' }), algorithm('hierChild', { linDir: 'fromR' }))
  // The children stand in a column; chAlign names the edge they share.
  const down = (chAlign: string) => algorithm('hierChild', { linDir: 'fromT', chAlign })
  // The branch variable is tested in the order l, r, hang, and any other value, such as the
  // initial std, falls through to the plain row. A branch on the left aligns its children at their
  // right edges, towards the parent.
  const branches: Content = isChart
    ? when(
        hierarchyBranch('l'),
        down('r'),
        when(
          hierarchyBranch('r'),
          down('l'),
          when(
            hierarchyBranch('hang'),
            algorithm('hierChild', { linDir: 'fromL', secLinDir: 'fromT', chAlign: 't' }),
            across,
          ),
        ),
      )
    : hangs
      ? directed(down('l'), down('r'))
      : across
  // The alignment of a member over its children must match the choice in branches: corner
  // alignment goes with columns, centring with rows.
  const root = isSideways
    ? directed(algorithm('hierRoot', { hierAlign: 'lCtrCh' }), algorithm('hierRoot', { hierAlign: 'rCtrCh' }))
    : hangs
      ? directed(algorithm('hierRoot', { hierAlign: 'tL' }), algorithm('hierRoot', { hierAlign: 'tR' }))
      : isChart
        ? when(
            hierarchyBranch('l'),
            algorithm('hierRoot', { hierAlign: 'tR' }),
            when(
              hierarchyBranch('r'),
              algorithm('hierRoot', { hierAlign: 'tL' }),
              algorithm('hierRoot', { hierAlign: 'tCtrCh' }),
            ),
          )
        : algorithm('hierRoot', { hierAlign: 'tCtrCh' })
  // Only columns need this shift. In a chart it applies to l and r branches; for other values no
  // constraint is set.
  const offset =
    hangs || isChart
      ? hangs
        ? constraints(constraint('alignOff', { val: 0.25 }))
        : when(
            hierarchyBranch('l'),
            constraints(constraint('alignOff', { val: 0.62 })),
            when(hierarchyBranch('r'), constraints(constraint('alignOff', { val: 0.62 }))),
          )
      : undefined
  const list = (name: string, alignment: Content, content: Content) =>
    layoutNode(name, alignment, element('shape'), element('presOf'), content)
  // One member: its own look, then the list of those below. Only charts get the second list, so
  // the loop for assistants is left out elsewhere.
  const node = (style: string, place: number, below: DefinitionElement, aside: DefinitionElement) =>
    layoutNode(
      `member${place}`,
      element('varLst', {}, isChart && element('hierBranch', { val: 'std' })),
      root,
      element('shape'),
      element('presOf'),
      offset,
      looks(style, place),
      list(`members${place}`, branches, below),
      isChart && list(`helpers${place}`, algorithm('hierChild', { linDir: 'fromL' }), aside),
    )
  // References by name to the two loops built next. They close the recursion: a member inside a
  // loop runs the same loop for its own children.
  const again = ['below', 'aside'].map((ref) => element('forEach', { ref })) as [DefinitionElement, DefinitionElement]
  // The loop visits transitions as well as nodes, and the two inner loops sort them by type. In a
  // chart, assistants are excluded here because asideLoop places them.
  const belowLoop = element(
    'forEach',
    { name: 'below', axis: 'ch' },
    element('forEach', { axis: 'self', ptType: 'parTrans' }, links),
    element('forEach', { axis: 'self', ptType: isChart ? 'nonAsst' : 'node' }, node('node1', 2, ...again)),
  )
  const asideLoop = element('forEach', { name: 'aside', axis: 'ch', ptType: 'asst' }, node('asst1', 3, ...again))
  // The full loops are nested once, under the top level; deeper members hold only references to
  // them.
  const top = element('forEach', { axis: 'ch', ptType: 'node' }, node('node0', 1, belowLoop, asideLoop))
  const places = isChart ? [1, 2, 3] : [1, 2]
  // One constraint for each place in use, so names such as box1 and box2 get equal rules.
  const size = (type: string, name: string, attributes: Readonly<Record<string, string | number>>) =>
    places.map((place) => constraint(type, { for: 'des', forName: `${name}${place}`, ...attributes }))
  // All gaps and heights are measured against the top-level box, which keeps the levels uniform.
  const ofBox = { refFor: 'des', refForName: 'box1' }
  // With ratio 1.6 the height factor is 0.625. Hanging members are spaced by height but the top
  // level by width: at ratio 2 and gap 0.25, a box 100 wide is 50 high, its hanging members lie
  // 12.5 apart and top-level neighbours 25.
  return layoutNode(
    'diagram',
    element(
      'varLst',
      {},
      isChart && element('orgChart', { val: 1 }),
      element('chPref', { val: 1 }),
      element('dir'),
      element('animOne', { val: 'branch' }),
      element('animLvl', { val: 'lvl' }),
      element('resizeHandles', { val: 'exact' }),
    ),
    across,
    element('shape'),
    element('presOf'),
    constraints(
      size('w', 'box', { refType: 'w' }),
      size('h', 'box', { refType: 'w', ...ofBox, fact: Math.round(10_000 / ratio) / 10_000 }),
      size('sp', 'member', { refType: isSideways ? 'w' : 'h', ...ofBox, fact: levelGap }),
      ['members', 'helpers', 'member'].map((name) =>
        size('sibSp', name, { refType: isSideways || hangs ? 'h' : 'w', ...ofBox, fact: gap }),
      ),
      constraint('sibSp', { refType: isSideways ? 'h' : 'w', ...ofBox, fact: gap }),
      letters([top]),
    ),
    top,
  )
}

/** Each box is as wide as all below it. */
function blocks(): DefinitionElement {
  // The title and the list below share the item's width, which makes a block span its descendants.
  // Without children the line and list are left out.
  const cell = (content: Content): DefinitionElement =>
    layoutNode(
      'item',
      algorithm('lin', { linDir: 'fromT', vertAlign: 't' }),
      element('shape'),
      element('presOf'),
      constraints(
        constraint('w', { for: 'ch', forName: 'title', refType: 'w' }),
        constraint('w', { for: 'ch', forName: 'list', refType: 'w' }),
      ),
      partElement(box([0, 0, 1, 1], { shape: 'roundRect', handles: [0.1] })),
      when({ axis: 'ch', ptType: 'node', func: 'cnt', op: 'gte', val: 1 }, [
        layoutNode('line', algorithm('sp'), element('shape'), element('presOf')),
        content,
      ]),
    )
  // Widths here are proportions: a space is 6% of an item, and items of one row are equal however
  // many descendants they have.
  const flow = (content: Content): DefinitionElement =>
    layoutNode(
      'list',
      directed(
        algorithm('lin', { linDir: 'fromL', nodeVertAlign: 't' }),
        algorithm('lin', { linDir: 'fromR', nodeVertAlign: 't' }),
      ),
      element('shape'),
      element('presOf'),
      constraints(
        constraint('w', { for: 'ch', forName: 'item', refType: 'w' }),
        constraint('w', { for: 'ch', forName: 'space', refType: 'w', refFor: 'ch', refForName: 'item', fact: 0.06 }),
      ),
      content,
    )
  // Takes at most one following transition, so a gap stands between neighbours and none after the
  // last.
  const spaces = element(
    'forEach',
    { axis: 'followSib', ptType: 'sibTrans', cnt: 1 },
    layoutNode('space', algorithm('sp'), element('shape'), element('presOf')),
  )
  // The inner reference to 'each' repeats this whole loop one level down, so the name must stay
  // the same in both places.
  const loop = element(
    'forEach',
    { name: 'each', axis: 'ch', ptType: 'node' },
    cell(flow(element('forEach', { ref: 'each' }))),
    spaces,
  )
  // All levels of the whole diagram are equally high.
  const heights = (levels: number) =>
    constraints(
      constraint('h', {
        for: 'des',
        forName: 'title',
        refType: 'h',
        fact: Math.round((10_000 * 0.94) / levels) / 10_000,
      }),
      constraint('h', {
        for: 'des',
        forName: 'line',
        refType: 'h',
        fact: Math.round((10_000 * 0.06) / levels) / 10_000,
      }),
    )
  const byDepth = element(
    'choose',
    {},
    ...[1, 2, 3, 4, 5, 6].map((levels) =>
      levels === 6
        ? element('else', {}, heights(levels))
        : element('if', { axis: 'des', ptType: 'node', func: 'maxDepth', op: 'lte', val: levels }, heights(levels)),
    ),
  )
  // The root repeats the row rules of flow for the first level, while byDepth sets heights for
  // descendants at every depth.
  return layoutNode(
    'diagram',
    element(
      'varLst',
      {},
      element('dir'),
      element('animLvl', { val: 'lvl' }),
      element('resizeHandles', { val: 'exact' }),
    ),
    directed(
      algorithm('lin', { linDir: 'fromL', nodeVertAlign: 't' }),
      algorithm('lin', { linDir: 'fromR', nodeVertAlign: 't' }),
    ),
    element('shape'),
    element('presOf'),
    constraints(
      constraint('w', { for: 'ch', forName: 'item', refType: 'w' }),
      constraint('w', { for: 'ch', forName: 'space', refType: 'w', refFor: 'ch', refForName: 'item', fact: 0.06 }),
      letters([loop]),
    ),
    byDepth,
    loop,
  )
}

/** A tree on stripes, one for each level. */
const onStripes = (inner: DefinitionElement, isSideways: boolean): DefinitionElement => {
  const levels = [1, 2, 3, 4, 5, 6]
  const deeper = (val: number) => ({ axis: 'des', ptType: 'node', func: 'maxDepth', op: 'gt', val })
  const stripesOf = (count: number) =>
    levels.slice(0, count).map((level) => {
      // Each stripe is a little smaller than its share. With four levels in rows, the second
      // starts at 0.25 and is 0.23 high, leaving 0.02 before the third.
      const [from, size] = [(level - 1) / count, (isSideways ? 0.94 : 0.92) / count]
      const name = `stripe${level}`
      return plain(isSideways ? [from, 0, size, 1] : [0, from, 1, size], {
        name,
        shape: 'roundRect',
        style: 'bgShp',
        handles: [0.1],
      })
    })
  // Folding from six down nests the tests so that the outermost asks for more than one level. A
  // depth of three passes 1 and 2, fails 3 and takes the sizes for three stripes. The explicit
  // undefined is needed, or the number 6 would be the first accumulator.
  const heights = levels.reduceRight<DefinitionElement | undefined>(
    (more, count) => (more ? when(deeper(count), more, sizes(stripesOf(count))) : sizes(stripesOf(count))),
    undefined,
  )
  // Stripe i + 1 appears only when the depth exceeds i; its name links it to the sizes chosen
  // above.
  const strips = [heights!, ...stripesOf(6).map((one, i) => when(deeper(i), partElement(one)))]
  const flow: Part = {
    name: 'tree',
    at: isSideways ? [0.015, 0.04, 0.955, 0.92] : [0.03, 0.02, 0.94, 0.88],
    isSymmetric: true,
    // The mirror flag can be ignored, since the tree holds its own directed() choices. The root
    // name changes from 'diagram' to 'tree', and only the root's variable list is dropped; those
    // of the members stay.
    build: () => ({
      ...inner,
      attributes: { name: 'tree' },
      children: inner.children.filter(({ name }) => name !== 'varLst'),
    }),
  }
  // Relies on the frame having a direct 'choose' child, before which the stripes are inserted.
  const whole = frame([flow])
  const at = whole.children.findIndex(({ name }) => name === 'choose')
  return { ...whole, children: [...whole.children.slice(0, at), ...strips, ...whole.children.slice(at)] }
}

/**
 * The picture takes the top 60% and the text the bottom 38%, with 2% between them. The level's
 * style does not change either.
 */
const withPicture = (style: string): readonly Part[] => [
  picture([0.1, 0, 0.8, 0.6], { shape: 'ellipse', square: 'ctr' }),
  text([0, 0.62, 1, 0.38], { style: 'revTx', anchor: 't' }),
  ...(style ? [] : []),
]

export const HIERARCHIES: Definitions = {
  orgChart1: () => tree({ isChart: true, ratio: 2, levelGap: 0.42, gap: 0.21 }),
  NameandTitleOrganizationalChart: () =>
    tree({
      isChart: true,
      ratio: 1.95,
      levelGap: 0.5,
      gap: 0.2,
      // Order matters where parts overlap: the label starts at 0.68, above the card's lower edge
      // at 0.82, and hangs out below it.
      parts: (style) => [
        plain([0, 0, 1, 0.82], { name: 'card', style }),
        text([0, 0, 1, 0.74], { style }),
        plain([0.2, 0.68, 0.78, 0.32], { name: 'label', style: 'alignAcc1' }),
      ],
    }),
  HalfCircleOrganizationChart: () =>
    tree({
      isChart: true,
      ratio: 2,
      levelGap: 0.42,
      gap: 0.12,
      // The arcs span 200 to 340 and 20 to 160 degrees, leaving 40 degrees open on each side,
      // where the text passes through at full width.
      parts: () => [
        plain([0.25, 0, 0.5, 1], {
          name: 'upper',
          shape: 'arc',
          handles: [200, 340],
          square: 'ctr',
          style: 'parChTrans1D1',
        }),
        plain([0.25, 0, 0.5, 1], {
          name: 'lower',
          shape: 'arc',
          handles: [20, 160],
          square: 'ctr',
          style: 'parChTrans1D1',
        }),
        text([0, 0.18, 1, 0.64], {}),
      ],
    }),
  CirclePictureHierarchy: () => tree({ ratio: 1.05, gap: 0.08, levelGap: 0.15, parts: withPicture }),
  hierarchy1: () =>
    tree({
      ratio: 1.55,
      gap: 0.12,
      // The shade ends at 0.92 by 0.9 and the card starts at 0.08 by 0.12, so a strip of shade
      // shows at the left and top.
      parts: (style) => [
        plain([0, 0, 0.92, 0.9], { name: 'shade', shape: 'roundRect', style, handles: [0.1] }),
        part1([0.08, 0.12, 0.92, 0.88]),
      ],
    }),
  hierarchy6: () =>
    onStripes(tree({ ratio: 1.5, levelGap: 0.4, gap: 0.15, box: { shape: 'roundRect', handles: [0.1] } }), false),
  HorizontalOrganizationChart: () => tree({ isSideways: true, ratio: 3.2, levelGap: 0.2, gap: 0.4 }),
  HorizontalMultiLevelHierarchy: () => tree({ isSideways: true, ratio: 3.3, levelGap: 0.2, gap: 0.25 }),
  hierarchy2: () =>
    tree({
      isSideways: true,
      ratio: 2,
      levelGap: 0.4,
      gap: 0.15,
      link: 'stra',
      box: { shape: 'roundRect', handles: [0.1] },
    }),
  // The last argument must agree with the tree's isSideways, as it turns the stripes into columns.
  hierarchy5: () =>
    onStripes(
      tree({ isSideways: true, ratio: 2, levelGap: 0.25, gap: 0.15, box: { shape: 'roundRect', handles: [0.1] } }),
      true,
    ),
  hierarchy3: () =>
    tree({ hangs: true, ratio: 2, levelGap: 0.25, gap: 0.25, box: { shape: 'roundRect', handles: [0.1] } }),
  hierarchy4: blocks,
}

/** The card that holds the text, before its shade. */
function part1(at: readonly [number, number, number, number]): Part {
  // The style is fixed, so only the shade behind it varies with the level.
  return box(at, { name: 'title', shape: 'roundRect', style: 'fgAcc1', handles: [0.1] })
}

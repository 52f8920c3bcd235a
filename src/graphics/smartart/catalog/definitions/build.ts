import type { DefinitionElement } from '../../definition/definition-element'

export type { DefinitionElement }

/** Left edge, top edge, width and height as shares of what holds it. */
export type Frame = readonly [left: number, top: number, width: number, height: number]

type Attributes = Readonly<Record<string, string | number | undefined>>
export type Content = DefinitionElement | readonly Content[] | false | undefined

const flat = (content: Content): readonly DefinitionElement[] =>
  content === undefined || content === false
    ? []
    : Array.isArray(content)
      ? content.flatMap(flat)
      : [content as DefinitionElement]

export function element(name: string, attributes: Attributes = {}, ...children: readonly Content[]): DefinitionElement {
  const given = Object.entries(attributes).filter(([, value]) => value !== undefined)
  return {
    name,
    attributes: Object.fromEntries(given.map(([key, value]) => [key, String(value)])),
    children: flat(children),
  }
}

export const algorithm = (type: string, parameters: Attributes = {}): DefinitionElement =>
  element(
    'alg',
    { type },
    Object.entries(parameters).map(([key, val]) =>
      val === undefined ? undefined : element('param', { type: key, val }),
    ),
  )

export const constraint = (type: string, attributes: Attributes) => element('constr', { type, ...attributes })
export const constraints = (...all: readonly Content[]) => element('constrLst', {}, ...all)

const share = (value: number) => Math.round(value * 10_000) / 10_000

export const when = (test: Attributes, content: Content, otherwise?: Content): DefinitionElement =>
  element('choose', {}, element('if', test, content), element('else', {}, otherwise))

/** Right-to-left diagrams are the mirror image of others. */
export const directed = (forward: Content, backward: Content) =>
  when({ func: 'var', arg: 'dir', op: 'equ', val: 'norm' }, forward, backward)

export const hasDetails = { axis: 'ch', ptType: 'node', func: 'cnt', op: 'gte', val: 1 }
export const isOdd = { axis: 'self', ptType: 'node', func: 'posOdd', op: 'equ', val: 1 }
export const isFirst = { axis: 'self', ptType: 'node', func: 'pos', op: 'equ', val: 1 }
export const isLast = { axis: 'self', ptType: 'node', func: 'revPos', op: 'equ', val: 1 }
export const topCount = (op: string, val: number) => ({ axis: 'root ch', ptType: 'all node', func: 'cnt', op, val })

/** What a part shows: the node's own text, those below it, or all of them. */
export type Shown = 'self' | 'details' | 'all' | 'number'

export interface PartOptions {
  /** Texts of one name are equally large. */
  readonly name?: string
  readonly shape?: string
  readonly style?: string
  readonly text?: Shown
  readonly isPicture?: boolean
  /** In degrees, clockwise. */
  readonly rotation?: number
  /** The letters turn with the shape. */
  readonly turnsText?: boolean
  readonly align?: 'l' | 'ctr' | 'r'
  readonly anchor?: 't' | 'mid' | 'b'
  readonly handles?: readonly number[]
  /** Lies so many shapes higher. */
  readonly order?: number
  /** As wide as high: "l" or "t" keep it at that edge of its frame. */
  readonly square?: 'ctr' | 'l' | 't' | 'r'
  /** Points of the largest letters. */
  readonly letters?: number
  readonly hasBullets?: boolean
  /** Only there when the node has details. */
  readonly forDetails?: boolean
  /** Margins of the text as shares of the letters' size. */
  readonly margin?: number
  /** Gets higher until its text fits. */
  readonly grows?: boolean
}

/** One shape or text of an item. */
export interface Part {
  readonly name: string
  readonly at: Frame
  readonly square?: PartOptions['square']
  readonly build: (isMirrored: boolean) => DefinitionElement
  readonly forDetails?: boolean
  /** The top-level node that it shows. */
  readonly number?: number
  /** Parts of one name and look differ in their places only. */
  readonly look?: string
  /** Its mirror image looks the same. */
  readonly isSymmetric?: boolean
}

const POINTS: Readonly<Record<Shown, Attributes>> = {
  self: { axis: 'self', ptType: 'node' },
  details: { axis: 'des', ptType: 'node' },
  all: { axis: 'desOrSelf', ptType: 'node' },
  // Numbers belong to what leads from one item to the next.
  number: { axis: 'followSib', ptType: 'sibTrans', cnt: 1, hideLastTrans: 0 },
}
const turnOf = (align: string | undefined) => (align === 'l' ? 'r' : align === 'r' ? 'l' : align)

const rule = (type: string, val: string | number) => element('rule', { type, val, fact: 'NaN', max: 'NaN' })

/** Shapes that point to the right, and those that are cut out of a circle. */
const POINTING = /^(?:chevron|homePlate|(?:notched|striped)?[rR]ightArrow|flowChartDelay)$/
const ROUND_CUT = /^(?:pie|chord|arc|blockArc)$/

function shapeOf(
  { shape, rotation = 0, handles, order, isPicture }: PartOptions,
  isMirrored: boolean,
): DefinitionElement {
  const [from = 0, to = 0, ...others] = handles ?? []
  const isCut = isMirrored && handles && ROUND_CUT.test(shape ?? '')
  const own = isCut ? [180 - to, 180 - from, ...others] : handles
  const list = own?.map((val, i) => element('adj', { idx: i + 1, val }))
  const mirrored =
    360 - rotation + (shape === 'corner' ? 270 : POINTING.test(shape ?? '') && rotation % 180 === 0 ? 180 : 0)
  const turn = isMirrored ? mirrored % 360 : rotation
  return element(
    'shape',
    {
      type: shape ?? 'rect',
      ...(turn && { rot: turn }),
      ...(!shape && !isPicture && { hideGeom: 1 }),
      ...(order && { zOrderOff: order }),
      ...(isPicture && { blipPhldr: 1 }),
    },
    element('adjLst', {}, list),
  )
}

/** A shape or a text at its place. */
export function part(at: Frame, options: PartOptions = {}): Part {
  const { text, style, isPicture, align, anchor, hasBullets, turnsText, square, letters, margin } = options
  const name =
    options.name ??
    (text === 'details' || text === 'number' ? text : text ? 'title' : isPicture ? 'picture' : `shape${at.join('')}`)
  const isDetails = text === 'details'
  const build = (isMirrored: boolean) => {
    const side = isMirrored ? turnOf(align) : align
    const listSide = side ?? (isMirrored ? 'r' : 'l')
    return element(
      'layoutNode',
      { name, styleLbl: style ?? (isPicture ? 'fgImgPlace1' : text && !options.shape ? 'revTx' : 'node1') },
      text && element('varLst', {}, element('bulletEnabled', { val: 1 })),
      text
        ? algorithm('tx', {
            parTxLTRAlign: side ?? (isDetails ? listSide : undefined),
            shpTxLTRAlignCh: text === 'self' || text === 'number' ? undefined : listSide,
            txAnchorVert: anchor,
            txAnchorVertCh: anchor ?? (isDetails || !options.shape ? undefined : 'mid'),
            stBulletLvl: isDetails ? (hasBullets === false ? 0 : 1) : hasBullets === false ? 0 : undefined,
            autoTxRot: turnsText ? 'grav' : undefined,
          })
        : algorithm('sp'),
      shapeOf(options, isMirrored),
      element('presOf', text && POINTS[text]),
      constraints(
        letters !== undefined && constraint('primFontSz', { val: letters }),
        margin !== undefined &&
          ['lMarg', 'rMarg', 'tMarg', 'bMarg'].map((type) => constraint(type, { refType: 'primFontSz', fact: margin })),
      ),
      text && element('ruleLst', {}, options.grows && rule('h', 'INF'), rule('primFontSz', 5)),
    )
  }
  const forDetails = options.forDetails ?? (isDetails && options.forDetails !== false)
  const isTurned = POINTING.test(options.shape ?? '') || ROUND_CUT.test(options.shape ?? '')
  const isSymmetric =
    !isTurned && !options.rotation && align !== 'l' && align !== 'r' && text !== 'details' && text !== 'all'
  return {
    name,
    at,
    build,
    look: JSON.stringify(options),
    isSymmetric,
    ...(square && { square }),
    ...(forDetails && { forDetails }),
  }
}

const constraintsOf = (parts: readonly Part[], isMirrored: boolean) =>
  constraints(
    parts.map(({ name, at: [left, top, width, height], square }) => {
      const own = { for: 'ch', forName: name }
      const x = isMirrored ? 1 - left - width : left
      const edge = square === 'l' || square === 'r' ? (isMirrored ? turnOf(square) : square) : square
      const size = [
        constraint('w', { ...own, refType: 'w', fact: share(width) }),
        constraint('h', { ...own, refType: 'h', fact: share(height) }),
      ]
      const bounds = square && [
        constraint('h', { ...own, refType: 'w', refFor: 'ch', refForName: name, op: 'lte' }),
        constraint('w', { ...own, refType: 'h', refFor: 'ch', refForName: name, op: 'lte' }),
      ]
      const across =
        edge === 'r'
          ? constraint('r', { ...own, refType: 'w', fact: share(x + width) })
          : edge === 'ctr' || edge === 't'
            ? constraint('ctrX', { ...own, refType: 'w', fact: share(x + width / 2) })
            : constraint('l', { ...own, refType: 'w', fact: share(x) })
      const down =
        edge && edge !== 't'
          ? constraint('ctrY', { ...own, refType: 'h', fact: share(top + height / 2) })
          : constraint('t', { ...own, refType: 'h', fact: share(top) })
      return [size, bounds, across, down]
    }),
  )

export const partElement = ({ build, forDetails, isSymmetric }: Part): DefinitionElement => {
  const built = isSymmetric ? build(false) : directed(build(false), build(true))
  return forDetails ? when(hasDetails, built) : built
}

/** Parts that keep their places in a frame: what stands inside an item, and also a whole diagram. */
export const sizes = (parts: readonly Part[]) => directed(constraintsOf(parts, false), constraintsOf(parts, true))

export const composed = (parts: readonly Part[]): readonly DefinitionElement[] => [
  sizes(parts),
  ...parts.map(partElement),
]

/** What stands in an item or a frame: parts, or what takes their place. */
export type Inside = readonly Part[] | Content

const isParts = (content: Inside): content is readonly Part[] =>
  Array.isArray(content) && content.length > 0 && 'build' in (content[0] as object)
const inside = (content: Inside): Content => (isParts(content) ? composed(content) : (content as Content))

export interface ItemOptions {
  readonly name?: string
  /** Width to height. */
  readonly ratio?: number
}

/** An item with its parts. Other items of the same diagram may have others. */
export const item = (content: Inside, { name = 'item', ratio }: ItemOptions = {}): DefinitionElement =>
  element(
    'layoutNode',
    { name },
    algorithm('composite', { ar: ratio }),
    element('shape'),
    element('presOf'),
    inside(content),
  )

/** An item that is one shape with all of its texts. */
export function single(options: PartOptions = {}): DefinitionElement {
  const shown = part([0, 0, 1, 1], { shape: 'rect', text: 'all', name: 'item', ...options })
  return partElement(shown)
}

const space = (name: string) => element('layoutNode', { name }, algorithm('sp'), element('shape'), element('presOf'))

export interface ArrowOptions {
  /** Height as a share of the room between two items. */
  readonly height?: number
  readonly style?: string
  readonly isLine?: boolean
  readonly isCurved?: boolean
  readonly isDouble?: boolean
  readonly hasTip?: boolean
}

/** What leads from one item to the next. */
export const arrow = ({
  height = 1.1,
  style,
  isLine,
  isCurved,
  isDouble,
  hasTip = true,
}: ArrowOptions = {}): DefinitionElement =>
  element(
    'layoutNode',
    { name: 'space', styleLbl: style ?? (isLine ? 'sibTrans1D1' : 'sibTrans2D1') },
    algorithm('conn', {
      begPts: 'auto',
      endPts: 'auto',
      ...(isLine && { dim: '1D', endSty: hasTip ? 'arr' : 'noArr' }),
      ...(isCurved && { connRout: 'curve' }),
      ...(isDouble && { begSty: 'arr', endSty: 'arr' }),
    }),
    element('shape', { type: 'conn' }, element('adjLst')),
    element('presOf', { axis: 'self' }),
    constraints(
      constraint('h', { refType: 'w', fact: height }),
      constraint('connDist', {}),
      constraint('begPad', { refType: 'connDist', fact: isLine ? 0.05 : 0.2 }),
      constraint('endPad', { refType: 'connDist', fact: isLine ? 0.05 : 0.2 }),
    ),
  )

/** Items one after another, each with what stands between it and the next. */
export const eachItem = (content: Content, between: Content = space('space'), isRing = false) =>
  element(
    'forEach',
    { axis: 'ch', ptType: 'node' },
    content,
    element('forEach', { axis: 'followSib', ptType: 'sibTrans', cnt: 1, ...(isRing && { hideLastTrans: 0 }) }, between),
  )

export interface FlowOptions {
  /** That of its items. */
  readonly name?: string
  /** Width to height of an item; without it, items fill the frame across. */
  readonly ratio?: number
  /** Between two items, as a share of an item; below zero they overlap. */
  readonly gap?: number
  readonly between?: DefinitionElement
  /** How an item that is smaller than others stands beside them. */
  readonly aligned?: 't' | 'b' | 'l' | 'r'
  readonly isBackwards?: boolean
  /** The most that one item takes of the frame, so that few of them don't grow too large. */
  readonly most?: number
  /** Items that don't fill the frame begin at its edge. */
  readonly isPacked?: boolean
}

const child = (type: string, name: string, refType: string, attributes: Attributes = {}) =>
  constraint(type, { for: 'ch', forName: name, refType, ...attributes })
const of = (refForName: string) => ({ refFor: 'ch', refForName })
const ofItem = of('item')

export interface Flow {
  readonly algorithm: Content
  readonly constraints: readonly Content[]
  readonly content: Content
}

/** What stands between two items. */
const gapName = (name: string) => (name === 'item' ? 'space' : `${name}Space`)

export function row(
  content: Content,
  { name = 'item', ratio, gap = 0.1, between, aligned, most, isPacked }: FlowOptions = {},
): Flow {
  const common = { ...(ratio && { fallback: '2D' }), ...(aligned && { nodeVertAlign: aligned }) }
  const along = (linDir: string, edge: string) =>
    algorithm('lin', { linDir, ...common, ...(isPacked && { horzAlign: edge }) })
  return {
    algorithm: directed(along('fromL', 'l'), along('fromR', 'r')),
    constraints: [
      child('w', name, 'w', { fact: most }),
      ratio ? child('h', name, 'w', { ...of(name), fact: share(1 / ratio) }) : child('h', name, 'h'),
      child('w', gapName(name), 'w', { ...of(name), fact: gap }),
    ],
    content: eachItem(content, between ?? space(gapName(name))),
  }
}

export function column(
  content: Content,
  { name = 'item', ratio, gap = 0.1, between, aligned, isBackwards, most, isPacked }: FlowOptions = {},
): Flow {
  const common = {
    linDir: isBackwards ? 'fromB' : 'fromT',
    ...(ratio && { fallback: '2D' }),
    ...(isPacked && { vertAlign: 't' }),
  }
  return {
    algorithm: aligned
      ? directed(
          algorithm('lin', { ...common, nodeHorzAlign: aligned }),
          algorithm('lin', { ...common, nodeHorzAlign: turnOf(aligned) }),
        )
      : algorithm('lin', common),
    constraints: [
      child('h', name, 'h', { fact: most }),
      ratio ? child('w', name, 'h', { ...of(name), fact: share(ratio) }) : child('w', name, 'w'),
      child('h', gapName(name), 'h', { ...of(name), fact: gap }),
    ],
    content: eachItem(content, between ?? space(gapName(name))),
  }
}

export interface GridOptions extends FlowOptions {
  /** Every second line runs back. */
  readonly isSnake?: boolean
  readonly inColumns?: boolean
  readonly lineGap?: number
  readonly perLine?: number
}

export function grid(
  content: Content,
  { ratio = 5 / 3, gap = 0.1, between, isSnake, inColumns, lineGap = gap, perLine }: GridOptions = {},
): Flow {
  const common = {
    flowDir: inColumns ? 'col' : 'row',
    contDir: isSnake ? 'revDir' : 'sameDir',
    off: 'ctr',
    ...(perLine ? { bkpt: 'fixed', bkPtFixedVal: perLine } : {}),
  }
  return {
    algorithm: directed(algorithm('snake', { grDir: 'tL', ...common }), algorithm('snake', { grDir: 'tR', ...common })),
    constraints: [
      child('w', 'item', 'w'),
      child('h', 'item', 'w', { ...ofItem, fact: share(1 / ratio) }),
      child(inColumns ? 'h' : 'w', 'space', 'w', { ...ofItem, fact: gap }),
      constraint('sp', { refType: 'w', ...ofItem, fact: lineGap }),
    ],
    content: eachItem(content, between),
  }
}

export interface RingOptions extends FlowOptions {
  readonly start?: number
  readonly span?: number
}

export function ring(
  content: Content,
  { ratio = 1, gap = 0.3, between, start = 0, span = 360 }: RingOptions = {},
): Flow {
  const turn = (spanAng: number) => algorithm('cycle', { stAng: spanAng < 0 ? -start : start, spanAng })
  return {
    algorithm: directed(turn(span), turn(-span)),
    constraints: [
      child('w', 'item', 'w'),
      child('h', 'item', 'w', { ...ofItem, fact: share(1 / ratio) }),
      child('w', 'space', 'w', { ...ofItem, fact: gap }),
      constraint('sibSp', { refType: 'w', ...ofItem, fact: gap }),
    ],
    content: eachItem(content, between, true),
  }
}

const VARIABLES = element(
  'varLst',
  {},
  element('dir'),
  element('animLvl', { val: 'lvl' }),
  element('resizeHandles', { val: 'exact' }),
)

export const layoutNode = (name: string, ...content: readonly Content[]) => element('layoutNode', { name }, ...content)

/** The names of all texts below an element. */
function textNames(root: DefinitionElement, found = new Set<string>()): Set<string> {
  const isText = root.children.some(({ name, attributes }) => name === 'alg' && attributes.type === 'tx')
  if (root.name === 'layoutNode' && isText) found.add(root.attributes.name!)
  for (const one of root.children) textNames(one, found)
  return found
}

/** Texts of one name are equally large, whatever their numbers, and details no larger than the title. */
export function letters(content: readonly DefinitionElement[]): readonly DefinitionElement[] {
  const groups = new Map<string, string[]>()
  for (const name of new Set(content.flatMap((one) => [...textNames(one)]))) {
    const kind = name.replace(/\d+$/, '')
    groups.set(kind, [...(groups.get(kind) ?? []), name])
  }
  const font = (forName: string, attributes: Attributes) =>
    constraint('primFontSz', { for: 'des', forName, ...attributes })
  const like = (refForName: string) => ({ refType: 'primFontSz', refFor: 'des', refForName })
  const main = (groups.get('title') ?? groups.get('item') ?? groups.get('side'))?.[0]
  // Titles at the side are turned, and smaller than others.
  const fact = main === 'side' ? 1.1 : 0.8
  return [...groups].flatMap(([kind, [first, ...others]]) => [
    font(first!, { op: 'equ', val: 65 }),
    ...others.map((name) => font(name, { ...like(first!), op: 'equ' })),
    ...(main && kind.startsWith('detail') ? [font(first!, { ...like(main), op: 'lte', fact })] : []),
  ])
}

const asNode = (name: string, { algorithm: own, constraints: sizes, content }: Flow, variables?: DefinitionElement) =>
  layoutNode(name, variables, own, element('shape'), element('presOf'), constraints(...sizes), content)

/** A whole diagram that is one flow. */
export function diagram(flow: Flow): DefinitionElement {
  const content = flat(flow.content)
  return asNode('diagram', { ...flow, constraints: [...flow.constraints, letters(content)] }, VARIABLES)
}

/** A flow as a part of a larger frame. */
export const flowPart = (at: Frame, flow: Flow, name = 'flow'): Part => ({
  name,
  at,
  isSymmetric: true,
  build: () => asNode(name, flow),
})

/** A whole diagram whose parts keep their places. */
export function frame(content: Inside, { ratio }: ItemOptions = {}): DefinitionElement {
  const all = flat(inside(content))
  return layoutNode(
    'diagram',
    VARIABLES,
    algorithm('composite', { ar: ratio }),
    element('shape'),
    element('presOf'),
    constraints(letters(all)),
    all,
  )
}

/** A part that exists when the diagram has so many top-level nodes, and shows that one. */
export function nth(number: number, one: Part): Part {
  const { build, forDetails: _always, ...rest } = one
  return {
    ...rest,
    number,
    name: `${one.name}${number}`,
    build: (isMirrored) => {
      const made = build(isMirrored)
      const renamed = { ...made, attributes: { ...made.attributes, name: `${one.name}${number}` } }
      return element('forEach', { axis: 'ch', ptType: 'node', st: number, cnt: 1 }, renamed)
    },
  }
}

type Choice = (content: (index: number) => Content) => DefinitionElement

/** Parts in several arrangements. What looks the same in all of them is there once. */
function arranged(
  lists: readonly (readonly Part[])[],
  choose: Choice,
  isMissing: (one: Part, index: number) => boolean,
) {
  const longest = lists.toSorted((a, b) => b.length - a.length)[0]!
  const parts = longest.map((one) => {
    const found = lists.map((list) => list.find(({ name }) => name === one.name))
    const looks = found.map((same) => same && (same.look ?? JSON.stringify(partElement(same))))
    const built = new Map<string | undefined, DefinitionElement>()
    for (const [i, look] of looks.entries()) if (look && !built.has(look)) built.set(look, partElement(found[i]!))
    const seen = new Set(looks.filter((look, i) => look !== undefined || !isMissing(one, i)))
    // A part that is missing because its node is takes the look that others have.
    const usual = looks.find(Boolean)
    const lookOf = (index: number) => looks[index] ?? (isMissing(one, index) ? usual : undefined)
    return seen.size === 1 ? built.get([...seen][0]) : choose((index) => built.get(lookOf(index)))
  })
  return [choose((index) => sizes(lists[index]!)), ...parts]
}

/** Another arrangement for each number of top-level nodes; the last for more. */
export function byCount(lists: readonly (readonly Part[])[]): Content {
  const choose: Choice = (content) =>
    element(
      'choose',
      {},
      lists.map((_, i) =>
        i === lists.length - 1 ? element('else', {}, content(i)) : element('if', topCount('lte', i + 1), content(i)),
      ),
    )
  // A part for a node that isn't there doesn't exist anyway.
  return arranged(lists, choose, ({ number }, i) => number !== undefined && number > i + 1)
}

/** The details of an item, each with a shape of its own. */
export function detailFlow(at: Frame, flow: Flow, name = 'detailList'): Part {
  return { name, at, isSymmetric: true, build: () => asNode(name, flow), forDetails: true }
}

const MOST_PLACES = 8
const PLACES = Array.from({ length: MOST_PLACES }, (_, i) =>
  Array.from({ length: i + 1 }, (__, at) => ({ place: at + 1, count: i + 1 })),
).flat()

/** Another content for each place among so many items; after the eighth, what the eighth has. */
export function byPlace(make: (place: number, count: number) => Content): DefinitionElement {
  const branch = (isElse: boolean, test: Attributes, content: Content) =>
    isElse ? element('else', {}, content) : element('if', test, content)
  const places = (count: number) =>
    element(
      'choose',
      {},
      Array.from({ length: count }, (_, i) =>
        branch(
          i === count - 1,
          { axis: 'self', ptType: 'node', func: 'pos', op: 'equ', val: i + 1 },
          make(i + 1, count),
        ),
      ),
    )
  return element(
    'choose',
    {},
    Array.from({ length: MOST_PLACES }, (_, i) =>
      branch(
        i === MOST_PLACES - 1,
        { axis: 'par ch', ptType: 'all node', func: 'cnt', op: 'equ', val: i + 1 },
        i === 0 ? make(1, 1) : places(i + 1),
      ),
    ),
  )
}

/** Parts that stand elsewhere in each item. */
export function arrangedByPlace(make: (place: number, count: number) => readonly Part[]): Content {
  const lists = PLACES.map(({ place, count }) => make(place, count))
  const at = (place: number, count: number) => (count * (count - 1)) / 2 + place - 1
  return arranged(
    lists,
    (content) => byPlace((place, count) => content(at(place, count))),
    () => false,
  )
}

/** A part that the last item doesn't have. */
export function exceptLast(one: Part): Part {
  return { ...one, build: (isMirrored) => when(isLast, undefined, one.build(isMirrored)) }
}

/** The same with other names for its layout nodes, of which each has one place in a definition. */
export function renamed(root: DefinitionElement, suffix: string): DefinitionElement {
  const attributes = Object.entries(root.attributes).map(([key, value]) => {
    const isName = key === 'forName' || key === 'refForName' || (key === 'name' && root.name === 'layoutNode')
    return [key, isName ? value + suffix : value]
  })
  return {
    ...root,
    attributes: Object.fromEntries(attributes),
    children: root.children.map((child) => renamed(child, suffix)),
  }
}

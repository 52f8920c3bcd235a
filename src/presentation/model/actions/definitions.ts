/*
 * Defines the fields that deck actions are checked against: colours, text, fills, lines, tables,
 * transitions, animations, themes and slide shows. Small fields with ranges or fixed words are
 * combined into records, and larger ones are reached by name through shared(), with DEFINITIONS
 * holding the record for each such name. That indirection lets a timing node contain timing nodes
 * and lets a field be used above the place where its record is built. Fields wrapped in clearable
 * also take null, which clears a value, and those that decks carry beside the ordinary ones are
 * wrapped in internal. The whole records in records.ts reuse many of these constants.
 */
import { COLOR_NAMES } from '@/graphics/colour'
import { LINE_DASHES } from '@/graphics/shapes'
import { internal, map, patchOf, recordOf, shared } from '@/schema'
import { MATH_DEFINITIONS, mathTree } from '@/text/equations'
import type { PptxSlideShow, PptxView } from '../deck'
import type {
  PptxFill,
  PptxFillImage,
  PptxGlow,
  PptxGradient,
  PptxLine,
  PptxPictureEffects,
  PptxRect,
  PptxReflection,
  PptxShadow,
} from '../paint'
import type { PptxLockName } from '../element'
import { AUTO_NUMBER_SCHEMES, TEXT_WARPS } from '../format-names'
import type { PptxLayoutPlaceholder } from '../slide'
import type { PptxCellBorder, PptxCellEdge, PptxTableCell } from '../table'
import type {
  PptxAutoFit,
  PptxMath,
  PptxMeasure,
  PptxPadding,
  PptxParagraph,
  PptxParagraphStyle,
  PptxRun,
  PptxRunStyle,
  PptxTextBody,
} from '../text'
import type { PptxTheme, PptxThemeFont } from '../theme'
import { THEME_COLOR_NAMES, THEME_COLOR_TRANSFORMS } from '../theme-color'
import type { PptxAnimation, PptxBehaviour, PptxTimingCondition, PptxTimingNode, PptxTransition } from '../timing'
import { TRANSITION_TYPES } from '../transition-types'
import {
  angle,
  clearable,
  count,
  either,
  type Field,
  type Fields,
  flag,
  index,
  length,
  list,
  milliseconds,
  name,
  nameAmong,
  number,
  oneOf,
  place,
  positive,
  record,
  type SchemaRecord,
  share,
  text,
  within,
  wholeWithin,
} from './schema'

/**
 * At least one name is needed, so an empty list is refused.
 */
export const ids = list(name, { minItems: 1 })

/** "theme:accent1+lumMod75" names a theme colour; everything else is a CSS colour, by its name or numbers. */
export const color = shared<string>('Color')
/**
 * The outer group puts both anchors around all alternatives, so the whole string has to match.
 * "theme:accent1+lumMod75" passes as a theme name followed by one transform with its number, and
 * more transforms may follow. Hex colours have 3, 4, 6 or 8 digits with or without "#", so
 * "#12345" fails. Inside rgb() only digits, dots, commas, percent signs, slashes and spaces may
 * stand. Backslashes are doubled because the pattern is written in a string.
 */
const COLOR: SchemaRecord = {
  type: 'string',
  title: 'a colour such as "#1D4ED8", "rgba(0, 0, 0, 0.5)", "navy" or "theme:accent1"',
  pattern:
    `^(?:theme:(?:${THEME_COLOR_NAMES.join('|')})(?:\\+(?:${THEME_COLOR_TRANSFORMS.join('|')})-?[\\d.]+)*` +
    `|#?(?:[\\da-fA-F]{3,4}|[\\da-fA-F]{6}|[\\da-fA-F]{8})|rgba?\\([\\d.,%/ ]+\\)|none|transparent|${COLOR_NAMES.join('|')})$`,
}

/**
 * Takes its words from LINE_DASHES, so a dash added there is accepted here, in letter outlines,
 * cell borders and lines alike.
 */
const dash = nameAmong(...LINE_DASHES)
/** Pixels; 1584 points. */
export const lineWidth = within(0, 2112)
/** 1 for the size that there is. */
const factor = within(-1000, 1000)
/**
 * Up to 2147483647, the largest signed 32-bit integer; presetId and presetSubtype use it.
 */
const effectNumber = wholeWithin(0, 2 ** 31 - 1)
/**
 * Up to 4294967295, the largest unsigned 32-bit integer; it bounds a placeholder's idx and a
 * connectionIndex.
 */
const unsigned = wholeWithin(0, 2 ** 32 - 1)
/**
 * The first part is one to eight letters; later parts may hold digits and follow "-" or "_". So
 * "en-GB", "en_GB" and "zh-Hant-TW" pass, while "e1" fails. The outer group is optional, which
 * lets the empty string through.
 */
const language: Field<string> = {
  type: 'string',
  title: 'a language such as "en-GB"',
  pattern: '^(?:[A-Za-z]{1,8}(?:[-_][A-Za-z\\d]{1,8})*)?$',
}

/** What a value inherits, and which of its colours and fonts follow the theme. */
export const inheriting = { own: internal(list(name)), themeRefs: internal(map('', text)) }

/**
 * All four members are required, so a change to one of them has to send the whole shadow again.
 * There is no null inside; runFields clears the shadow as a whole.
 */
export const shadow = recordOf<PptxShadow>()('', { color, blur: length, offsetX: place, offsetY: place }, {})
export const glow = recordOf<PptxGlow>()('', { color, radius: length }, {})
export const reflection = recordOf<PptxReflection>()(
  '',
  {},
  { blur: length, distance: length, startOpacity: share, endOpacity: share },
)
/**
 * Each side is optional, so a rect may name only the left one. Padding, crops, fill rectangles and
 * gradient rectangles share this field.
 */
export const rect = recordOf<PptxRect>()('', {}, { left: place, top: place, right: place, bottom: place })
const padding: Field<PptxPadding> = rect

/**
 * The type is required, while width and length are three steps each and may be left out. { type:
 * 'none' } is thus a complete line end.
 */
const lineEnd = record(
  { type: oneOf('none', 'triangle', 'stealth', 'diamond', 'oval', 'arrow') },
  { width: oneOf('sm', 'med', 'lg'), length: oneOf('sm', 'med', 'lg') },
)
export const lineEndType = oneOf('none', 'triangle', 'stealth', 'diamond', 'oval', 'arrow')
const flip = oneOf('none', 'x', 'y', 'xy')

/**
 * Two stops are the least, and positions run from 0 to 100, not from 0 to 1: a stop in the middle
 * has position 50. The members for linear and path gradients stand side by side and are not
 * checked against the type.
 */
export const gradient = recordOf<PptxGradient>()(
  '',
  {
    type: oneOf('linear', 'path'),
    stops: list(record({ position: within(0, 100), color }, {}), { minItems: 2 }),
  },
  {
    angle,
    scaled: flag,
    path: oneOf('circle', 'rect', 'shape'),
    fillToRect: rect,
    flip,
    rotateWithShape: flag,
    tileRect: rect,
  },
)

/**
 * Bare fields shared by fillImage and bulletImage. Each may be left out in both, so a picture can
 * be named by whichever of them is known.
 */
const pictureSource = { relId: name, sourcePath: name, src: name, mediaPath: name, sourceMode: oneOf('embed', 'link') }

/**
 * The duotone is written as a raw schema because it is a tuple: prefixItems types the two places,
 * and minItems with maxItems keeps the length at exactly two. Brightness and contrast run from 0
 * to 2, unlike the members that use share.
 */
export const pictureEffects = recordOf<PptxPictureEffects>()(
  '',
  {},
  {
    grayscale: flag,
    biLevelThreshold: share,
    duotone: { type: 'array', prefixItems: [color, color], minItems: 2, maxItems: 2 },
    colorChange: record({ from: color, to: color }, {}),
    brightness: within(0, 2),
    contrast: within(0, 2),
    blur: length,
    opacity: share,
  },
)

/**
 * No source is required, so a change may bring only a crop or tile options. The scales of a tile
 * are factors, where 1 keeps the size and 0.5 halves it.
 */
export const fillImage = recordOf<PptxFillImage>()(
  '',
  {},
  {
    ...pictureSource,
    useLocalDpi: internal(flag),
    rotateWithShape: flag,
    fillRect: rect,
    crop: rect,
    tile: flag,
    tileOptions: record(
      {},
      {
        scaleX: factor,
        scaleY: factor,
        offsetX: place,
        offsetY: place,
        align: oneOf('tl', 't', 'tr', 'l', 'ctr', 'r', 'bl', 'b', 'br'),
        flip,
      },
    ),
    effects: pictureEffects,
  },
)

/**
 * The unit has a single allowed word in each branch, so it decides which range applies to the
 * value. With spacing, { unit: 'pt', value: 2000 } fails because points end at 1584, while { unit:
 * 'percent', value: 2000 } passes.
 */
const measured = (points: Field<number>, percent: Field<number>): Field<PptxMeasure> =>
  either(record({ unit: oneOf('pt'), value: points }, {}), record({ unit: oneOf('percent'), value: percent }, {}))
const spacing = measured(within(0, 1584), within(0, 13_200))

/**
 * Null removes a link member, and leaving it out says nothing about it. `as const satisfies
 * Fields` checks the object without widening it, so the exact field types survive the spread into
 * runFields.
 */
export const links = {
  hyperlink: clearable(text),
  hyperlinkAction: clearable(text),
  hyperlinkTooltip: clearable(text),
} as const satisfies Fields

const cap = oneOf('rnd', 'sq', 'flat')
const compound = oneOf('sng', 'dbl', 'thickThin', 'thinThick', 'tri')
const join = oneOf('round', 'bevel', 'miter')

/**
 * Used for wantedPaint in runs and lines and for wantedBulletPaint in paragraphs. A plain colour
 * and a gradient may both be named, along with their theme references.
 */
const letterPaint = record({}, { color, fillGradient: gradient, themeRefs: inheriting.themeRefs })

/** Members of a run's style, as text actions carry them. */
export const runFields = {
  fontSize: clearable(within(1, 4000)),
  fontFamily: clearable(name),
  /** A font with such letters, chosen as the text's font, is taken for them as well. */
  eastAsianFontFamily: internal(clearable(text)),
  color: clearable(color),
  bold: clearable(flag),
  italic: clearable(flag),
  underline: clearable(flag),
  underlineStyle: clearable(oneOf('solid', 'double', 'dotted', 'dashed', 'wavy')),
  underlineColor: clearable(color),
  strike: clearable(flag),
  capitalization: clearable(oneOf('all', 'small', 'none')),
  characterSpacing: clearable(within(-4000, 4000)),
  kerning: clearable(within(0, 4000)),
  baseline: clearable(within(-1000, 1000)),
  highlight: clearable(color),
  outline: clearable(record({}, { width: lineWidth, color, dash, cap, compound, join, miterLimit: length })),
  fillGradient: clearable(gradient),
  shadow: clearable(shadow),
  glow: clearable(glow),
  softEdge: clearable(length),
  reflection: clearable(reflection),
  ...links,
  language: clearable(language),
  noProof: clearable(flag),
} as const satisfies Fields

/** What runs of a deck have beside, and keep where a whole text is written anew. */
const keptRunFields = {
  ...inheriting,
  unlinkedColor: internal(color),
  wantedPaint: internal(letterPaint),
  innerShadow: internal(shadow),
  hoverHyperlink: internal(text),
  hoverHyperlinkAction: internal(text),
  hoverHyperlinkTooltip: internal(text),
  complexFontFamily: internal(text),
  symbolFontFamily: internal(text),
  symbolCharacter: internal(text),
  alternateLanguage: internal(text),
  dirty: internal(flag),
  proofingError: internal(flag),
  smartTagClean: internal(flag),
  smartTagId: internal(number),
  kumimoji: internal(flag),
  normalizeHeight: internal(flag),
} as const satisfies Fields

/**
 * plainText is required whatever else is given, so there is readable text even without mathMl or a
 * tree. The tree's own definitions come in through MATH_DEFINITIONS, which DEFINITIONS spreads.
 */
const math = recordOf<PptxMath>()(
  '',
  { plainText: text },
  { mathMl: text, display: flag, justification: text, tree: mathTree, omml: internal(text) },
)

/** Members that may be cleared in a change, in a record that is written whole. */
type Written<T> = { readonly [Key in keyof T]?: T[Key] | null }

/**
 * Short and long spellings are both accepted, for example 'ctr' and 'center' or 'just' and
 * 'justify'. The field does not turn one into the other, so code that reads it has to know both.
 */
const align = oneOf(
  'l',
  'ctr',
  'r',
  'just',
  'justLow',
  'dist',
  'thaiDist',
  'justDist',
  'left',
  'center',
  'right',
  'justify',
)

/**
 * Bare fields, so they can be spread into both TextParagraphStyle and TextParagraph. Levels count
 * from 0 to 8, which makes nine. A bullet's size has two ranges: 1 to 4000 in points or 25 to 400
 * in percent, so { unit: 'percent', value: 20 } is refused.
 */
export const paragraphFields = {
  level: clearable(wholeWithin(0, 8)),
  align: clearable(align),
  marginLeft: clearable(within(0, 5376)),
  marginRight: clearable(within(0, 5376)),
  indent: clearable(within(-5376, 5376)),
  rtl: clearable(flag),
  spaceBefore: clearable(spacing),
  spaceAfter: clearable(spacing),
  lineSpacing: clearable(spacing),
  tabStops: clearable(list(record({ position: place }, { align: oneOf('l', 'ctr', 'r', 'dec'), leader: text }))),
  bullet: clearable(flag),
  bulletChar: clearable(name),
  bulletFontFamily: clearable(name),
  bulletColor: clearable(color),
  bulletSize: clearable(measured(within(1, 4000), within(25, 400))),
  autoNumber: clearable(nameAmong(...AUTO_NUMBER_SCHEMES)),
  autoNumberStart: clearable(wholeWithin(1, 32_767)),
} as const satisfies Fields

/**
 * Kept apart from paragraphFields, which is exported without them; the two meet only inside
 * DEFINITIONS. None of these take null, as they are carried along and not cleared by a change.
 */
const keptParagraphFields = {
  ...inheriting,
  fontAlign: internal(text),
  defaultTabSize: internal(place),
  latinLineBreak: internal(flag),
  eastAsianLineBreak: internal(flag),
  hangingPunctuation: internal(flag),
  bulletFontFollowText: internal(flag),
  bulletColorFollowText: internal(flag),
  wantedBulletPaint: internal(letterPaint),
  bulletSizeFollowText: internal(flag),
  bulletImage: internal(record({}, pictureSource)),
} as const satisfies Fields

/**
 * The same record serves under the name TextAutoFit and is used directly in records.ts. fontScale
 * is a percentage from 1, as text at 0 would vanish, whereas lineSpacingReduction may be 0.
 */
export const autoFit = recordOf<PptxAutoFit>()(
  '',
  { type: oneOf('none', 'normal', 'shape') },
  { fontScale: within(1, 100), lineSpacingReduction: within(0, 100) },
)

const textDirection = oneOf('horz', 'vert', 'vert270', 'wordArtVert', 'eaVert', 'mongolianVert', 'wordArtVertRtl')
/**
 * Both 'ctr' and 'mid' are accepted for the middle, and neither is rewritten here.
 */
const verticalAlign = oneOf('t', 'ctr', 'mid', 'b')

/**
 * Every member takes null, so a single setting can be cleared without naming the rest. `wrap`
 * knows only the word 'none'; the other state is told by null or by leaving it out. Autofit is
 * reached by its shared name, and textWarp needs its type but not its adjustments.
 */
export const bodyFields = {
  verticalAlign: clearable(verticalAlign),
  anchorCenter: clearable(flag),
  columns: clearable(wholeWithin(1, 16)),
  columnGap: clearable(length),
  padding: clearable(rect),
  textDirection: clearable(textDirection),
  wrap: clearable(oneOf('none')),
  horizontalOverflow: clearable(oneOf('overflow', 'clip')),
  verticalOverflow: clearable(oneOf('overflow', 'ellipsis', 'clip')),
  autoFit: clearable(shared<PptxAutoFit>('TextAutoFit')),
  textRotation: clearable(angle),
  rtlColumns: clearable(flag),
  upright: clearable(flag),
  spaceFirstLastParagraph: clearable(flag),
  textWarp: clearable(
    record(
      { type: nameAmong(...TEXT_WARPS) },
      { adjustments: list(record({ name, value: within(-(2 ** 31), 2 ** 31) }, {})) },
    ),
  ) as Field<PptxTextBody['textWarp'] | null>,
} as const satisfies Fields

/**
 * The name must equal a key of DEFINITIONS, since a shared field carries only the name and the
 * record is looked up there. The same holds for the shared fields below.
 */
export const runStyle = shared<PptxRunStyle>('TextRunStyle')
export const paragraphStyle = shared<PptxParagraphStyle>('TextParagraphStyle')
export const paragraph = shared<PptxParagraph>('TextParagraph')
/**
 * For text that an action writes: at least one paragraph is needed. Records that may hold no
 * paragraphs use list(paragraph) instead.
 */
export const paragraphs = list(paragraph, { minItems: 1 })
export const fill = shared<PptxFill>('Fill')
export const line = shared<PptxLine>('Line')
/**
 * All three members are optional, so an edge may change its width and leave its colour unsaid.
 */
const border: Field<PptxCellBorder> = record({}, { color, width: lineWidth, dash })
/**
 * Checking against Record<PptxCellEdge, …> makes the compiler ask for all six edges, diagonals
 * included, and refuse an edge that the type does not know.
 */
const borders = record({}, {
  left: border,
  top: border,
  right: border,
  bottom: border,
  diagonalDown: border,
  diagonalUp: border,
} satisfies Record<PptxCellEdge, Field<PptxCellBorder>>)

/**
 * Shared by cell and tableCell, which differ only in their text. A cell's fill is a plain colour,
 * with gradients in fillGradient, and not the Fill record that slide backgrounds take.
 */
const cellFields = {
  ...inheriting,
  rowSpan: count,
  colSpan: count,
  merged: flag,
  hMerge: flag,
  vMerge: flag,
  padding,
  fill: color,
  fillGradient: gradient,
  verticalAlign,
  anchorCenter: flag,
  textDirection,
  horizontalOverflow: oneOf('overflow', 'clip'),
  verticalOverflow: text,
  rtl: flag,
  borders,
}

/**
 * For changes: text may be left out, but if it is given it needs at least one paragraph.
 */
export const cell = recordOf<Partial<PptxTableCell>>()('', {}, { text: paragraphs, ...cellFields })
/**
 * For whole tables: text is required, though its list may be empty, because it uses
 * list(paragraph) without a minimum.
 */
export const tableCell = recordOf<PptxTableCell>()('', { text: list(paragraph) }, cellFields)

/**
 * Declared by name before the record exists, because a TimingNode lists further timing nodes as
 * its children. Putting the record in directly would need it inside its own definition.
 */
const timingNode = shared<PptxTimingNode>('TimingNode')

/** Attributes that the effects of transitions have. */
const transitionAttributes = record(
  {},
  {
    dir: text,
    orient: oneOf('horz', 'vert'),
    thruBlk: text,
    spokes: text,
    pattern: text,
    option: text,
    isContent: text,
    isInverted: text,
    hasBounce: text,
    invX: text,
    invY: text,
    prst: text,
  },
) as Field<NonNullable<PptxTransition['effectAttributes']>>

/**
 * Nothing is required, not even the type, so a transition may say only how the slide advances.
 * durationMs is a plain number of milliseconds and cannot be 'indefinite' as in animations.
 */
export const transition = recordOf<PptxTransition>()(
  '',
  {},
  {
    type: oneOf(...TRANSITION_TYPES),
    speed: oneOf('slow', 'med', 'fast'),
    durationMs: milliseconds,
    direction: oneOf('l', 'r', 'u', 'd', 'lu', 'ru', 'ld', 'rd', 'in', 'out', 'horz', 'vert', 'center'),
    throughBlack: flag,
    effectAttributes: transitionAttributes,
    effectChildren: internal(list(timingNode)),
    advanceOnClick: flag,
    advanceAfterMs: milliseconds,
    soundRelId: internal(name),
    soundTarget: name,
    soundSourcePath: internal(name),
    soundTargetMode: internal(name),
    soundName: text,
    soundLoop: flag,
    stopPreviousSound: flag,
  },
)

/**
 * Either a number of milliseconds or the word 'indefinite', so code that calculates with such a
 * value has to test for the word first.
 */
const times = either(milliseconds, oneOf('indefinite'))
/**
 * A condition may consist of a delay alone, such as [{ delayMs: 500 }], or name an event and what
 * it waits for. Start and end conditions of an animation and of its container share this list.
 */
const conditions = list(
  recordOf<PptxTimingCondition>()(
    '',
    {},
    { event: name, delayMs: times, targetElementId: name, timeNodeId: name, runtimeNode: name },
  ),
)
const attributes = map('', text)
/**
 * Text is accepted beside { x, y }, and either coordinate may be missing, so a reader has to tell
 * the forms apart before using numbers.
 */
const spot = either(text, record({}, { x: number, y: number }))
const animationType = oneOf(
  'animEffect',
  'set',
  'anim',
  'animMotion',
  'animScale',
  'animRot',
  'animClr',
  'cmd',
  'audio',
  'video',
)
/**
 * Spread into animationFields and used again for each entry of `behaviours`, which has no
 * `behaviours` itself, so they nest one level deep. A field added here appears in both places.
 * Only scaleX, scaleY and rotationBy are not marked internal.
 */
const behaviourFields = {
  type: internal(animationType),
  effect: internal(text),
  attributes: internal(attributes),
  attributeNames: internal(list(name)),
  valueKeyframes: internal(list(record({}, { time: number, value: either(text, number, flag), formula: text }))),
  to: internal(spot),
  value: internal(text),
  toColor: internal(color),
  valueColor: internal(color),
  colorBy: internal(record({ hue: number, saturation: number, lightness: number }, {})),
  scaleX: factor,
  scaleY: factor,
  rotationBy: angle,
  rotationFrom: internal(number),
  rotationTo: internal(number),
} as const satisfies Fields

/** Of an animation, its id left out. */
export const animationFields = {
  ...behaviourFields,
  behaviours: internal(list(recordOf<PptxBehaviour>()('', {}, behaviourFields))),
  presetClass: oneOf('entr', 'exit', 'emph', 'path', 'verb', 'mediacall'),
  presetId: effectNumber,
  presetSubtype: effectNumber,
  durationMs: times,
  delayMs: times,
  nodeType: oneOf('clickEffect', 'withEffect', 'afterEffect'),
  repeatCount: either(positive, oneOf('indefinite')),
  repeatDurationMs: times,
  autoReverse: flag,
  accelerate: share,
  decelerate: share,
  speed: within(0, 1000),
  restart: oneOf('always', 'whenNotActive', 'never'),
  fill: oneOf('remove', 'freeze', 'hold', 'transition'),
  transition: internal(oneOf('in', 'out')),
  fromColor: internal(color),
  targetElementId: name,
  targetParagraphs: internal(record({ start: index, end: index }, {})),
  targetPart: internal(record({}, { diagramShapeId: name, series: index, category: index })),
  iteration: record(
    { by: oneOf('letter', 'word') },
    { intervalShare: within(0, 1000), intervalMs: milliseconds, isBackwards: flag },
  ),
  afterwards: internal(record({}, { color, withNextClick: flag })),
  sound: internal(record({ relId: name, sourcePath: name }, { name: text })),
  mediaVolume: internal(share),
  mediaMuted: internal(flag),
  mediaDisplay: internal(flag),
  triggerTargetElementId: internal(name),

  timelineIndex: internal(index),
  containerType: internal(name),
  containerId: internal(name),
  containerNodeType: internal(name),
  timingPath: internal(text),
  containerAttributes: internal(attributes),
  containerStartConditions: internal(conditions),
  containerEndConditions: internal(conditions),
  containerDurationMs: internal(times),
  containerDelayMs: internal(times),
  containerFill: internal(name),
  containerRestart: internal(name),
  containerRepeatDurationMs: internal(times),
  containerSpeed: internal(number),
  timingAttributes: internal(attributes),
  children: internal(list(timingNode)),
  startConditions: internal(conditions),
  endConditions: internal(conditions),
  triggerEvent: internal(name),
  commandType: internal(name),
  command: internal(text),
  mediaSlideCount: internal(number),
  soundTarget: internal(name),
  soundName: internal(text),
  by: internal(spot),
  from: internal(spot),
  calcMode: internal(name),
  additive: internal(name),
  accumulate: internal(name),
  origin: internal(name),
  pathEditMode: internal(name),
  pointsType: internal(text),
  colorSpace: internal(name),
  colorDirection: internal(name),
} as const satisfies Fields

/** What may change in an animation that is there. Its id and its place in the file stay. */
export const animationPatch = patchOf<Omit<PptxAnimation, 'id'>>()('', animationFields)

/**
 * An id kept as text with one to nine digits: "0" and "12" pass, "-1" and the empty string do not.
 * The largest, 999999999, still fits into a signed 32-bit integer.
 */
export const customShowId: Field<string> = { type: 'string', title: 'a whole number', pattern: '^\\d{1,9}$' }

/**
 * Members are checked one by one: the range and the custom show are not tied to showSlides, nor is
 * rangeStart compared with rangeEnd.
 */
export const slideShow = recordOf<PptxSlideShow>()(
  '',
  {},
  {
    mode: oneOf('present', 'browse', 'kiosk'),
    loop: flag,
    useTimings: flag,
    showSlides: oneOf('all', 'range', 'customShow'),
    rangeStart: count,
    rangeEnd: count,
    customShowId,
    customShowName: text,
    customShowRelId: internal(name),
    customShowTarget: internal(name),
  },
)

/**
 * A patch, so any member may come alone. gridSpacing is the exception inside: x and y have to be
 * given together.
 */
export const view = patchOf<PptxView>()('', {
  lastView: oneOf(
    'sldView',
    'sldMasterView',
    'notesView',
    'handoutView',
    'notesMasterView',
    'outlineView',
    'sldSorterView',
    'sldThumbnailView',
  ),
  showComments: flag,
  gridSpacing: record({ x: positive, y: positive }, {}),
  guides: list(record({ orientation: oneOf('horz', 'vert'), position: place }, {})),
})

const themeFont = recordOf<PptxThemeFont>()('', {}, { latin: text, ea: text, cs: text, scripts: map('', text) })

/**
 * Only the colours are required. They must be six hex digits with or without "#", so names, short
 * forms like "#FFF" and "theme:" references, which the Color field takes, fail here.
 */
export const theme = recordOf<PptxTheme>()(
  '',
  { colors: map('', { type: 'string', pattern: '^#?[\\da-fA-F]{6}$' }) },
  {
    name: text,
    majorFont: themeFont,
    minorFont: themeFont,
    formatScheme: internal(text),
  },
)

/**
 * The check against PptxLockName ties this list to the type: a lock added there without a flag
 * here stops the build. Elements in records.ts carry the same record.
 */
export const locks = record({}, {
  noGrouping: flag,
  noSelection: flag,
  noRotation: flag,
  noChangeAspect: flag,
  noMove: flag,
  noResize: flag,
  noEditPoints: flag,
  noAdjustHandles: flag,
  noChangeArrowheads: flag,
  noChangeShapeType: flag,
  noTextEdit: flag,
  noCrop: flag,
  noDrilldown: flag,
} satisfies Record<PptxLockName, Field<boolean>>)

/**
 * A closed list for layout placeholders. The placeholder of an element in records.ts takes any
 * text instead, since it holds what a file says.
 */
export const placeholderType = oneOf(
  'title',
  'body',
  'ctrTitle',
  'subTitle',
  'dt',
  'sldNum',
  'ftr',
  'hdr',
  'obj',
  'chart',
  'tbl',
  'clipArt',
  'dgm',
  'media',
  'sldImg',
  'pic',
)

/**
 * Partial makes all members optional and Pick brings phType back as required, matching the two
 * groups below. idx goes up to 4294967295.
 */
export const layoutPlaceholder = recordOf<Partial<PptxLayoutPlaceholder> & Pick<PptxLayoutPlaceholder, 'phType'>>()(
  '',
  { phType: placeholderType },
  {
    idx: unsigned,
    name: text,
    x: place,
    y: place,
    width: length,
    height: length,
    prompt: text,
    orient: oneOf('horz', 'vert'),
    size: oneOf('full', 'half', 'quarter'),
  },
)

/** What the fields above refer to. */
export const DEFINITIONS: Readonly<Record<string, SchemaRecord>> = {
  ...MATH_DEFINITIONS,
  Color: COLOR,
  TextRunStyle: recordOf<Written<PptxRunStyle>>()('', {}, { ...runFields, ...keptRunFields }),
  TextParagraphStyle: recordOf<Written<PptxParagraphStyle>>()('', {}, {
    ...paragraphFields,
    ...keptParagraphFields,
  } as never),
  TextParagraph: recordOf<Written<Omit<PptxParagraph, 'runs'>> & Pick<PptxParagraph, 'runs'>>()(
    '',
    {
      runs: list(
        recordOf<Written<Omit<PptxRun, 'text'>> & Pick<PptxRun, 'text'>>()(
          '',
          { text },
          { ...runFields, ...keptRunFields, fieldType: name, fieldId: text, math },
        ) as Field<PptxRun>,
      ),
    },
    { ...paragraphFields, ...keptParagraphFields, endRunStyle: runStyle, anchors: internal(map('', text)) } as never,
  ),
  TextAutoFit: autoFit,
  TimingNode: recordOf<PptxTimingNode>()('', { name }, { attributes: map('', text), children: list(timingNode), text }),
  Fill: recordOf<PptxFill>()(
    '',
    { type: oneOf('none', 'solid', 'gradient', 'image') },
    { ...inheriting, color, gradient, image: fillImage, resolved: internal(text) },
  ),
  Line: recordOf<Written<PptxLine>>()(
    '',
    {},
    {
      color: clearable(color),
      width: clearable(lineWidth),
      gradient: clearable(gradient),
      cap: clearable(cap),
      compound: clearable(compound),
      alignment: internal(clearable(oneOf('ctr', 'in'))),
      join: clearable(join),
      miterLimit: clearable(length),
      dash: clearable(dash),
      headEnd: clearable(lineEnd),
      tailEnd: clearable(lineEnd),
      wantedPaint: internal(letterPaint),
    },
  ),
}

/**
 * Exports `dash` under a longer name; inside this module the short one serves as member name and
 * field at once.
 */
export const lineDash = dash
/**
 * All four indexes are required. The order of start and end is not checked by the field.
 */
export const cellRange = record({ startRow: index, startColumn: index, endRow: index, endColumn: index }, {})
export const point = record({ x: place, y: place }, {})
export const area = record({ x: place, y: place, width: positive, height: positive }, {})
/**
 * The same four fields as area, but left bare so that they can be spread among the members of a
 * larger record.
 */
export const box = { x: place, y: place, width: positive, height: positive } as const satisfies Fields
/**
 * Here the element is required, whereas connectorEnd below requires a position and may leave the
 * element out, so a connector can also end at a free point.
 */
export const anchor = record(
  { elementId: name },
  { side: oneOf('top', 'right', 'bottom', 'left'), connectionIndex: unsigned },
)
export const connectorEnd = record(
  { x: place, y: place },
  { elementId: name, side: oneOf('top', 'right', 'bottom', 'left'), connectionIndex: unsigned },
)
/**
 * The word 'safe' or a full rectangle; a reader tells them apart by whether the value is a string.
 */
export const slideOrArea = either(oneOf('safe'), area)
/**
 * Null stands for a gap and keeps later numbers at their index: [1, null, 3] has three entries.
 */
export const values = list(clearable(number))
/**
 * A much smaller record than the series of chart-record.ts, and stricter with its colour, which
 * must match the Color pattern instead of being any text.
 */
export const chartSeries = record({ values }, { name: text, color, xValues: values, bubbleSizes: values })

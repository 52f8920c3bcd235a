/*
 * Holds the shapes that the gallery offers, in groups, with their names in English and Chinese.
 * `SHAPE_GROUPS` is the one source: `NAMES` is built from it once at load for looking up a single
 * shape, and `shapeTiles` turns a group into tiles for display. `shapeName` also copes with
 * presets that are in no group, by making a name from the preset's own. To offer another shape, a
 * row in its group is enough, and both the lookup and the tiles pick it up.
 */
import type { PresetTile } from './preset-tile'

/**
 * The order counts: `NAMES` drops the first entry and picks a language by position, and
 * `shapeTiles` takes the three apart in the same order.
 */
type Named = readonly [shapeType: string, english: string, chinese: string]

export interface ShapeGroup {
  /**
   * Each id is also the end of a key in `shapeTexts`, such as 'pptx.shapes.flowChart', so a new
   * group needs a heading there as well.
   */
  readonly id: 'rectangles' | 'basic' | 'arrows' | 'equation' | 'flowChart' | 'stars' | 'callouts'
  /**
   * `shapeTiles` keeps this order. The first entry of a row becomes the tile's id, from which
   * `tilePath` gets the outline, so it must be a preset name that `presetGeometry` knows.
   */
  readonly shapes: readonly Named[]
}

/** What the gallery offers, by the names of the file format. */
export const SHAPE_GROUPS: readonly ShapeGroup[] = [
  {
    id: 'rectangles',
    shapes: [
      ['rect', 'Rectangle', '矩形'],
      ['roundRect', 'Rounded Rect', '圆角矩形'],
      ['snip1Rect', 'Snipped Corner', '剪去单角'],
      ['snip2SameRect', 'Snipped Top Corners', '剪去顶角'],
      ['snip2DiagRect', 'Snipped Diagonal Corners', '剪去对角'],
      ['round1Rect', 'Round Corner', '单圆角矩形'],
      ['round2SameRect', 'Round Top Corners', '同侧圆角矩形'],
      ['round2DiagRect', 'Round Diagonal Corners', '对角圆角矩形'],
    ],
  },
  {
    id: 'basic',
    shapes: [
      ['ellipse', 'Oval', '椭圆'],
      ['triangle', 'Triangle', '三角形'],
      ['rtTriangle', 'Right Triangle', '直角三角形'],
      ['parallelogram', 'Parallelogram', '平行四边形'],
      ['trapezoid', 'Trapezoid', '梯形'],
      ['diamond', 'Diamond', '菱形'],
      ['pentagon', 'Pentagon', '五边形'],
      ['hexagon', 'Hexagon', '六边形'],
      ['heptagon', 'Heptagon', '七边形'],
      ['octagon', 'Octagon', '八边形'],
      ['decagon', 'Decagon', '十边形'],
      ['dodecagon', 'Dodecagon', '十二边形'],
      ['pie', 'Pie', '饼形'],
      ['chord', 'Chord', '弦形'],
      ['teardrop', 'Teardrop', '泪滴形'],
      ['frame', 'Frame', '图文框'],
      ['halfFrame', 'Half Frame', '半闭框'],
      ['corner', 'L-Shape', 'L 形'],
      ['diagStripe', 'Diagonal Stripe', '斜纹'],
      ['plus', 'Plus', '加号'],
      ['plaque', 'Plaque', '缺角矩形'],
      ['can', 'Cylinder', '圆柱形'],
      ['cube', 'Cube', '立方体'],
      ['bevel', 'Bevel', '棱台'],
      ['donut', 'Donut', '圆环'],
      ['noSmoking', 'No Symbol', '禁止符'],
      ['blockArc', 'Block Arc', '空心弧'],
      ['foldedCorner', 'Folded Corner', '折角形'],
      ['smileyFace', 'Smiley Face', '笑脸'],
      ['heart', 'Heart', '心形'],
      ['lightningBolt', 'Lightning Bolt', '闪电形'],
      ['sun', 'Sun', '太阳形'],
      ['moon', 'Moon', '新月形'],
      ['cloud', 'Cloud', '云形'],
      ['bracketPair', 'Double Bracket', '双括号'],
      ['bracePair', 'Double Brace', '双大括号'],
      ['leftBracket', 'Left Bracket', '左中括号'],
      ['rightBracket', 'Right Bracket', '右中括号'],
      ['leftBrace', 'Left Brace', '左大括号'],
      ['rightBrace', 'Right Brace', '右大括号'],
    ],
  },
  {
    id: 'arrows',
    shapes: [
      ['rightArrow', 'Right Arrow', '右箭头'],
      ['leftArrow', 'Left Arrow', '左箭头'],
      ['upArrow', 'Up Arrow', '上箭头'],
      ['downArrow', 'Down Arrow', '下箭头'],
      ['leftRightArrow', 'Left-Right Arrow', '左右箭头'],
      ['upDownArrow', 'Up-Down Arrow', '上下箭头'],
      ['quadArrow', 'Quad Arrow', '十字箭头'],
      ['leftRightUpArrow', 'Left-Right-Up Arrow', '丁字箭头'],
      ['bentArrow', 'Bent Arrow', '圆角右箭头'],
      ['uturnArrow', 'U-Turn Arrow', '手杖形箭头'],
      ['bentUpArrow', 'Bent-Up Arrow', '直角上箭头'],
      ['curvedRightArrow', 'Curved Right Arrow', '右弧形箭头'],
      ['curvedLeftArrow', 'Curved Left Arrow', '左弧形箭头'],
      ['curvedUpArrow', 'Curved Up Arrow', '上弧形箭头'],
      ['curvedDownArrow', 'Curved Down Arrow', '下弧形箭头'],
      ['stripedRightArrow', 'Striped Right Arrow', '虚尾箭头'],
      ['notchedRightArrow', 'Notched Right Arrow', '燕尾形箭头'],
      ['homePlate', 'Arrow Pentagon', '五边形箭头'],
      ['chevron', 'Chevron', '燕尾形'],
      ['rightArrowCallout', 'Right Arrow Callout', '右箭头标注'],
      ['downArrowCallout', 'Down Arrow Callout', '下箭头标注'],
      ['circularArrow', 'Circular Arrow', '环形箭头'],
    ],
  },
  {
    id: 'equation',
    shapes: [
      ['mathPlus', 'Plus Sign', '加号'],
      ['mathMinus', 'Minus Sign', '减号'],
      ['mathMultiply', 'Multiplication Sign', '乘号'],
      ['mathDivide', 'Division Sign', '除号'],
      ['mathEqual', 'Equals Sign', '等号'],
      ['mathNotEqual', 'Not Equal Sign', '不等号'],
    ],
  },
  {
    id: 'flowChart',
    shapes: [
      ['flowChartProcess', 'Process', '过程'],
      ['flowChartAlternateProcess', 'Alternate Process', '可选过程'],
      ['flowChartDecision', 'Decision', '决策'],
      ['flowChartInputOutput', 'Data', '数据'],
      ['flowChartPredefinedProcess', 'Predefined Process', '预定义过程'],
      ['flowChartInternalStorage', 'Internal Storage', '内部贮存'],
      ['flowChartDocument', 'Document', '文档'],
      ['flowChartMultidocument', 'Multidocument', '多文档'],
      ['flowChartTerminator', 'Terminator', '终止'],
      ['flowChartPreparation', 'Preparation', '准备'],
      ['flowChartManualInput', 'Manual Input', '手动输入'],
      ['flowChartManualOperation', 'Manual Operation', '手动操作'],
      ['flowChartConnector', 'Connector', '接点'],
      ['flowChartOffpageConnector', 'Off-page Connector', '离页连接符'],
      ['flowChartMagneticDisk', 'Magnetic Disk', '磁盘'],
      ['flowChartDelay', 'Delay', '延期'],
    ],
  },
  {
    id: 'stars',
    shapes: [
      ['irregularSeal1', 'Explosion 1', '爆炸形 1'],
      ['irregularSeal2', 'Explosion 2', '爆炸形 2'],
      ['star4', '4-Point Star', '四角星'],
      ['star5', 'Star', '五角星'],
      ['star6', '6-Point Star', '六角星'],
      ['star8', '8-Point Star', '八角星'],
      ['star12', '12-Point Star', '十二角星'],
      ['star24', '24-Point Star', '二十四角星'],
      ['ribbon2', 'Up Ribbon', '上凸带形'],
      ['ribbon', 'Down Ribbon', '前凸带形'],
      ['verticalScroll', 'Vertical Scroll', '竖卷形'],
      ['horizontalScroll', 'Horizontal Scroll', '横卷形'],
      ['wave', 'Wave', '波形'],
      ['doubleWave', 'Double Wave', '双波形'],
    ],
  },
  {
    id: 'callouts',
    shapes: [
      ['wedgeRectCallout', 'Speech Bubble: Rectangle', '矩形标注'],
      ['wedgeRoundRectCallout', 'Speech Bubble: Rounded Rectangle', '圆角矩形标注'],
      ['wedgeEllipseCallout', 'Speech Bubble: Oval', '椭圆形标注'],
      ['cloudCallout', 'Thought Bubble: Cloud', '云形标注'],
      ['borderCallout1', 'Line Callout', '线形标注'],
      ['accentCallout1', 'Line Callout with Accent Bar', '带强调线的线形标注'],
    ],
  },
]

/**
 * Maps a preset name to its pair of names, English at 0 and Chinese at 1. The line is added here
 * and not to a group, so it has a name without getting a tile in `SHAPE_GROUPS`. Should a preset
 * stand in two groups, the later row would decide its name, as a map keeps the last value for a
 * key.
 */
const NAMES = new Map(
  SHAPE_GROUPS.flatMap(({ shapes }) => shapes.map(([type, ...names]) => [type, names] as const)).concat([
    ['line', ['Line shape', '线条形状']],
  ]),
)

/** What people call a preset. Those outside of the gallery say their own name: "flowChartSort" is "Flow Chart Sort". */
export function shapeName(shapeType: string, isChinese: boolean): string {
  // Undefined for a preset outside of the map, which leads to the name made below.
  const known = NAMES.get(shapeType)?.[isChinese ? 1 : 0]
  // Puts a space wherever a capital follows a small letter or a digit, then raises the first
  // letter. "leftRightCircularArrow" gives "Left Right Circular Arrow", while "gear6" gives
  // "Gear6", since no capital comes after the digit. The made name is the same in both languages,
  // as `isChinese` matters only for known presets. An empty name stays empty.
  return known ?? shapeType.replaceAll(/([a-z\d])([A-Z])/g, '$1 $2').replace(/^./, (first) => first.toUpperCase())
}

/**
 * No `path` is given, so `tilePath` draws each outline from the id and keeps it under that id.
 * Changing the language therefore makes new labels but no new outlines. The tiles are built anew
 * at each call.
 */
export const shapeTiles = ({ shapes }: ShapeGroup, isChinese: boolean): PresetTile[] =>
  shapes.map(([id, english, chinese]) => ({ id, label: isChinese ? chinese : english }))

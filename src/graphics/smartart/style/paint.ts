import type { DiagramSceneShape, DrawingmlDiagramSceneNode } from '../placement/scene'
import type { DrawingmlSmartArtAppearance } from './appearance'
import { mixDiagramColors, normalizeDiagramColor } from './color-element'

/** Colours are six hexadecimal digits; what has none isn't drawn. */
export interface DiagramPaint {
  readonly fill?: string
  readonly line?: string
  readonly opacity?: number
}

const DEFAULT_PALETTE = ['4472C4']

/** Labels whose colours are worked out from the nodes' where a diagram has none for them. */
const TINTS: readonly (readonly [RegExp, number])[] = [
  [/^(?:bg|tr|dk)?Bg?Shp$|Shp$/, 0.3],
  [/Follow/, 0.3],
  [/ImgPlace/, 0.5],
  [/^(?:fg|bg|con|align|tr|solid)\w*Acc/, 0],
  [/Trans2D/, 0.6],
]

const label = (styleLabel: string | undefined) => styleLabel ?? 'node1'
/** Shapes without an inside. */
const isLine = (preset: string) => preset === 'line' || preset === 'arc'
const isBare = (styleLabel: string | undefined) => /^revTx/i.test(styleLabel ?? '')

/** The colour of an item: the scheme's colours in turn, or evenly from the first to the last of a range. */
function paletteColor(colors: readonly string[], index: number, isRange: boolean, count: number): string {
  if (!isRange || colors.length < 2 || count < 2) return colors[index % colors.length]!
  const at = (Math.min(index, count - 1) / (count - 1)) * (colors.length - 1)
  const from = Math.min(colors.length - 2, Math.floor(at))
  return mixDiagramColors(colors[from + 1]!, colors[from]!, at - from)
}

/** How the shapes of one diagram are painted. `counts` tells how many shapes share the colours of each label. */
export function diagramPainter(appearance: DrawingmlSmartArtAppearance, counts: ReadonlyMap<string, number>) {
  const { styleFills = {}, styleLines = {}, styleTextFills = {}, colors, variant, transparency, lineWidth } = appearance
  const palette = colors?.length ? colors : DEFAULT_PALETTE
  const isRange = (name: string) => appearance.rangeLabels?.includes(name) ?? false
  const pick = (map: Readonly<Record<string, readonly string[]>>, name: string, index: number) =>
    map[name]?.length ? paletteColor(map[name], index, isRange(name), counts.get(name) ?? 1) : undefined
  const nodeFill = (index: number) =>
    pick(styleFills, 'node1', index) ?? paletteColor(palette, index, isRange('node1'), counts.get('node1') ?? 1)

  const fillOf = (styleLabel: string | undefined, index: number) => {
    const name = label(styleLabel)
    const own = pick(styleFills, name, index)
    if (own || isBare(name)) return own && !isBare(name) ? own : undefined
    const tint = TINTS.find(([pattern]) => pattern.test(name))?.[1]
    return tint === undefined ? nodeFill(index) : mixDiagramColors(nodeFill(index), 'FFFFFF', tint)
  }

  /** The fill of a node's own shape, unless somebody chose one. */
  const bodyFill = (styleLabel: string, index: number) => {
    const fill = variant === 'outline' ? undefined : fillOf(styleLabel, index)
    return fill && variant === 'subtle' ? mixDiagramColors(fill, 'FFFFFF', 0.22) : fill
  }

  return {
    shape(
      { styleLabel, role, preset, colorIndex: shapeIndex, fill: shapeFill, line: shapeLine, ...box }: DiagramSceneShape,
      { node, colorIndex: nodeIndex = 0 }: Pick<DrawingmlDiagramSceneNode, 'node' | 'colorIndex'>,
    ): DiagramPaint {
      const name = label(styleLabel)
      const colorIndex = shapeIndex ?? nodeIndex
      const given = { ...(shapeFill && { fillColor: shapeFill }), ...(shapeLine && { lineColor: shapeLine }) }
      const own = role === 'body' ? { ...given, ...node } : given
      const authored = own.fillColor === 'transparent' ? undefined : normalizeDiagramColor(own.fillColor)
      const isOutline = variant === 'outline' && role === 'body'
      const usual = role === 'body' ? bodyFill(name, colorIndex) : fillOf(name, colorIndex)
      const fill = own.fillColor === undefined ? usual : authored
      const line =
        own.lineColor === 'transparent' || (isBare(name) && !own.lineColor)
          ? undefined
          : (normalizeDiagramColor(own.lineColor) ??
            (isLine(preset) ? undefined : pick(styleLines, name, colorIndex)) ??
            (isLine(preset) || isOutline || fill === 'FFFFFF' ? nodeFill(colorIndex) : 'FFFFFF'))
      // What is as light as the page needs its outline whatever the style says.
      const isPale = isLine(preset) || !fill || fill === 'FFFFFF'
      // Bars would be hidden by an outline in the page's colour.
      const isThin = !isPale && Math.min(box.width, box.height) < 8
      const overlaps = /^(?:venn|tr[A-Z])/.test(name) ? 0.5 : 1
      const opacity = overlaps * (1 - (transparency ?? 0))
      return {
        ...(fill && !isLine(preset) && { fill }),
        ...(line && !isThin && (isPale || (lineWidth ?? 1) + (node.lineWidth ?? 0) > 0) && { line }),
        ...(opacity < 1 && { opacity }),
      }
    },

    /** Shapes that belong to no node. */
    decoration(shape: DiagramSceneShape): DiagramPaint {
      return this.shape(shape, { node: {} })
    },

    connection(): string {
      return (
        normalizeDiagramColor(
          styleLines.parChTrans1D1?.[0] ?? styleLines.sibTrans1D1?.[0] ?? appearance.connectionColor,
        )?.replace(/^FFFFFF$/, '') || nodeFill(0)
      )
    },

    /** Dark text on light ground and the other way round, unless something else is wanted. */
    text({ node, shapes, colorIndex: nodeIndex = 0 }: DrawingmlDiagramSceneNode): string {
      const own = normalizeDiagramColor(node.textColor)
      if (own) return own
      const box = shapes.find(({ role }) => role === 'text') ?? shapes.find(({ role }) => role === 'body')
      const name = label(box?.styleLabel)
      const colorIndex = box?.colorIndex ?? nodeIndex
      const dark = normalizeDiagramColor(styleTextFills.revTx?.[0]) ?? '000000'
      const authored = node.fillColor === 'transparent' ? undefined : normalizeDiagramColor(node.fillColor)
      const fill = authored ?? (isBare(name) ? undefined : bodyFill(name, colorIndex))
      // The page shines through circles that overlap.
      const isSheer = name.startsWith('venn')
      const ground = fill && isSheer ? mixDiagramColors(fill, 'FFFFFF', 0.5) : fill
      if (!ground) return dark
      const wanted =
        authored || isSheer
          ? undefined
          : normalizeDiagramColor(pick(styleTextFills, name, colorIndex) ?? appearance.textColor)
      // What somebody chose may be closer to the ground than a scheme's colour.
      const [least, clear] = appearance.colorDefinitionId ? [0.25, 2] : [0.1, 1]
      const isLegible =
        wanted && Math.abs(luminance(wanted) - luminance(ground)) > least && contrast(wanted, ground) > clear
      return isLegible ? wanted : luminance(ground) > (isSheer ? 0.3 : 0.45) ? dark : 'FFFFFF'
    },
  }
}

/** How much more light comes from one of two colours; among light ones the eye needs a greater difference. */
function contrast(one: string, other: string): number {
  const [dark, light] = [luminance(one) + 0.05, luminance(other) + 0.05].toSorted((a, b) => a - b)
  return light! / dark!
}

/** From 0 for black to 1 for white. */
export function luminance(color: string): number {
  const [r, g, b] = [0, 2, 4].map((at) => (parseInt(color.slice(at, at + 2), 16) / 255) ** 2.2)
  return 0.2126 * r! + 0.7152 * g! + 0.0722 * b!
}

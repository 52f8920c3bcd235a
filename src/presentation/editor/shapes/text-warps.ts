/*
 * Makes labelled tiles with a small line drawing for text warps, in two groups: text along a line
 * and text that fills a shape. The type in a row becomes the tile's id and is looked up with
 * warpOf, while the language flag picks one of the two labels. Drawings are sampled from the warp
 * in units from 0 to 1, then stretched to the size of a tile.
 */
import { warpOf } from '../../render'
import { type PresetTile, TILE } from './preset-tile'

type Named = readonly [type: string, english: string, chinese: string]

/** Text that runs along a line. */
const PATHS: readonly Named[] = [
  ['textArchUp', 'Arch', '拱形'],
  ['textArchDown', 'Arch: Down', '下拱形'],
  ['textCircle', 'Circle', '圆'],
  ['textButton', 'Button', '按钮形'],
]

/** Text that fills a shape. */
const BENDS: readonly Named[] = [
  ['textPlain', 'Square', '正方形'],
  ['textStop', 'Stop', '八边形'],
  ['textTriangle', 'Triangle: Up', '正三角形'],
  ['textTriangleInverted', 'Triangle: Down', '倒三角形'],
  ['textChevron', 'Chevron: Up', '上 V 形'],
  ['textChevronInverted', 'Chevron: Down', '下 V 形'],
  ['textArchUpPour', 'Arch: Curve', '粗拱形'],
  ['textArchDownPour', 'Arch: Curve Down', '粗下拱形'],
  ['textRingInside', 'Ring: Inside', '内环形'],
  ['textCurveUp', 'Curve: Up', '上弯弧'],
  ['textCurveDown', 'Curve: Down', '下弯弧'],
  ['textCanUp', 'Can: Up', '上圆柱形'],
  ['textCanDown', 'Can: Down', '下圆柱形'],
  ['textWave1', 'Wave: Down', '波形 1'],
  ['textWave2', 'Wave: Up', '波形 2'],
  ['textDoubleWave1', 'Double Wave: Down-Up', '双波形 1'],
  ['textWave4', 'Double Wave: Up-Down', '双波形 2'],
  ['textInflate', 'Inflate', '膨胀'],
  ['textDeflate', 'Deflate', '收缩'],
  ['textInflateBottom', 'Inflate: Bottom', '底部膨胀'],
  ['textDeflateBottom', 'Deflate: Bottom', '底部收缩'],
  ['textInflateTop', 'Inflate: Top', '顶部膨胀'],
  ['textDeflateTop', 'Deflate: Top', '顶部收缩'],
  ['textFadeRight', 'Fade: Right', '右侧淡出'],
  ['textFadeLeft', 'Fade: Left', '左侧淡出'],
  ['textFadeUp', 'Fade: Up', '上侧淡出'],
  ['textFadeDown', 'Fade: Down', '下侧淡出'],
  ['textSlantUp', 'Slant: Up', '上倾斜'],
  ['textSlantDown', 'Slant: Down', '下倾斜'],
  ['textCascadeUp', 'Cascade: Up', '上阶梯'],
  ['textCascadeDown', 'Cascade: Down', '下阶梯'],
]

/**
 * Both 0 and 1 are included, so 13 places give a line of 12 straight pieces.
 */
const STEPS = Array.from({ length: 13 }, (_, index) => index / 12)
const spot = (x: number, y: number) => `${(x * TILE.width).toFixed(1)} ${(y * TILE.height).toFixed(1)}`
const trace = (points: readonly (readonly [number, number])[]) => `M ${points.map(([x, y]) => spot(x, y)).join(' L ')}`

/** How the preset bends a sheet of lined paper. */
function pathOf(type: string): string {
  // An unknown type gets an empty path; its tile still has its id and label.
  const found = warpOf(type)
  if (!found) return ''
  // Three lines, at v = 0, 0.5 and 1, go into one path, each with its own M.
  if ('warp' in found) return [0, 0.5, 1].map((v) => trace(STEPS.map((u) => found.warp(u, v)))).join(' ')
  const { from, sweep } = found.course
  return trace(
    STEPS.map((u) => {
      // The course lies on the ellipse that touches the tile's sides. As y runs downwards, a
      // course from 180 with a sweep of 180 would be at 270° halfway, which is (0.5, 0), the
      // middle of the top.
      const angle = ((from + sweep * u) * Math.PI) / 180
      return [0.5 + 0.5 * Math.cos(angle), 0.5 + 0.5 * Math.sin(angle)]
    }),
  )
}

const tiles = (named: readonly Named[], isChinese: boolean): PresetTile[] =>
  named.map(([id, english, chinese]) => ({ id, label: isChinese ? chinese : english, path: pathOf(id) }))

export const warpTiles = (isChinese: boolean) => ({ path: tiles(PATHS, isChinese), bend: tiles(BENDS, isChinese) })

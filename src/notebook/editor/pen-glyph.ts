/*
 * Draws a pen as an SVG picture out of small tables of shapes. The brush's glyph, or the pen's own
 * name where there is none, gives the kind, and the kind picks the tip, the colours of the barrel
 * and the extras such as the band. Tips are functions of the ink, so each drawing gets fresh nodes
 * in the present colour. The tip ends at 46, where the barrel begins, and both parts have to keep
 * to that line.
 */
import { type FunctionalComponent, h, type VNode } from 'vue'
import { getBrushPlugin } from '../model'

interface PenGlyphProps {
  /** A brush, or "highlighter", "eraser", "lasso". */
  pen: string
  color: string
  width?: number | undefined
  /** Makes the gradients' ids its own. */
  prefix: string
}

/**
 * What stands in `more` is spread last, so it would also win over `d` and `fill`.
 */
const path = (d: string, fill: string, more: Readonly<Record<string, string | number>> = {}) =>
  h('path', { d, fill, ...more })

/**
 * Both lists need exactly three colours: the gradient places them at index / 2, that is at 0, 0.5
 * and 1.
 */
const wood = ['#e9cda3', '#d9b481', '#b98d58']
const metal = ['#f7f8fb', '#d9dee7', '#a9b2c1']

/** The pen's tip, which points up; its lower edge lies at 46. */
const tips: Readonly<Record<string, (ink: string) => VNode[]>> = {
  ballpoint: (ink) => [
    path('M13 46 19.5 16h5L31 46z', '#c3cad6'),
    path('M19.5 16 21 8h2l1.5 8z', '#8b95a7'),
    path('M21 8.5a1 1.6 0 0 1 2 0l.3 2h-2.6z', ink),
  ],
  // SVG paints in the order of the list. The ink covers the lower part of the nib, and the slit
  // and the hole come last so that they stay visible on it.
  fountain: (ink) => [
    path('M22 5c3 9 9 17 9 26 0 6-2 10-4 15H17c-2-5-4-9-4-15 0-9 6-17 9-26z', '#e8c877'),
    path('M22 5c2 6 5 11 7 17h-5l-2-4-2 4h-5c2-6 5-11 7-17z', ink),
    h('path', { d: 'M22 16v14', stroke: '#8a6a21', 'stroke-width': 1 }),
    h('circle', { cx: 22, cy: 31, r: 2, fill: '#8a6a21' }),
  ],
  brush: (ink) => [
    path('M22 3c1 9 9 16 9 26 0 5-3 8-4 9H17c-1-1-4-4-4-9C13 19 21 12 22 3z', ink),
    path('M22 8c-1 8-5 14-5 21 0 4 1 7 2 9h-2c-1-1-4-4-4-9C13 20 20 14 22 8z', '#fff', { opacity: 0.18 }),
    path('M15 37h14l1 9H14z', '#b58b4d'),
  ],
  // The three arcs of the last path are 7, 6 and 7 wide, together 20: the barrel's width from 12
  // to 32.
  pencil: (ink) => [
    path('M12 46 22 10l10 36z', '#f0d4a8'),
    path('M18.7 22 22 10l3.3 12c-2-1-4.6-1-6.6 0z', ink),
    path('M12 46c3-4 5-4 7 0 2-4 4-4 6 0 2-4 4-4 7 0z', ink),
  ],
  watercolor: (ink) => [
    path('M22 5c5 6 9 12 9 18 0 7-4 11-9 11s-9-4-9-11c0-6 4-12 9-18z', ink, { opacity: 0.85 }),
    path('M19 12c-2 4-3 7-3 11 0 3 1 5 2 6', 'none', { stroke: '#fff', 'stroke-width': 1.5, opacity: 0.5 }),
    path('M15 32h14l1 14H14z', '#c3cad6'),
  ],
  marker: (ink) => [path('M15 22 27 11l3 3v20H15z', ink), path('M12 34h20v12H12z', '#59657a')],
  crayon: (ink) => [
    path('M13 46 18 15c1-5 7-5 8 0l5 31z', ink),
    path('M18 18c1-4 3-5 4-5l-3 33h-3z', '#fff', { opacity: 0.22 }),
  ],
  reed: (ink) => [path('M12 46V30L24 8l6 4v34z', '#cfae74'), path('M19 17 24 8l6 4v8z', ink)],
  spray: (ink) => [
    path('M15 46V30h14v16z', '#8b95a7'),
    path('M18 30v-8h8v8z', '#59657a'),
    ...[
      [22, 15, 2],
      [16, 11, 1.5],
      [28, 11, 1.5],
      [22, 7, 1.3],
      [12, 6, 1],
      [32, 6, 1],
    ].map(([cx, cy, r]) => h('circle', { cx, cy, r, fill: ink })),
  ],
  oil: (ink) => [
    path('M13 8c6-3 12 3 18 0v24H13z', ink),
    h('path', { d: 'M17 12v18M21 11v19M25 12v18', stroke: '#fff', 'stroke-width': 0.8, opacity: 0.35 }),
    path('M12 31h20v15H12z', '#c3cad6'),
  ],
  highlighter: (ink) => [path('M15 26 29 13v16H15z', ink), path('M11 46c0-8 4-10 4-17h14c0 7 4 9 4 17z', '#eef1f6')],
  eraser: (ink) => [path('M12 46V18c0-5 4-8 10-8s10 3 10 8v28z', ink), path('M12 36h20v10H12z', '#d9dee7')],
}

/**
 * Both sets hold kinds, not pen ids, so a brush plugin gets its barrel through its glyph.
 */
const wooden = new Set(['brush'])
const coloured = new Set(['pencil', 'crayon', 'reed'])

/** A pen as it lies in the tray, its tip up, 44 by 120. */
export const PenGlyph: FunctionalComponent<PenGlyphProps> = ({ pen, color, width, prefix }) => {
  const brush = getBrushPlugin(pen)
  const kind = brush?.glyph ?? pen
  // An id counts for the whole document, so the same pen drawn twice in different colours needs
  // two prefixes. The colon of a pen's name becomes a hyphen: "a:b" with the prefix "tray" gives
  // "tray-a-b-barrel".
  const barrel = `${prefix}-${pen.replace(':', '-')}-barrel`
  const isPainted = coloured.has(kind)
  const stops = wooden.has(kind) ? wood : metal
  // A painted barrel repeats its one colour at all three stops. That gives a flat fill, and the
  // barrel below can use the same url in either case.
  const gradient = h(
    'linearGradient',
    { id: barrel },
    (isPainted ? [color, color, color] : stops).map((stop, index) =>
      h('stop', { offset: index / 2, 'stop-color': stop }),
    ),
  )
  // The brush's own paths come first, then the table, then the dashed loop, which the lasso and
  // unknown kinds get. An empty `tipPaths` still counts as given and draws no tip.
  const tip = brush?.tipPaths?.map((d) => path(d, color)) ??
    tips[kind]?.(color) ?? [
      h('ellipse', {
        cx: 22,
        cy: 26,
        rx: 13,
        ry: 15,
        fill: 'none',
        stroke: color,
        'stroke-width': 2.5,
        'stroke-dasharray': '5 4',
      }),
    ]
  // A metal barrel doesn't show the ink, so a band does. The eraser and the lasso go without.
  const hasBand = !isPainted && !wooden.has(kind) && kind !== 'eraser' && kind !== 'lasso'
  return h('svg', { class: 'vorn-notes__pen', viewBox: '0 0 44 120', width: 44, height: 120, 'aria-hidden': 'true' }, [
    h('defs', gradient),
    h('g', { 'data-pen-tip': kind }, tip),
    kind === 'lasso' ? path('M20 41h4v79h-4z', color) : h('path', { d: 'M12 46h20v74H12z', fill: `url(#${barrel})` }),
    isPainted ? path('M12 46h5v74h-5z', '#fff', { opacity: 0.2 }) : undefined,
    isPainted ? path('M27 46h5v74h-5z', '#000', { opacity: 0.14 }) : undefined,
    hasBand ? path('M12 52h20v5H12z', color) : undefined,
    width === undefined || kind === 'lasso'
      ? undefined
      : h(
          'text',
          {
            x: 22,
            y: 76,
            'text-anchor': 'middle',
            'font-size': 11,
            'font-weight': 600,
            fill: isPainted || wooden.has(kind) ? '#fff' : '#59657a',
          },
          String(Math.round(width * 10) / 10),
        ),
  ])
}
// Vue treats all attributes of a functional component as props unless these are declared. With the
// list, other attributes fall through to the svg element.
PenGlyph.props = ['pen', 'color', 'width', 'prefix']

/** A drawing of several paths on the 24-unit grid; file formats also carry a short label. */
export interface DomainDrawing {
  /**
   * Each string becomes a path element of its own, painted in this order. One string may hold
   * several strokes, each begun by an `M`.
   */
  readonly paths: readonly string[]
  /**
   * Also decides the styling: `iconFamily` answers `file-format` for any drawing with a label,
   * before it looks at the prefix of the name. A label added to a `shape-` entry would therefore
   * take it out of the `shape` family.
   */
  readonly label?: string
}

const draw = (...paths: string[]): DomainDrawing => ({ paths })

/**
 * The sides are left open between y 9.5 and y 21, so that the badge, which spans y 10.5 to 20,
 * crosses no page edge. Moving the badge means moving this gap too.
 */
const page =
  'M5 9.5V4a2 2 0 0 1 2-2h7l5 5v2.5M14 2v4a1 1 0 0 0 1 1h4M5 21v0a1.4 1.4 0 0 0 1.4 1h11.2A1.4 1.4 0 0 0 19 21'
/**
 * Runs from x 2 to 22 and from y 10.5 to 20. Its middle is 12, 15.25 (10.5 + 9.5 / 2), the very
 * point at which `UiIcon` places the label, so the two must change together.
 */
const badge =
  'M3.5 10.5h17a1.5 1.5 0 0 1 1.5 1.5v6.5a1.5 1.5 0 0 1-1.5 1.5h-17A1.5 1.5 0 0 1 2 18.5V12a1.5 1.5 0 0 1 1.5-1.5Z'
/**
 * The label is drawn as text, not as a path. `UiIcon` has no smaller font size for more than four
 * letters, so a longer label would run towards the edges of the badge.
 */
const file = (label: string): DomainDrawing => ({ paths: [page, badge], label })

/**
 * The frame spans x 3 to 21 and y 5 to 19. Marks that cross it from edge to edge, such as the `M10
 * 5v14` of `transition-wipe`, repeat its top and its height of 14, and must follow if it is
 * resized.
 */
const slide = 'M4 5h16a1 1 0 0 1 1 1v12a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V6a1 1 0 0 1 1-1Z'

/** The lines of a cell grid that a border command leaves alone, as dots. */
const dots = {
  top: 'M8 4h0M12 4h0M16 4h0',
  bottom: 'M8 20h0M12 20h0M16 20h0',
  left: 'M4 8h0M4 12h0M4 16h0',
  right: 'M20 8h0M20 12h0M20 16h0',
  middle: 'M8 12h0M16 12h0',
  centre: 'M12 8h0M12 16h0',
  corners: 'M4 4h0M20 4h0M4 20h0M20 20h0M12 12h0',
}
/**
 * `left` names the groups of dots that remain, not a side. They are joined into one path and come
 * first, so the solid lines paint over them. For `border-top` the line `M4 4h16` replaces the
 * `top` dots, while `corners` stays and its two upper dots vanish under the line. The `h0`
 * segments have no length and show only with round or square line caps. In the thick variants the
 * lines lie 1.4 units apart, so a stroke at least that wide merges them; the double ones keep 3.5
 * units between them.
 */
const border = (lines: string, ...left: (keyof typeof dots)[]) => draw(left.map((side) => dots[side]).join(''), lines)

/**
 * `findDrawing` looks here last, after the core icons, own paths, glyphs and registry, so a name
 * that one of those also holds never reaches this table. The prefix matters: `shape-`, `layout-`,
 * `transition-` and `line-` become the icon's family, and `layout-` drawings are stretched to
 * their box. Circles such as `shape-ellipse` consist of two half arcs, because an svg arc that
 * ends where it starts draws nothing. `as const satisfies` checks every entry yet keeps the exact
 * names available to types.
 */
export const domainDrawings = {
  'shape-chevron': draw('M3 5h12l6 7-6 7H3l6-7Z'),
  'shape-cloud': draw('M17.5 19H9a7 7 0 1 1 6.71-9h1.79a4.5 4.5 0 1 1 0 9Z'),
  'shape-decision': draw('M12 2.5 21.5 12 12 21.5 2.5 12Z'),
  'shape-delay': draw('M3 5h10a7 7 0 0 1 0 14H3Z'),
  'shape-display': draw('M2 12 6 5h11c3 1.5 5 4 5 7s-2 5.5-5 7H6Z'),
  'shape-document': draw('M3 4h18v14c-5-3-8 4.5-18 1Z'),
  'shape-down-arrow': draw('M8 3h8v10h5l-9 8-9-8h5Z'),
  'shape-ellipse': draw('M3 12a9 9 0 1 0 18 0a9 9 0 1 0-18 0'),
  'shape-glow': draw(
    'M8 8h8v8H8Z',
    'M12 2v2.5M12 19.5V22M2 12h2.5M19.5 12H22M4.9 4.9l1.4 1.4M17.7 17.7l1.4 1.4M19.1 4.9l-1.4 1.4M6.3 17.7l-1.4 1.4',
  ),
  'shape-gradient': draw('M3 3h18v18H3Z', 'M9 3v18M13.5 3v18M16.5 3v18M18.8 3v18'),
  'shape-heart': draw(
    'M2 9.5a5.5 5.5 0 0 1 9.59-3.68.56.56 0 0 0 .82 0A5.49 5.49 0 0 1 22 9.5c0 2.29-1.5 4-3 5.5l-5.49 5.31a2 2 0 0 1-3 .02L5 15c-1.5-1.5-3-3.2-3-5.5Z',
  ),
  'shape-hexagon': draw('M7 4h10l5 8-5 8H7l-5-8Z'),
  'shape-internal-storage': draw('M3 4h18v16H3ZM7 4v16M3 8h18'),
  'shape-left-arrow': draw('M11 3v5h10v8H11v5l-8-9Z'),
  'shape-left-right-arrow': draw('M2 12l6-6v3.5h8V6l6 6-6 6v-3.5H8V18Z'),
  'shape-manual-input': draw('M3 9 21 4v16H3Z'),
  'shape-manual-operation': draw('M2 5h20l-5 14H7Z'),
  'shape-multidocument': draw('M3 9h14v11c-4-2.5-6 3-14 .5Z', 'M5.5 9V6.5H19V17h-2M8 6.5V4h13.5v10.5H19'),
  'shape-octagon': draw('M8 3h8l5 5v8l-5 5H8l-5-5V8Z'),
  'shape-offpage': draw('M4 3h16v13l-8 5-8-5Z'),
  'shape-parallelogram': draw('M7 5h15l-5 14H2Z'),
  'shape-pentagon': draw('M12 2.5 21.5 9.8 18 21H6L2.5 9.8Z'),
  'shape-plus': draw('M8.5 3h7v5.5H21v7h-5.5V21h-7v-5.5H3v-7h5.5Z'),
  'shape-predefined-process': draw('M3 4h18v16H3ZM6.5 4v16M17.5 4v16'),
  'shape-rect': draw('M3 3h18v18H3Z'),
  'shape-right-arrow': draw('M13 3v5H3v8h10v5l8-9Z'),
  'shape-right-triangle': draw('M4 3v18h17Z'),
  'shape-round-rect': draw('M8 4h8a5 5 0 0 1 5 5v6a5 5 0 0 1-5 5H8a5 5 0 0 1-5-5V9a5 5 0 0 1 5-5Z'),
  'shape-shadow': draw('M3 3h14v14H3Z', 'M20.5 7v13.5H7'),
  'shape-star': draw('M12 2.5l2.9 6 6.6.9-4.8 4.6 1.2 6.5-5.9-3.2-5.9 3.2 1.2-6.5-4.8-4.6 6.6-.9Z'),
  'shape-terminator': draw('M8.5 6h7a6 6 0 0 1 0 12h-7a6 6 0 0 1 0-12Z'),
  'shape-trapezoid': draw('M7 5h10l5 14H2Z'),
  'shape-triangle': draw('M12 3l10 18H2Z'),
  'shape-up-arrow': draw('M8 21h8V11h5l-9-8-9 8h5Z'),

  'line-arrow-none': draw('M3 12h18'),
  'line-arrow-triangle': draw('M3 12h11', 'M14 7.5l7 4.5-7 4.5Z'),
  'line-arrow-stealth': draw('M3 12h12.5', 'M13 7l8.5 5-8.5 5 2.5-5Z'),
  'line-arrow-diamond': draw('M3 12h10', 'M13 12l4.25-4.25L21.5 12l-4.25 4.25Z'),
  'line-arrow-oval': draw('M3 12h10.5', 'M13.5 12a3.75 3.75 0 1 0 7.5 0a3.75 3.75 0 1 0-7.5 0Z'),

  'transition-none': draw(slide),
  'transition-cut': draw('M13 5h7a1 1 0 0 1 1 1v12a1 1 0 0 1-1 1h-7', 'M11 5H4a1 1 0 0 0-1 1v12a1 1 0 0 0 1 1h7Z'),
  'transition-fade': draw(slide, 'M8 12h0M11 9h0M11 15h0M14 12h0M14 8h0M14 16h0M17 9.5h0M17 12h0M17 14.5h0'),
  'transition-push': draw(slide, 'M7 12h9M12.5 8.5 16 12l-3.5 3.5'),
  'transition-wipe': draw(slide, 'M10 5v14M13 12h4.5M15.5 9.5 18 12l-2.5 2.5'),
  'transition-bars': draw(slide, 'M7.5 5v14M12 5v14M16.5 5v14'),
  'transition-dissolve': draw(slide, 'M7 8.5h1M11 8.5h1M15 8.5h1M9 12h1M13 12h1M17 12h1M7 15.5h1M11 15.5h1M15 15.5h1'),
  'transition-apply-all': draw(
    'M7 8h13a1 1 0 0 1 1 1v10a1 1 0 0 1-1 1H7a1 1 0 0 1-1-1V9a1 1 0 0 1 1-1Z',
    'M18 4.5H4a1 1 0 0 0-1 1V16M10.5 14l2.2 2.2 4-4.4',
  ),

  'layout-comparison': draw('M1 3h22v18H1Z', 'M4 6h16M4 9.5h6.5M13.5 9.5H20M4 12h6.5v6H4ZM13.5 12H20v6h-6.5Z'),
  'layout-section': draw('M1 3h22v18H1Z', 'M4 12h11M4 15.5h7'),

  'border-all': draw('M4 4h16v16H4ZM12 4v16M4 12h16'),
  'border-none': border('', 'top', 'bottom', 'left', 'right', 'middle', 'centre', 'corners'),
  'border-outside': border('M4 4h16v16H4Z', 'middle', 'centre'),
  'border-inside': border('M12 4v16M4 12h16', 'top', 'bottom', 'left', 'right', 'corners'),
  'border-inside-horizontal': border('M4 12h16', 'top', 'bottom', 'left', 'right', 'centre', 'corners'),
  'border-inside-vertical': border('M12 4v16', 'top', 'bottom', 'left', 'right', 'middle', 'corners'),
  'border-top': border('M4 4h16', 'bottom', 'left', 'right', 'middle', 'centre', 'corners'),
  'border-bottom': border('M4 20h16', 'top', 'left', 'right', 'middle', 'centre', 'corners'),
  'border-left': border('M4 4v16', 'top', 'bottom', 'right', 'middle', 'centre', 'corners'),
  'border-right': border('M20 4v16', 'top', 'bottom', 'left', 'middle', 'centre', 'corners'),
  'border-outside-thick': border('M4 4h16v16H4ZM5.4 5.4h13.2v13.2H5.4Z', 'middle', 'centre'),
  'border-bottom-thick': border('M4 20h16M4 18.6h16', 'top', 'left', 'right', 'middle', 'centre', 'corners'),
  'border-bottom-double': border('M4 20.5h16M4 17h16', 'top', 'left', 'right', 'middle', 'centre', 'corners'),
  'border-top-bottom': border('M4 4h16M4 20h16', 'left', 'right', 'middle', 'centre', 'corners'),
  'border-top-bottom-thick': border('M4 4h16M4 20h16M4 18.6h16', 'left', 'right', 'middle', 'centre', 'corners'),
  'border-top-bottom-double': border('M4 4h16M4 20.5h16M4 17h16', 'left', 'right', 'middle', 'centre', 'corners'),

  'file-csv': file('CSV'),
  'file-excel': file('XLS'),
  'file-html': file('HTML'),
  'file-image': file('IMG'),
  'file-png': file('PNG'),
  'file-jpeg': file('JPG'),
  'file-webp': file('WEBP'),
  'file-svg': file('SVG'),
  'file-gif': file('GIF'),
  'file-markdown': file('MD'),
  'file-pdf': file('PDF'),
  'file-powerpoint': file('PPT'),
  'file-text': file('TXT'),
  'file-word': file('DOC'),
  'file-visio': file('VSD'),
} as const satisfies Record<string, DomainDrawing>

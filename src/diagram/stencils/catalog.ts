/*
 * Lists the stencils that hold shapes and turns the icon texts of stencils into paths that can be
 * drawn. An entry carries its id, group, label, default size and icon, but no masters, so a panel
 * can show it before its shapes are loaded. `stencilIconPaths` serves these entries, and
 * `pictureIconPaths` does the same for the icon stencils of another list. Both return paths in one
 * box of 28 by 28, so that the two kinds can stand side by side in one list of tiles.
 */
import { formatPathData, parsePathData, transformPath } from '../model'
import type { IconStencil } from './icon-catalog'
import type { MasterPaint } from './master-text'
import { outlinePath } from './outlines'

/**
 * The group and the id work as a pair: the group picks the module to load, and the id is then the
 * key into the `masters` of that module. An entry moved to another group therefore needs its text
 * moved as well, or the lookup finds nothing. `readMasters` counts 96 pixels to an inch, so a size
 * of 1.5 by 1.125 gives a master of 144 by 108 pixels when its own line has an empty size column.
 */
export interface StencilEntry {
  /** Stored drawings name it, so it never changes. */
  readonly id: string
  /** The module that holds the masters. */
  readonly group: 'basic' | 'diagrams' | 'decorations' | 'organization' | 'timelines'
  /**
   * Only for display: stencils are looked up by id, so a label may change without touching
   * drawings that are stored.
   */
  readonly label: string
  /** Inches, for masters that say nothing else. */
  readonly size: readonly [width: number, height: number]
  /** An outline as masters have it, in a box of 28 by 28. */
  readonly icon: string
  /**
   * With 'parts', the filled parts of a master take turns through a list of six colours; 'sheer'
   * does the same at an opacity of 0.7, so that overlapping sets show through each other.
   * `readMasters` falls back to 'own' when it gets no paint, and the parts then keep the element's
   * own fill unless a sign in the outline says otherwise.
   */
  readonly paint?: MasterPaint
}

/** All stencils in the order in which they are offered. */
export const STENCILS: readonly StencilEntry[] = [
  {
    id: 'basflo_u',
    group: 'basic',
    label: 'Basic Flowchart Shapes',
    size: [1.5, 1.125],
    icon: '~M14 7V10M9 14H6.5V20M19 14H21.5V20;rr(9,2,10,5,2.5,2.5);M14 9.5L19.5 14L14 18.5L8.5 14Z;re(2,20,9,6);re(17,20,9,6)',
  },
  {
    id: 'xfunc_u',
    group: 'basic',
    label: 'Cross-Functional Flowchart Shapes',
    size: [1, 1],
    icon: 're(2,3,24,22);^re(2,3,4,22);~M6 14H26M16 8.5H21.5V16.5;M12.5 5L16 8.5L12.5 12L9 8.5Z;re(18.5,16.5,6,5.5)',
  },
  {
    id: 'basic_u',
    group: 'basic',
    label: 'Basic Shapes',
    size: [1, 1],
    icon: 'el(8,8.5,5,5);M20 3.5L25.5 13.5H14.5Z;re(9,16,10,9)',
  },
  {
    id: 'arrows_u',
    group: 'diagrams',
    label: 'Arrow Shapes',
    size: [1.5, 1],
    icon: 'M3 5H14V2L21 8L14 14V11H3Z;^M25 17H14V14L7 20L14 26V23H25Z',
  },
  {
    id: 'ba_dec_cal_u',
    group: 'diagrams',
    label: 'Callouts',
    size: [1.5, 1],
    icon: 'M3 4H25V18H13L8 24V18H3Z;~M7 8.5H21M7 13H17',
  },
  {
    id: 'ba_dec_ban_u',
    group: 'decorations',
    label: 'Banners',
    size: [3, 0.75],
    icon: 'M1 11H8V22H1L4 16.5ZM20 11H27L24 16.5L27 22H20Z;^re(5,6,18,11)',
  },
  {
    id: 'block_u',
    group: 'decorations',
    label: 'Blocks',
    size: [1, 1],
    icon: 're(3,3,10,10);^el(20,8,5,5);M8 15L13 25H3Z;M15 18H20V15L26 20L20 25V22H15Z',
  },
  {
    id: 'block3_u',
    group: 'decorations',
    label: 'Blocks Raised',
    size: [1, 1],
    icon: 'M3 9L9 3H25L19 9Z;^M19 9L25 3V19L19 25Z;re(3,9,16,16)',
  },
  {
    id: 'ba_grp_u',
    group: 'diagrams',
    label: 'Graphs and Math Shapes',
    size: [1, 1],
    icon: 're(4,16,5,8);re(11.5,10,5,14);^re(19,4,5,20);~M2 24.5H26',
    paint: 'parts',
  },
  {
    id: 'process_u',
    group: 'diagrams',
    label: 'Process Steps',
    size: [1.5, 0.75],
    icon: 'M2 8H8L11.5 14L8 20H2Z;M11 8H16L19.5 14L16 20H11L14.5 14Z;^M19 8H23L26.5 14L23 20H19L22.5 14Z',
    paint: 'parts',
  },
  {
    id: 'cyclediag_u',
    group: 'diagrams',
    label: 'Cycle Diagram Shapes',
    size: [2, 2],
    icon: 'el(14,14,11,11)ho(14,14,6,6);^M14 3A11 11 0 0 1 25 14H20A6 6 0 0 0 14 8Z;~M14 20V25M3 14H8',
    paint: 'parts',
  },
  {
    id: 'pyramid_shapes_u',
    group: 'diagrams',
    label: 'Pyramid Shapes',
    size: [2, 1.8],
    icon: 'M14 2.5L18 10.5H10Z;M9.5 12H18.5L21.5 18H6.5Z;^M6 19.5H22L25 25.5H3Z',
    paint: 'parts',
  },
  {
    id: 'matrixdiagramshapes_u',
    group: 'diagrams',
    label: 'Matrix Diagram Shapes',
    size: [3, 3],
    icon: 're(3,3,10,10);re(15,3,10,10);re(3,15,10,10);^re(15,15,10,10)',
    paint: 'parts',
  },
  {
    id: 'venndiag_u',
    group: 'diagrams',
    label: 'Venn Diagram Shapes',
    size: [2.8, 2],
    icon: 'el(10,14,7.5,7.5);el(18,14,7.5,7.5);~el(10,14,7.5,7.5)',
    paint: 'sheer',
  },
  {
    id: 'business_frameworks_u',
    group: 'diagrams',
    label: 'Business Frameworks',
    size: [4, 3],
    icon: 're(3,3,22,6);re(3,11,6.5,14);^re(10.8,11,6.5,14);re(18.5,11,6.5,14)',
    paint: 'parts',
  },
  {
    id: 'basicorgchart_initials_u',
    group: 'organization',
    label: 'Basic Organization Chart',
    size: [2, 0.75],
    icon: 'rr(2,7.5,24,13,2,2);^el(8,14,3.5,3.5);~M14 12H23M14 16H20',
  },
  {
    id: 'basicorgchart_u',
    group: 'organization',
    label: 'Basic Organization Chart (Legacy)',
    size: [1.5, 0.75],
    icon: '~M14 9V14M7 19V14H21V19;re(9,3,10,6);re(2,19,10,6);re(16,19,10,6)',
  },
  {
    id: 'badgeorgchart_initials_u',
    group: 'organization',
    label: 'Badge Organization Chart',
    size: [1.25, 1.75],
    icon: 'rr(6,2.5,16,23,2,2);^el(14,11.5,3.5,3.5);~M11.5 5.5H16.5M10 18.5H18M10 21.5H18',
  },
  {
    id: 'pinboardorgchart_initials_u',
    group: 'organization',
    label: 'Pinboard Organization Chart',
    size: [1.5, 1.25],
    icon: 're(3,6,22,18);^el(14,6,2.5,2.5);~M7 13H21M7 18H17',
  },
  {
    id: 'medalorgchart_initials_u',
    group: 'organization',
    label: 'Medal Organization Chart',
    size: [1.25, 1.75],
    icon: 'M10 14L7 25L11.5 23L14 26V15ZM18 14L21 25L16.5 23L14 26V15Z;^el(14,10,7.5,7.5)',
  },
  {
    id: 'rolloutorgchart_initials_u',
    group: 'organization',
    label: 'Rollout Organization Chart',
    size: [2, 0.9],
    icon: 're(4,8,20,12);^rr(2,6,4,16,2,2)rr(22,6,4,16,2,2);~M9 12H19M9 16H16',
  },
  {
    id: 'timelinebutton_u',
    group: 'timelines',
    label: 'Button Timeline',
    size: [0.8, 0.8],
    icon: 'rr(2,12.5,24,3,1.5,1.5);el(8,14,4,4);^el(20,14,4,4)',
  },
  {
    id: 'timelinecards_u',
    group: 'timelines',
    label: 'Card Timeline 1',
    size: [1.6, 1.4],
    icon: 're(3,5,10,18);re(15,5,10,18);^re(3,5,10,5)re(15,5,10,5)',
  },
  {
    id: 'timelinecards2_u',
    group: 'timelines',
    label: 'Card Timeline 2',
    size: [1.6, 2],
    icon: '~M2 21H26M7.5 14V21M20.5 14V21;re(3,3,9,11);^re(16,3,9,11)',
  },
  {
    id: 'timelinecircular_u',
    group: 'timelines',
    label: 'Circular Timeline',
    size: [1.2, 1.2],
    icon: 'el(14,14,11,11)ho(14,14,7,7);^M14 3A11 11 0 1 1 3 14H7A7 7 0 1 0 14 7Z',
  },
  {
    id: 'timelineleaves_u',
    group: 'timelines',
    label: 'Tree Timeline',
    size: [1.4, 1],
    icon: '~M14 26V6;M14 14C14 8 19 4 25 4C25 10 20 14 14 14Z;^M14 21C14 15 9 11 3 11C3 17 8 21 14 21Z',
  },
  {
    id: 'timelineparallel_u',
    group: 'timelines',
    label: 'Parallel Timeline',
    size: [3, 0.5],
    icon: 'M6 5H26L22 11.5H2Z;^M6 16.5H26L22 23H2Z',
  },
  {
    id: 'timelinerings_u',
    group: 'timelines',
    label: 'Ring Timeline',
    size: [1.2, 1.2],
    icon: '~M13.5 14H14.5;el(8,14,5.5,5.5)ho(8,14,3,3);^el(20,14,5.5,5.5)ho(20,14,3,3)',
  },
  {
    id: 'timelinetriangle_u',
    group: 'timelines',
    label: 'Triangle Timeline',
    size: [1, 0.9],
    icon: '~M2 14H26;M8 4L14 14H2Z;^M14 14H26L20 24Z',
  },
  {
    id: 'smarttimeline_u',
    group: 'timelines',
    label: 'Smart Timeline',
    size: [9, 2.5],
    icon: '~M7 12V6M14 16V22M21 12V6;re(2,12,24,4);^re(2,12,12,4)',
  },
]

/** A part of a stencil's picture, in a box of 28 by 28. */
export interface StencilIconPath {
  /**
   * Plain path data, with shorthand such as `re(...)` or `el(...)` already written out and, for
   * pictures of 24 by 24, the scaling by 28 / 24 already applied: a point at 12 lands on 14, the
   * middle of the box.
   */
  readonly d: string
  /** A line alone, a part on white, or one in full colour. */
  readonly paint: 'line' | 'plain' | 'full'
}

/** Pictures are drawn in a smaller box. */
export const pictureIconPaths = ({ icon }: IconStencil): readonly StencilIconPath[] => [
  { d: formatPathData(transformPath(parsePathData(icon), [28 / 24, 0, 0, 28 / 24, 0, 0])), paint: 'full' },
]

/**
 * Each section between semicolons becomes a path of its own, in the order of the text. `basflo_u`
 * gives five: one line and four plain parts. The order matters where parts overlap: `venndiag_u`
 * repeats its first circle as a line at the end, so that its edge comes after the second circle
 * that covers it. A hole has to stay in the section of its shape, as in
 * `el(14,14,11,11)ho(14,14,6,6)`, because a semicolon between them would make it a separate path.
 */
export const stencilIconPaths = ({ icon }: StencilEntry): readonly StencilIconPath[] =>
  icon.split(';').map((section) => {
    // Only the first character of a section counts, and it is undefined when the section starts
    // with a shape. Icons know just these two signs; "=", "+" and "-", which the outlines of
    // masters may also begin with, are not taken off here.
    const sign = /^[~^]/.exec(section)?.[0]
    // A section without a sign is a part on white, so the common case needs no mark in the icon
    // text.
    const paint = sign === '~' ? 'line' : sign === '^' ? 'full' : 'plain'
    // The sign has to go before the text is read as an outline, since it is no part of the path.
    // "^re(2,3,4,22)" is cut to "re(2,3,4,22)" and painted 'full'; "re(2,3,24,22)" is cut at 0 and
    // so stays whole.
    return { d: outlinePath(section.slice(sign ? 1 : 0)), paint }
  })

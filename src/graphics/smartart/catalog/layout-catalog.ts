/** A layout that people can choose, and the outline that a new diagram of it starts with. */
export interface SmartArtLayoutCatalog {
  /** The last part of `uniqueId`. */
  readonly familyId: string
  /**
   * Built by `toEntry` as `BUILT_IN_DIAGRAMS`, then the version, `/layout/` and `familyId`, so the
   * `default` row ends in `2005/8/layout/default`. It never carries a `#` revision, so strip that
   * from an id before comparing it with this field.
   */
  readonly uniqueId: string
  /**
   * Text for people, not a key. Two entries share `Picture Accent List` (`hList2` and
   * `PictureAccentList`), and some names differ from their family, as `Numbered Card List` does
   * for `NumberedTitleCardList`. `smartArtLayoutEntry` does not search this field.
   */
  readonly name: string
  /** The first is the layout's main category. Lower priorities come first within a category. */
  readonly categories: readonly { readonly category: SmartArtCategory; readonly priority: number }[]
  /** "flat" has `groups` items, "grouped" the same with `children` details each, "hub" one item with `children`. */
  readonly sample: { readonly shape: SampleShape; readonly groups: number; readonly children: number }
}

/**
 * The first letter of a row's outline code picks one of these: `f`, `h` or `g`. A new shape needs
 * a letter in the table inside `toEntry` as well as a member here, and a decision there on what
 * the numbers after the letter mean.
 */
export type SampleShape = 'flat' | 'hub' | 'grouped'

/**
 * `as const` keeps each string as a literal type, which `SmartArtCategory` is derived from;
 * without it that type would widen to plain `string`. It also makes the array readonly to the
 * compiler, though the array is not frozen at run time.
 */
export const DRAWINGML_SMARTART_CATEGORIES = [
  'list',
  'process',
  'cycle',
  'hierarchy',
  'relationship',
  'matrix',
  'pyramid',
  'picture',
  'timeline',
  'meettheteam',
  'textcard',
] as const

/**
 * Indexing the tuple type with `number` gives the union of its strings, so adding a category to
 * the array extends this type too. The rows below hold categories inside plain strings, so the
 * compiler does not check their spelling against this union.
 */
export type SmartArtCategory = (typeof DRAWINGML_SMARTART_CATEGORIES)[number]

/** How documents name the built-in definitions of diagrams. */
export const BUILT_IN_DIAGRAMS = 'urn:microsoft.com/office/officeart/'

/** Family, name, categories with priorities, sample outline, and the year and month of the layout's name. */
type Row = readonly [family: string, name: string, categories: string, sample: string, version?: string]

/**
 * Each row is packed text that `toEntry` unpacks, so the separators matter: a comma and one space
 * between categories, one space before a priority, and `x` between the two outline numbers. The
 * main category must stand first. Rows do not follow priority order: `PieProcess` with process
 * 4600 comes before `process1` with process 1000, so a list for one category has to be sorted.
 * Priorities can also tie, as list 20000 does for `process4` and `VerticalCurvedList`. Families
 * must differ by more than letter case, because lookups ignore it.
 */
const ROWS: readonly Row[] = [
  ['default', 'Basic Block List', 'list 400', 'f5'],
  ['AlternatingHexagons', 'Alternating Hexagons', 'list 1500', 'g3x1', '2008'],
  ['pList1', 'Picture Caption List', 'list 2000, picture 2500', 'f4'],
  ['LinedList', 'Lined List', 'list 2500, hierarchy 8000', 'h3', '2008'],
  ['vList2', 'Vertical Bullet List', 'list 3000', 'g2x1'],
  ['list1', 'Vertical Box List', 'list 4000', 'f3'],
  ['hList1', 'Horizontal Bullet List', 'list 5000', 'g3x2'],
  ['SquareAccentList', 'Square Accent List', 'list 5500', 'g2x3', '2008'],
  ['hList2', 'Picture Accent List', 'list 6000, relationship 16000, picture 29000', 'g3x2'],
  ['bList2', 'Bending Picture Accent List', 'list 7000, picture 28000', 'f3'],
  ['hList9', 'Stacked List', 'list 8000', 'g2x2'],
  ['VerticalActionList', 'Vertical Action List', 'list 8200', 'g5x1', '2024'],
  ['IncreasingCircleProcess', 'Increasing Circle Process', 'process 4300, list 8300', 'g3x1', '2008'],
  ['PieProcess', 'Pie Process', 'process 4600, list 8600', 'g3x1', '2009/3'],
  ['hProcess7', 'Detailed Process', 'list 9000, process 21000', 'g3x1'],
  ['lProcess2', 'Grouped List', 'list 10000, relationship 13000', 'g3x2'],
  ['pList2', 'Horizontal Picture List', 'list 11000, picture 24000', 'f3'],
  ['hList7', 'Continuous Picture List', 'list 12000, relationship 14000, process 20000, picture 25000', 'f3'],
  ['PictureStrips', 'Picture Strips', 'list 12500, picture 13000', 'f3', '2008'],
  ['vList4', 'Vertical Picture List', 'list 13000, picture 26000', 'g3x2'],
  ['AlternatingPictureBlocks', 'Alternating Picture Blocks', 'list 13500, picture 15000', 'f3', '2008'],
  ['vList3', 'Vertical Picture Accent List', 'list 14000, picture 27000', 'f3'],
  ['PictureAccentList', 'Picture Accent List', 'picture 14000, list 14500', 'h2', '2008'],
  ['vList5', 'Vertical Block List', 'list 15000', 'g3x2'],
  ['chevron2', 'Vertical Chevron List', 'process 12000, list 16000', 'g3x2'],
  ['VerticalAccentList', 'Vertical Accent List', 'list 16500', 'g3x1', '2008'],
  ['vList6', 'Vertical Arrow List', 'list 17000, process 22000', 'g2x2'],
  ['hList6', 'Trapezoid List', 'list 18000', 'g3x2'],
  ['BlockDescendingList', 'Block Descending List', 'list 18500', 'g3x2', '2009/3'],
  ['IconCircleLabelList', 'Icon Circle Label List', 'picture 8500, list 18500', 'f3', '2024'],
  ['hList3', 'Table List', 'list 19000', 'h3'],
  ['process4', 'Segmented Process', 'process 16000, list 20000', 'g3x2'],
  ['VerticalCurvedList', 'Vertical Curved List', 'list 20000', 'f3', '2008'],
  ['pyramid2', 'Pyramid List', 'pyramid 3000, list 21000', 'f3'],
  ['target3', 'Target List', 'relationship 11000, list 22000', 'g3x2'],
  ['hierarchy3', 'Hierarchy List', 'hierarchy 7000, relationship 15000, list 23000', 'g2x2'],
  ['VerticalCircleList', 'Vertical Circle List', 'list 23500', 'g2x2', '2008'],
  ['hierarchy4', 'Table Hierarchy', 'hierarchy 4000, relationship 10000, list 24000', 'g3x2'],
  ['process1', 'Basic Process', 'process 1000', 'f3'],
  ['StepUpProcess', 'Step Up Process', 'process 1300', 'f3', '2009/3'],
  ['StepDownProcess', 'Step Down Process', 'process 1600', 'g3x1'],
  ['NumberedLinearArrowProcess', 'Numbered Linear Arrow Process', 'process 1700', 'f3', '2024'],
  ['process3', 'Accent Process', 'process 2000', 'g3x1'],
  ['hProcess10', 'Picture Accent Process', 'process 3000, picture 30000', 'g3x2'],
  ['hProcess4', 'Alternating Flow', 'process 4000', 'g3x2'],
  ['hProcess9', 'Continuous Block Process', 'process 5000', 'f3'],
  ['IncreasingArrowsProcess', 'Increasing Arrows Process', 'process 5500', 'g3x1', '2009/3'],
  ['hProcess3', 'Continuous Arrow Process', 'process 6000', 'f3'],
  ['hProcess6', 'Process Arrows', 'process 7000', 'g3x2'],
  ['BulletTimeline', 'Bullet Timeline', 'timeline 100, process 7450', 'g5x1', '2024'],
  ['BulletTimelineInverted', 'Bullet Timeline Inverted', 'timeline 101, process 7451', 'g5x1', '2024'],
  ['CircleAccentTimeline', 'Circle Accent Timeline', 'timeline 104, process 7500', 'g2x2', '2008'],
  ['hProcess11', 'Basic Timeline', 'timeline 103, process 8000', 'f3'],
  ['chevron1', 'Basic Chevron Process', 'process 9000', 'f3'],
  ['hChevron3', 'Closed Chevron Process', 'process 10000', 'f3'],
  ['lProcess3', 'Chevron List', 'process 11000', 'g3x2'],
  ['SubStepProcess', 'Sub Step Process', 'process 12250', 'h2', '2009/3'],
  ['PhasedProcess', 'Phased Process', 'process 12500', 'g3x2', '2009/3'],
  ['RandomtoResultProcess', 'Random to Result Process', 'process 12750', 'g2x1', '2009/3'],
  ['process2', 'Vertical Process', 'process 13000', 'f3'],
  ['vProcess5', 'Staggered Process', 'process 14000', 'f3'],
  ['lProcess1', 'Process List', 'process 15000', 'g2x2'],
  ['CircleArrowProcess', 'Circle Arrow Process', 'cycle 16000, process 16500', 'f3', '2009'],
  ['process5', 'Basic Bending Process', 'process 17000', 'f5'],
  ['bProcess3', 'Repeating Bending Process', 'process 18000', 'f5'],
  ['bProcess4', 'Vertical Bending Process', 'process 19000', 'f9'],
  ['AscendingPictureAccentProcess', 'Ascending Picture Accent Process', 'picture 16000, process 22500', 'f2', '2008'],
  ['arrow2', 'Upward Arrow', 'process 23000', 'f3'],
  ['DescendingProcess', 'Descending Process', 'process 23500', 'f5', '2009/3'],
  ['bProcess2', 'Circular Bending Process', 'process 24000', 'f9'],
  ['equation1', 'Equation', 'relationship 17000, process 25000', 'f3'],
  ['equation2', 'Vertical Equation', 'relationship 18000, process 26000', 'f3'],
  ['funnel1', 'Funnel', 'relationship 2000, process 27000', 'f4'],
  ['gear1', 'Gear', 'relationship 3000, cycle 14000, process 28000', 'f3'],
  ['arrow6', 'Arrow Ribbon', 'relationship 4000, process 29000', 'f2'],
  ['arrow4', 'Opposing Arrows', 'relationship 8000, process 30000', 'f2'],
  ['arrow5', 'Converging Arrows', 'relationship 6000, process 31000', 'f2'],
  ['arrow1', 'Diverging Arrows', 'relationship 7000, process 32000', 'f2'],
  ['cycle2', 'Basic Cycle', 'cycle 1000', 'f5'],
  ['cycle1', 'Text Cycle', 'cycle 2000', 'f5'],
  ['cycle5', 'Block Cycle', 'cycle 3000', 'f5'],
  ['cycle6', 'Nondirectional Cycle', 'cycle 4000, relationship 24000', 'f5'],
  ['cycle3', 'Continuous Cycle', 'cycle 5000', 'f5'],
  ['cycle7', 'Multidirectional Cycle', 'cycle 6000', 'f3'],
  ['cycle8', 'Segmented Cycle', 'cycle 7000', 'f3'],
  ['chart3', 'Basic Pie', 'cycle 8000, relationship 27000', 'f3'],
  ['radial6', 'Radial Cycle', 'cycle 9000, relationship 21000', 'h4'],
  ['radial1', 'Basic Radial', 'cycle 10000, relationship 22000', 'h4'],
  ['radial5', 'Diverging Radial', 'cycle 11000, relationship 23000', 'h4'],
  ['radial3', 'Radial Venn', 'cycle 12000, relationship 31000', 'h4'],
  ['cycle4', 'Cycle Matrix', 'matrix 4000, cycle 13000, relationship 26000', 'g4x1'],
  ['RadialCluster', 'Radial Cluster', 'cycle 15000, relationship 19500', 'h3', '2008'],
  ['orgChart1', 'Organization Chart', 'hierarchy 1000', 'h4'],
  ['NameandTitleOrganizationalChart', 'Name and Title Organizational Chart', 'hierarchy 1250', 'h4', '2008'],
  ['HalfCircleOrganizationChart', 'Half Circle Organization Chart', 'hierarchy 1500', 'h4', '2008'],
  ['CirclePictureHierarchy', 'Circle Picture Hierarchy', 'hierarchy 1750, picture 23000', 'g3x2', '2009'],
  ['hierarchy1', 'Hierarchy', 'hierarchy 2000', 'g3x2'],
  ['hierarchy6', 'Labeled Hierarchy', 'hierarchy 3000', 'g3x2'],
  ['HorizontalOrganizationChart', 'Horizontal Organization Chart', 'hierarchy 4300', 'h4', '2009/3'],
  ['HorizontalMultiLevelHierarchy', 'Horizontal Multi-Level Hierarchy', 'hierarchy 4600', 'h3', '2008'],
  ['hierarchy2', 'Horizontal Hierarchy', 'hierarchy 5000', 'g3x2'],
  ['hierarchy5', 'Horizontal Labeled Hierarchy', 'hierarchy 6000', 'g3x2'],
  ['balance1', 'Balance', 'relationship 1000', 'g2x3'],
  ['CircleRelationship', 'Circle Relationship', 'relationship 1500', 'h2', '2009/3'],
  ['HexagonCluster', 'Hexagon Cluster', 'relationship 3200, picture 21000', 'f3', '2008'],
  ['OpposingIdeas', 'Opposing Ideas', 'relationship 3400', 'g2x1', '2009/3'],
  ['PlusandMinus', 'Plus and Minus', 'relationship 3600', 'f2', '2009/3'],
  ['ReverseList', 'Reverse List', 'relationship 3800', 'f2', '2009'],
  ['arrow3', 'Counterbalance Arrows', 'relationship 5000', 'f2'],
  ['pyramid4', 'Segmented Pyramid', 'pyramid 4000, relationship 9000', 'f4'],
  ['target2', 'Nested Target', 'relationship 12000', 'g3x2'],
  ['radial4', 'Converging Radial', 'relationship 19000', 'h3'],
  ['radial2', 'Radial List', 'relationship 20000', 'g3x2'],
  ['target1', 'Basic Target', 'relationship 25000', 'f3'],
  ['venn1', 'Basic Venn', 'relationship 28000', 'f3'],
  ['venn3', 'Linear Venn', 'relationship 29000', 'f4'],
  ['venn2', 'Stacked Venn', 'relationship 30000', 'f4'],
  ['matrix3', 'Basic Matrix', 'matrix 1000', 'f4'],
  ['matrix1', 'Titled Matrix', 'matrix 2000', 'h4'],
  ['matrix2', 'Grid Matrix', 'matrix 3000', 'f4'],
  ['pyramid1', 'Basic Pyramid', 'pyramid 1000', 'f3'],
  ['pyramid3', 'Inverted Pyramid', 'pyramid 2000', 'f3'],
  ['AccentedPicture', 'Accented Picture', 'picture 1000', 'f4', '2008'],
  ['CircularPictureCallout', 'Circular Picture Callout', 'picture 2000', 'f4', '2008'],
  ['SnapshotPictureList', 'Snapshot Picture List', 'picture 3000', 'h1', '2009/3'],
  ['SpiralPicture', 'Spiral Picture', 'picture 4000', 'f5', '2009/3'],
  ['CaptionedPictures', 'Captioned Pictures', 'picture 5000', 'g3x1', '2008'],
  ['BendingPictureCaption', 'Bending Picture Caption', 'picture 6000', 'f2', '2008'],
  ['BendingPictureSemiTransparentText', 'Bending Picture Semi-Transparent Text', 'picture 7000', 'f3', '2008'],
  ['BendingPictureBlocks', 'Bending Picture Blocks', 'picture 8000', 'f3', '2008'],
  ['BendingPictureCaptionList', 'Bending Picture Caption List', 'picture 9000', 'f3', '2008'],
  ['TitledPictureBlocks', 'Titled Picture Blocks', 'picture 10000', 'g3x1', '2008'],
  ['PictureGrid', 'Picture Grid', 'picture 11000', 'f4', '2008'],
  ['PictureAccentBlocks', 'Picture Accent Blocks', 'picture 12000', 'f3', '2008'],
  ['AlternatingPictureCircles', 'Alternating Picture Circles', 'picture 17000', 'f3', '2008'],
  ['TitlePictureLineup', 'Title Picture Lineup', 'picture 18000', 'g3x1', '2008'],
  ['PictureLineup', 'Picture Lineup', 'picture 19000', 'f3', '2008'],
  ['FramedTextPicture', 'Framed Text Picture', 'picture 20000', 'f1', '2009/3'],
  ['BubblePictureList', 'Bubble Picture List', 'picture 22000', 'f3', '2008'],
  ['AlternatingCircleProcess', 'Alternating Circle Process', 'timeline 102', 'g5x1', '2024'],
  ['NumberedDotsHorizontal', 'Numbered Dots Horizontal', 'timeline 105', 'g5x1', '2026'],
  ['NumberedDotsVertical', 'Numbered Dots Vertical', 'timeline 106', 'g5x1', '2026'],
  ['SmallDotsHorizontal', 'Small Dots Horizontal', 'timeline 107', 'g4x1', '2026'],
  ['SmallDotsVertical', 'Small Dots Vertical', 'timeline 108', 'g4x1', '2026'],
  ['MeetTheTeam', 'Meet the Team', 'meettheteam 100', 'g4x1', '2024'],
  ['MeetTheTeamCard', 'Meet the Team Card', 'meettheteam 101', 'g4x1', '2024'],
  ['MeetTheTeamCardVertical', 'Meet the Team Card Vertical', 'meettheteam 102', 'g4x1', '2024'],
  ['MeetTheTeamOval', 'Meet the Team Oval', 'meettheteam 103', 'g4x1', '2024'],
  ['TextCardSideLineNumbered', 'Text Card Side Line Numbered', 'textcard 100', 'g3x1', '2026'],
  ['TextCardSideLineIcon', 'Text Card Side Line Icon', 'textcard 101', 'g3x1', '2026'],
  ['TextCardSideLineQuote', 'Text Card Side Line Quote', 'textcard 102', 'g3x1', '2026'],
  ['TextCardSideLineWideImage', 'Text Card Side Line Wide Image', 'textcard 103', 'g3x1', '2026'],
  ['TextCardShortLine', 'Text Card Short Line', 'textcard 104', 'g3x1', '2026'],
  ['TextCardShortLineNumber', 'Text Card Short Line Number', 'textcard 105', 'g3x1', '2026'],
  ['TextCardShortLineQuote', 'Text Card Short Line Quote', 'textcard 106', 'g3x1', '2026'],
  ['TextCardShortLineWide', 'Text Card Short Line Wide', 'textcard 107', 'g3x1', '2026'],
  ['HorizontalActionList', 'Horizontal Action List', 'textcard 200', 'g3x1', '2024'],
  ['NumberedTitleCardList', 'Numbered Card List', 'textcard 201', 'f3', '2024'],
  ['NumberedTitleList', 'Numbered Title List', 'textcard 202', 'f3', '2024'],
]

/**
 * Unpacks one row into an entry. A row with no fifth item gets the version `2005/8`. The version
 * goes into the id exactly as written, so `2008` gives `2008/layout/` with no month, while
 * `2009/3` gives `2009/3/layout/`. Nothing is validated here: a malformed row yields a malformed
 * entry instead of an error.
 */
function toEntry([familyId, name, categories, outline, version = '2005/8']: Row): SmartArtLayoutCatalog {
  // Drops the shape letter and reads the numbers: `g3x2` becomes `3x2` and then 3 and 2, while
  // `f5` gives 5 and leaves `children` at 0. A number must follow the letter, since a bare `f`
  // would leave an empty string, which `Number` turns into 0 groups. `Number` can be passed
  // straight to `map` because it ignores the index that `map` also supplies.
  const [groups = 1, children = 0] = outline.slice(1).split('x').map(Number)
  // The cast tells the compiler that the letter is one of the three, so a mistyped letter is not
  // caught at build time. It would make `shape` undefined, and the entry would then take the
  // branch for shapes other than `hub`.
  const shape = ({ f: 'flat', h: 'hub', g: 'grouped' } as const)[outline[0] as 'f' | 'h' | 'g']
  // The freeze is shallow: the entry's own fields cannot be reassigned, but `categories` and
  // `sample` are protected only by their readonly types. For a hub, the single number in the code
  // counts the details and not the items, so `h4` is read as `groups` 4 and stored as `groups` 1
  // with `children` 4.
  return Object.freeze({
    familyId,
    uniqueId: `${BUILT_IN_DIAGRAMS}${version}/layout/${familyId}`,
    name,
    categories: categories.split(', ').map((one) => {
      // For `LinedList`, `list 2500, hierarchy 8000` becomes two pairs in the same order, which
      // keeps the main category first. The priority is converted to a number so that comparisons
      // are numeric; as text, `10000` would sort before `2500`.
      const [category, priority] = one.split(' ') as [SmartArtCategory, string]
      return { category, priority: Number(priority) }
    }),
    sample: shape === 'hub' ? { shape, groups: 1, children: groups } : { shape, groups, children },
  })
}

/**
 * Built once when the module loads, in the order of the rows. It must stay below `ROWS` and
 * `BUILT_IN_DIAGRAMS`, because `toEntry` runs here at once and a `const` cannot be read before its
 * declaration has run. Freezing the array stops callers from sorting it in place, so they need to
 * copy it first.
 */
export const DRAWINGML_SMARTART_CATALOG: readonly SmartArtLayoutCatalog[] = Object.freeze(ROWS.map(toEntry))

/**
 * Maps the lowercased family to the same entry objects that the catalog holds. The version is not
 * part of the key, so two rows with one family and different years would collide, and the later
 * row would replace the earlier one.
 */
const byFamily = new Map(DRAWINGML_SMARTART_CATALOG.map((entry) => [entry.familyId.toLowerCase(), entry]))

/** The entry of a layout, by its family or its whole name in any case. */
export function smartArtLayoutEntry(id: string | undefined): SmartArtLayoutCatalog | undefined {
  // An id ending in `/layout/hList1#3` loses `#3`, is cut to its last segment and is looked up as
  // `hlist1`. The helper returns the whole id without its revision, so the split is still needed.
  // A bare family has no slash and passes through whole. The prefix and year are not compared, so
  // an id with another year still finds the family's entry. The `!` holds because `split` with
  // this separator returns at least one piece. An undefined id becomes an empty key, which matches
  // no row, so the result is undefined.
  return byFamily.get(drawingmlDiagramLayoutFamilyId(id).split('/').at(-1)!.toLowerCase())
}

/** A layout's name without the number of its revision. */
export const drawingmlDiagramLayoutFamilyId = (uniqueId: string | undefined) => (uniqueId ?? '').replace(/#\d+$/, '')

/**
 * Outlines of the shapes that people draw by name, in a box from 0 to 100 on both axes that the renderer stretches.
 * They run from 1 to 99, so that a line isn't cut at the edge; a hole is an inner subpath in the other direction. An
 * open line that must not be filled goes back the way it came.
 */

const RECTANGLE = 'M 1 1 H 99 V 99 H 1 Z'
/**
 * Two half turns of radius 49, down to (50, 99) and back up, because SVG leaves out an arc that
 * ends where it starts. The sweep flag of 1 makes them run clockwise. `donut` counts on that: its
 * inner arcs carry a 0 there, run against this outline and so leave a hole.
 */
const CIRCLE = 'M 50 1 A 49 49 0 1 1 50 99 A 49 49 0 1 1 50 1 Z'
/**
 * Each eye is 10 wide and 14 high, about (34, 40) and (66, 40). They run the same way as `CIRCLE`,
 * so they are no holes in the faces that use them and show by their line.
 */
const EYES = 'M 34 33 A 5 7 0 1 1 34 47 A 5 7 0 1 1 34 33 Z M 66 33 A 5 7 0 1 1 66 47 A 5 7 0 1 1 66 33 Z'
/**
 * Control points such as -4 and 108 lie outside the box, but a Bézier curve leans towards them
 * without getting there: the left bulge stops near x = 3 and the right one just short of 100.
 * Moving a control point further out could push the curve over the edge.
 */
const CLOUD =
  'M 24 84 C 6 86 -4 64 9 52 C 0 36 14 20 30 25 C 36 6 62 4 68 21 C 86 14 101 32 92 48 C 108 60 98 84 78 80 C 68 94 34 96 24 84 Z'
/**
 * Separate strokes that enclose no area, so a fill adds nothing to them. They keep clear of the
 * disc of `sun`, whose radius is 23: the straight ones come within 36 of the middle, the slanted
 * ones within about 35.
 */
const RAYS =
  'M 50 1 V 14 M 50 86 V 99 M 1 50 H 14 M 86 50 H 99 M 15 15 L 25 25 M 75 75 L 85 85 M 85 15 L 75 25 M 25 75 L 15 85'

/**
 * A key may hold several names for one outline, parted by a single space, and `PATHS` takes them
 * apart; so no name may contain a space itself. `frame` shows how a hole is made: its outer square
 * goes right first, its inner one down first. `leftParenthesis` shows an open line: it runs from
 * (80, 1) to (80, 99) and back through the same points.
 */
const OUTLINES: Readonly<Record<string, string>> = {
  'ellipse flowChartConnector': CIRCLE,
  flowChartTerminator:
    'M 25 1 H 75 A 24 49 0 0 1 99 50 A 24 49 0 0 1 75 99 H 25 A 24 49 0 0 1 1 50 A 24 49 0 0 1 25 1 Z',
  'diamond flowChartDecision': 'M 50 1 L 99 50 L 50 99 L 1 50 Z',
  triangle: 'M 50 1 L 99 99 H 1 Z',
  rightTriangle: 'M 1 1 L 99 99 H 1 Z',
  'parallelogram flowChartData': 'M 21 1 H 99 L 79 99 H 1 Z',
  trapezoid: 'M 21 1 H 79 L 99 99 H 1 Z',
  pentagon: 'M 50 1 L 99 38 L 80 99 H 20 L 1 38 Z',
  'hexagon flowChartPreparation': 'M 25 1 H 75 L 99 50 L 75 99 H 25 L 1 50 Z',
  octagon: 'M 30 1 H 70 L 99 30 V 70 L 70 99 H 30 L 1 70 V 30 Z',
  plus: 'M 35 1 H 65 V 35 H 99 V 65 H 65 V 99 H 35 V 65 H 1 V 35 H 35 Z',
  star5: 'M 50 1 L 61 35 L 98 35 L 68 57 L 79 94 L 50 72 L 21 94 L 32 57 L 2 35 L 39 35 Z',
  star4: 'M 50 1 L 62 38 L 99 50 L 62 62 L 50 99 L 38 62 L 1 50 L 38 38 Z',
  star6: 'M 50 1 L 64 26 L 93 26 L 78 50 L 93 74 L 64 74 L 50 99 L 36 74 L 7 74 L 22 50 L 7 26 L 36 26 Z',
  'starburst gear':
    'M 50 1 L 58 14 L 72 5 L 74 20 L 90 19 L 86 34 L 99 42 L 88 52 L 98 64 L 84 68 L 86 83 L 71 82 L 66 97 L 54 88 L 42 98 L 36 84 L 21 88 L 22 73 L 6 70 L 14 57 L 1 47 L 14 40 L 7 25 L 23 25 L 23 10 L 37 16 Z',
  heart:
    'M 50 100 C 20 76 1 58 1 32 C 1 12 16 1 29 1 C 39 1 46 7 50 17 C 54 7 61 1 71 1 C 84 1 99 12 99 32 C 99 58 80 76 50 100 Z',
  semicircle: 'M 1 99 A 49 98 0 0 1 99 99 Z',
  teardrop: 'M 50 1 C 84 18 99 43 92 68 C 84 95 50 105 24 91 C -2 77 -7 43 12 20 C 23 8 35 3 50 1 Z',
  pointedOval: 'M 1 50 C 22 14 38 1 50 1 C 62 1 78 14 99 50 C 78 86 62 99 50 99 C 38 99 22 86 1 50 Z',
  cone: 'M 50 1 L 99 85 C 99 94 77 99 50 99 C 23 99 1 94 1 85 Z M 1 85 C 1 76 23 71 50 71 C 77 71 99 76 99 85',
  invertedCone: 'M 50 99 L 1 15 C 1 6 23 1 50 1 C 77 1 99 6 99 15 Z M 1 15 C 1 24 23 29 50 29 C 77 29 99 24 99 15',
  pyramid: 'M 50 1 L 99 99 H 1 Z M 50 1 V 99 M 1 99 L 50 68 L 99 99',
  funnel:
    'M 1 13 C 1 5 23 1 50 1 C 77 1 99 5 99 13 L 62 62 V 92 L 38 99 V 62 Z M 1 13 C 1 21 23 25 50 25 C 77 25 99 21 99 13',
  frame: 'M 1 1 H 99 V 99 H 1 Z M 22 22 V 78 H 78 V 22 Z',
  lShape: 'M 1 1 H 40 V 60 H 99 V 99 H 1 Z',
  diagonalStripe: 'M 50 1 H 99 L 1 99 V 50 Z',
  plaque: 'M 17 1 H 83 A 16 16 0 0 0 99 17 V 83 A 16 16 0 0 0 83 99 H 17 A 16 16 0 0 0 1 83 V 17 A 16 16 0 0 0 17 1 Z',
  donut: `${CIRCLE} M 50 30 A 20 20 0 1 0 50 70 A 20 20 0 1 0 50 30 Z`,
  noSymbol: `${CIRCLE} M 26 37 A 28 28 0 0 0 63 74 Z M 37 26 L 74 63 A 28 28 0 0 0 37 26 Z`,
  leftParenthesis: 'M 80 1 C 40 14 20 32 20 50 C 20 68 40 86 80 99 C 40 86 20 68 20 50 C 20 32 40 14 80 1',
  rightParenthesis: 'M 20 1 C 60 14 80 32 80 50 C 80 68 60 86 20 99 C 60 86 80 68 80 50 C 80 32 60 14 20 1',
  leftBrace:
    'M 80 1 C 58 1 50 5 50 15 V 36 C 50 45 42 50 20 50 C 42 50 50 55 50 64 V 85 C 50 95 58 99 80 99 C 58 99 50 95 50 85 V 64 C 50 55 42 50 20 50 C 42 50 50 45 50 36 V 15 C 50 5 58 1 80 1',
  rightBrace:
    'M 20 1 C 42 1 50 5 50 15 V 36 C 50 45 58 50 80 50 C 58 50 50 55 50 64 V 85 C 50 95 42 99 20 99 C 42 99 50 95 50 85 V 64 C 50 55 58 50 80 50 C 58 50 50 45 50 36 V 15 C 50 5 42 1 20 1',
  chevron: 'M 1 1 H 65 L 99 50 L 65 99 H 1 L 35 50 Z',
  rightArrow: 'M 1 25 H 60 V 1 L 99 50 L 60 99 V 75 H 1 Z',
  leftArrow: 'M 99 25 H 40 V 1 L 1 50 L 40 99 V 75 H 99 Z',
  upArrow: 'M 25 99 V 40 H 1 L 50 1 L 99 40 H 75 V 99 Z',
  downArrow: 'M 25 1 V 60 H 1 L 50 99 L 99 60 H 75 V 1 Z',
  leftRightArrow: 'M 1 50 L 30 1 V 27 H 70 V 1 L 99 50 L 70 99 V 73 H 30 V 99 Z',
  upDownArrow: 'M 50 1 L 99 30 H 73 V 70 H 99 L 50 99 L 1 70 H 27 V 30 H 1 Z',
  quadArrow:
    'M 50 1 L 68 22 H 58 V 42 H 78 V 32 L 99 50 L 78 68 V 58 H 58 V 78 H 68 L 50 99 L 32 78 H 42 V 58 H 22 V 68 L 1 50 L 22 32 V 42 H 42 V 22 H 32 Z',
  leftRightUpArrow:
    'M 50 1 L 70 27 H 59 V 64 H 75 V 50 L 99 75 L 75 99 V 86 H 25 V 99 L 1 75 L 25 50 V 64 H 41 V 27 H 30 Z',
  bentArrow: 'M 1 99 V 50 C 1 30 17 17 37 17 H 66 V 1 L 99 29 L 66 57 V 41 H 37 C 29 41 25 45 25 53 V 99 Z',
  uTurnArrow:
    'M 1 99 V 40 C 1 17 16 1 38 1 C 60 1 75 17 75 40 V 57 H 99 L 63 92 L 27 57 H 51 V 40 C 51 31 46 25 38 25 C 30 25 25 31 25 40 V 99 Z',
  circularArrow: 'M 1 60 A 42 42 0 0 1 85 56 H 99 L 76 85 L 53 56 H 67 A 24 24 0 0 0 19 60 Z',
  stripedArrow: 'M 1 25 H 7 V 75 H 1 Z M 12 25 H 22 V 75 H 12 Z M 27 25 H 60 V 1 L 99 50 L 60 99 V 75 H 27 Z',
  notchedArrow: 'M 1 25 H 60 V 1 L 99 50 L 60 99 V 75 H 1 L 18 50 Z',
  commentCallout: 'M 1 1 H 99 V 74 H 42 L 16 99 L 22 74 H 1 Z',
  circleCallout: 'M 17 78 C -6 60 -3 25 24 10 C 54 -8 99 10 99 43 C 99 74 66 92 35 85 L 8 99 Z',
  'cloud cloudCallout': CLOUD,
  chatCallout:
    'M 17 1 H 83 A 16 16 0 0 1 99 17 V 58 A 16 16 0 0 1 83 74 H 42 L 18 99 L 20 74 H 17 A 16 16 0 0 1 1 58 V 17 A 16 16 0 0 1 17 1 Z',
  tagCallout: 'M 30 1 H 99 V 74 H 34 L 10 99 L 1 37 Z M 30 28 A 8 8 0 1 0 30 44 A 8 8 0 1 0 30 28 Z',
  ribbon:
    'M 1 16 H 36 V 1 H 64 V 16 H 99 L 85 50 L 99 84 H 78 V 99 H 22 V 84 H 1 L 15 50 Z M 22 84 V 30 M 22 30 H 78 M 78 30 V 84',
  foldedRibbon:
    'M 1 25 H 22 V 9 H 78 V 25 H 99 L 86 58 L 99 91 H 64 V 75 H 36 V 91 H 1 L 14 58 Z M 22 25 V 75 M 22 75 H 36 M 78 25 V 75 M 78 75 H 64',
  badgeRibbon:
    'M 50 1 A 34 34 0 0 1 72 61 L 83 99 L 50 83 L 17 99 L 28 61 A 34 34 0 0 1 50 1 Z M 50 17 A 18 18 0 1 1 50 53 A 18 18 0 1 1 50 17',
  smiley: `${CIRCLE} ${EYES} M 26 62 C 36 82 64 82 74 62 C 64 82 36 82 26 62`,
  neutralFace: `${CIRCLE} ${EYES} M 30 70 H 70`,
  frowningFace: `${CIRCLE} ${EYES} M 26 78 C 36 60 64 60 74 78 C 64 60 36 60 26 78`,
  person: 'M 50 1 A 22 22 0 1 1 50 45 A 22 22 0 1 1 50 1 Z M 8 99 V 86 C 8 66 24 53 50 53 C 76 53 92 66 92 86 V 99 Z',
  team: 'M 50 14 A 16 16 0 1 1 50 46 A 16 16 0 1 1 50 14 Z M 22 90 V 78 C 22 62 32 52 50 52 C 68 52 78 62 78 78 V 90 Z M 17 22 A 10 10 0 1 1 17 42 A 10 10 0 1 1 17 22 Z M 1 78 V 66 C 1 54 8 47 24 48 C 17 55 14 64 14 78 Z M 83 22 A 10 10 0 1 1 83 42 A 10 10 0 1 1 83 22 Z M 99 78 V 66 C 99 54 92 47 76 48 C 83 55 86 64 86 78 Z',
  idea: 'M 34 76 V 70 C 22 61 14 50 14 36 C 14 16 30 1 50 1 C 70 1 86 16 86 36 C 86 50 78 61 66 70 V 76 Z M 34 82 H 66 V 90 H 34 Z M 42 95 H 58 V 99 H 42 Z M 40 76 L 36 44 L 50 52 L 64 44 L 60 76',
  sun: `M 50 27 A 23 23 0 1 1 50 73 A 23 23 0 1 1 50 27 Z ${RAYS}`,
  moon: 'M 76 1 C 34 2 14 28 14 50 C 14 72 34 98 76 99 C 56 86 46 70 46 50 C 46 30 56 14 76 1 Z',
  tree: 'M 50 1 L 76 31 H 64 L 86 56 H 70 L 95 82 H 57 V 99 H 43 V 82 H 5 L 30 56 H 14 L 36 31 H 24 Z',
  building:
    'M 16 1 H 84 V 99 H 60 V 78 H 40 V 99 H 16 Z M 28 14 V 26 H 40 V 14 Z M 60 14 V 26 H 72 V 14 Z M 28 36 V 48 H 40 V 36 Z M 60 36 V 48 H 72 V 36 Z M 28 58 V 70 H 40 V 58 Z M 60 58 V 70 H 72 V 58 Z',
  home: 'M 50 1 L 99 48 H 85 V 99 H 60 V 66 H 40 V 99 H 15 V 48 H 1 Z',
  car: 'M 1 74 V 50 L 14 46 L 26 22 H 70 L 84 46 L 99 52 V 74 H 90 A 11 11 0 0 1 68 74 H 34 A 11 11 0 0 1 12 74 Z M 32 30 L 24 46 H 46 V 30 Z M 53 30 V 46 H 74 L 66 30 Z M 23 65 A 9 9 0 1 1 23 83 A 9 9 0 1 1 23 65 Z M 79 65 A 9 9 0 1 1 79 83 A 9 9 0 1 1 79 65 Z',
  trophy:
    'M 26 1 H 74 V 9 H 97 C 97 32 89 44 71 47 C 67 56 62 61 56 63 V 78 H 70 V 88 H 78 V 99 H 22 V 88 H 30 V 78 H 44 V 63 C 38 61 33 56 29 47 C 11 44 3 32 3 9 H 26 Z M 13 18 C 14 28 18 34 26 36 V 18 Z M 87 18 H 74 V 36 C 82 34 86 28 87 18 Z',
  clock: `${CIRCLE} M 50 18 V 50 M 50 50 L 71 64`,
  calendar:
    'M 1 12 H 99 V 99 H 1 Z M 1 36 H 99 M 26 1 V 22 M 74 1 V 22 M 18 50 H 34 M 42 50 H 58 M 66 50 H 82 M 18 66 H 34 M 42 66 H 58 M 66 66 H 82 M 18 82 H 34 M 42 82 H 58',
  lock: 'M 12 44 H 22 V 30 C 22 12 34 1 50 1 C 66 1 78 12 78 30 V 44 H 88 V 99 H 12 Z M 35 44 H 65 V 30 C 65 20 59 14 50 14 C 41 14 35 20 35 30 Z M 50 62 V 80',
  unlock:
    'M 12 44 H 65 V 30 C 65 20 59 14 50 14 C 41 14 35 20 35 30 V 33 H 22 V 30 C 22 12 34 1 50 1 C 66 1 78 12 78 30 V 44 H 88 V 99 H 12 Z M 50 62 V 80',
  phone:
    'M 30 1 H 70 A 8 8 0 0 1 78 9 V 91 A 8 8 0 0 1 70 99 H 30 A 8 8 0 0 1 22 91 V 9 A 8 8 0 0 1 30 1 Z M 30 14 V 82 H 70 V 14 Z M 45 90 H 55',
  tablet:
    'M 17 1 H 83 A 8 8 0 0 1 91 9 V 91 A 8 8 0 0 1 83 99 H 17 A 8 8 0 0 1 9 91 V 9 A 8 8 0 0 1 17 1 Z M 17 11 V 85 H 83 V 11 Z M 46 92 H 54',
  laptop:
    'M 14 12 H 86 V 74 H 99 V 80 C 99 85 96 88 91 88 H 9 C 4 88 1 85 1 80 V 74 H 14 Z M 22 20 V 66 H 78 V 20 Z M 14 74 H 86',
  cloudWeather:
    'M 27 70 C 10 70 1 60 1 48 C 1 36 11 27 23 28 C 28 12 40 4 54 6 C 68 8 77 18 78 31 C 91 31 99 39 99 50 C 99 62 90 70 78 70 Z M 28 79 L 22 95 M 52 79 L 46 95 M 76 79 L 70 95',
  lightning: 'M 58 1 L 14 56 H 46 L 36 99 L 86 38 H 53 L 74 1 Z',
  plusSign: 'M 39 10 H 61 V 39 H 90 V 61 H 61 V 90 H 39 V 61 H 10 V 39 H 39 Z',
  minusSign: 'M 10 39 H 90 V 61 H 10 Z',
  multiplySign: 'M 26 10 L 50 34 L 74 10 L 90 26 L 66 50 L 90 74 L 74 90 L 50 66 L 26 90 L 10 74 L 34 50 L 10 26 Z',
  divideSign:
    'M 10 40 H 90 V 60 H 10 Z M 50 9 A 11 11 0 1 1 50 31 A 11 11 0 1 1 50 9 Z M 50 69 A 11 11 0 1 1 50 91 A 11 11 0 1 1 50 69 Z',
  equalsSign: 'M 10 24 H 90 V 44 H 10 Z M 10 56 H 90 V 76 H 10 Z',
  notEqualsSign:
    'M 10 24 H 55 L 62 5 L 78 11 L 73 24 H 90 V 44 H 66 L 61 56 H 90 V 76 H 54 L 46 97 L 30 91 L 36 76 H 10 V 56 H 43 L 48 44 H 10 Z',
  matrix2x2: `${RECTANGLE} M 50 1 V 99 M 1 50 H 99`,
  matrix3x3: `${RECTANGLE} M 34 1 V 99 M 66 1 V 99 M 1 34 H 99 M 1 66 H 99`,
  flowChartDocument: 'M 1 1 H 99 V 82 C 82 72 68 94 50 82 C 32 70 18 94 1 82 Z',
  flowChartSubprocess: `${RECTANGLE} M 13 1 V 99 M 87 1 V 99`,
  flowChartCustom1: 'M 1 12 C 17 23 33 23 50 12 C 67 1 83 1 99 12 V 88 C 83 77 67 77 50 88 C 33 99 17 99 1 88 Z',
  flowChartCustom2: 'M 1 1 H 99 L 50 99 Z',
  flowChartCustom3: 'M 1 1 H 99 L 50 50 L 99 99 H 1 L 50 50 Z',
  flowChartCustom4: 'M 21 1 H 99 V 99 H 1 V 21 Z',
  flowChartExternalData: 'M 17 1 H 99 C 78 18 78 82 99 99 H 17 C -4 82 -4 18 17 1 Z',
  flowChartOffpageConnector: 'M 1 1 H 99 V 75 L 50 99 L 1 75 Z',
  flowChartManualInput: 'M 1 25 L 99 1 V 99 H 1 Z',
  flowChartManualOperation: 'M 1 1 H 99 L 79 99 H 21 Z',
  flowChartDisplay: 'M 1 50 L 19 1 H 79 C 105 18 105 82 79 99 H 19 Z',
  flowChartDelay: 'M 1 1 H 50 A 49 49 0 0 1 50 99 H 1 Z',
  cylinder: 'M 1 14 C 1 1 99 1 99 14 V 86 C 99 99 1 99 1 86 Z M 1 14 C 1 27 99 27 99 14',
  crossFunctionalSwimlane: 'M 1 1 H 99 V 99 H 1 Z M 22 1 V 99',
  crossFunctionalSeparator: 'M 50 1 V 99',
  crossFunctionalSwimlaneVertical: 'M 1 1 H 99 V 99 H 1 Z M 1 22 H 99',
  crossFunctionalSeparatorVertical: 'M 1 50 H 99',
}

/**
 * One entry for each name: 'ellipse flowChartConnector' becomes two that share a path. A Map looks
 * at its own keys, whereas a plain object would also answer to what it inherits, so a shape called
 * 'constructor' would get a function instead of a path. If a name stood in two keys, the later
 * outline would win.
 */
const PATHS = new Map(Object.entries(OUTLINES).flatMap(([names, path]) => names.split(' ').map((name) => [name, path])))

/**
 * These have no fixed path, as their corners depend on the size of the shape. A name added here
 * needs no entry in `OUTLINES`; one that stood in both would be listed twice in
 * `presetShapeNames`, and its fixed path would go unused.
 */
const ROUND_RECTANGLES = ['roundRect', 'roundedRectangle', 'flowChartAlternateProcess']

/** Every name that has an outline of its own; all others draw the rectangle. */
export const presetShapeNames: readonly string[] = [...ROUND_RECTANGLES, ...PATHS.keys()]

/**
 * SVG path data of a named shape in the 0 to 100 box. Size and corner radius, in pixels, matter for rounded rectangles
 * only.
 */
export function presetShapePath(shapeType: string, width = 100, height = 100, cornerRadius?: number): string {
  // Has to come before the lookup: these names aren't in `PATHS` and would end up as the plain
  // rectangle. With the default size and no radius the corners take 100 / 6, about 16.667.
  if (ROUND_RECTANGLES.includes(shapeType)) return roundRectPath(width, height, cornerRadius)
  // An unknown name gives the same string as a plain rectangle, so a caller who must tell the two
  // apart needs `presetShapeNames`. Case counts: 'Ellipse' isn't 'ellipse'.
  return PATHS.get(shapeType) ?? RECTANGLE
}

/**
 * Three decimals keep the path short and free of floating-point tails; the error is at most 0.0005
 * of a unit.
 */
const round = (value: number) => Math.round(value * 1000) / 1000

/**
 * A rectangle in the 0 to 100 box whose corners are round by `cornerRadius` pixels once it is stretched to `width` by
 * `height`. Without a radius they take a sixth of the shorter side.
 */
export function roundRectPath(width: number, height: number, cornerRadius?: number): string {
  // The sign of a size is dropped, so a negative width gives the same corners as a positive one,
  // not a negative radius.
  const shorter = Math.min(Math.abs(width), Math.abs(height))
  // From the inside out: a missing radius becomes a sixth of the shorter side, while an explicit 0
  // stays 0 and keeps the corners sharp; a negative one counts as 0; and half the shorter side is
  // the most, since two corners on one side would otherwise overlap. For 200 by 100 pixels a
  // radius of 500 ends as 50.
  const radius = Math.min(Math.max(0, cornerRadius ?? shorter / 6), shorter / 2)
  // Pixels turn into hundredths of the width, which the later stretching turns back: 20 pixels on
  // a width of 200 are 10 here. The cap of 48 allows for the margin of 1 on both sides: the top
  // edge still runs from 49 to 51, where a value of 50 would send it backwards from 51 to 49. The
  // check for zero avoids 0 / 0, which is NaN.
  const a = width === 0 ? 0 : Math.min(48, (radius / Math.abs(width)) * 100)
  // Measured against the height, so the two radii differ unless the shape is square: 20 pixels on
  // a height of 100 are 20 here, and the stretched ellipse comes out as a circle. A width of 0
  // makes this 0 as well, because the radius can't exceed half the shorter side.
  const b = height === 0 ? 0 : Math.min(48, (radius / Math.abs(height)) * 100)
  const arc = `A ${round(a)} ${round(b)} 0 0 1`
  // Starts just after the top left corner and goes round clockwise, which is why one arc text fits
  // the four corners. For 200 by 100 pixels and a radius of 20 it begins 'M 11 1 H 89', turns to
  // 99 21 and goes on with 'V 79'. With a radius of 0 the arcs end where they start, SVG skips
  // them, and the plain rectangle remains.
  return (
    `M ${round(1 + a)} 1 H ${round(99 - a)} ${arc} 99 ${round(1 + b)} V ${round(99 - b)} ${arc} ${round(99 - a)} 99 ` +
    `H ${round(1 + a)} ${arc} 1 ${round(99 - b)} V ${round(1 + b)} ${arc} ${round(1 + a)} 1 Z`
  )
}

/** Shapes that galleries call otherwise than files. */
const FILE_NAMES: Readonly<Record<string, string>> = {
  roundedRectangle: 'roundRect',
  rightTriangle: 'rtTriangle',
  flowChartData: 'flowChartInputOutput',
  flowChartSubprocess: 'flowChartPredefinedProcess',
  starburst: 'irregularSeal1',
  gear: 'gear6',
  lShape: 'corner',
  diagonalStripe: 'diagStripe',
  noSymbol: 'noSmoking',
  leftParenthesis: 'leftBracket',
  rightParenthesis: 'rightBracket',
  uTurnArrow: 'uturnArrow',
  stripedArrow: 'stripedRightArrow',
  notchedArrow: 'notchedRightArrow',
  commentCallout: 'wedgeRectCallout',
  circleCallout: 'wedgeEllipseCallout',
  smiley: 'smileyFace',
  lightning: 'lightningBolt',
  plusSign: 'mathPlus',
  minusSign: 'mathMinus',
  multiplySign: 'mathMultiply',
  divideSign: 'mathDivide',
  equalsSign: 'mathEqual',
  notEqualsSign: 'mathNotEqual',
  cylinder: 'can',
}

/** The name by which office files, and `presetGeometry`, know a shape of a gallery. */
export const presetName = (shapeType: string): string => FILE_NAMES[shapeType] ?? shapeType

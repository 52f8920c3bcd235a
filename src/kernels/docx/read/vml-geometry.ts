/*
 * Turns a shape of the older vector markup into terms of the newer one: a preset's name where one
 * fits, or an outline of move, line, cubic and close commands. Presets come from the element's own
 * name or from a shape number looked up in a table. Outlines come from a path string, read left to
 * right with a pen position that relative commands build on. Both functions return undefined
 * rather than a partial result, so that the caller can fall back.
 */
import type { CustomGeometry, PathCommand } from '@/word/model'
import type { XmlElement } from '../xml/element'

/** Numbers by which the older vector format knows its shapes, as names of the newer one. */
const SHAPES =
  '1 rect,2 roundRect,3 ellipse,4 diamond,5 triangle,6 rtTriangle,7 parallelogram,8 trapezoid,9 hexagon,10 octagon,' +
  '11 plus,12 star5,13 rightArrow,15 homePlate,16 cube,19 arc,20 line,21 plaque,22 can,23 donut,32 straightConnector1,' +
  '33 bentConnector2,34 bentConnector3,35 bentConnector4,36 bentConnector5,37 curvedConnector2,38 curvedConnector3,' +
  '39 curvedConnector4,40 curvedConnector5,41 callout1,42 callout2,43 callout3,44 accentCallout1,45 accentCallout2,' +
  '46 accentCallout3,47 borderCallout1,48 borderCallout2,49 borderCallout3,53 ribbon,54 ribbon2,55 chevron,56 pentagon,' +
  '57 noSmoking,58 star8,59 star16,60 star32,61 wedgeRectCallout,62 wedgeRoundRectCallout,63 wedgeEllipseCallout,' +
  '64 wave,65 foldedCorner,66 leftArrow,67 downArrow,68 upArrow,69 leftRightArrow,70 upDownArrow,71 irregularSeal1,' +
  '72 irregularSeal2,73 lightningBolt,74 heart,76 quadArrow,77 leftArrowCallout,78 rightArrowCallout,79 upArrowCallout,' +
  '80 downArrowCallout,81 leftRightArrowCallout,82 upDownArrowCallout,83 quadArrowCallout,84 bevel,85 leftBracket,' +
  '86 rightBracket,87 leftBrace,88 rightBrace,89 leftUpArrow,90 bentUpArrow,91 bentArrow,92 star24,93 stripedRightArrow,' +
  '94 notchedRightArrow,95 blockArc,96 smileyFace,97 verticalScroll,98 horizontalScroll,99 circularArrow,101 uturnArrow,' +
  '102 curvedRightArrow,103 curvedLeftArrow,104 curvedUpArrow,105 curvedDownArrow,106 cloudCallout,107 ellipseRibbon,' +
  '108 ellipseRibbon2,109 flowChartProcess,110 flowChartDecision,111 flowChartInputOutput,112 flowChartPredefinedProcess,' +
  '113 flowChartInternalStorage,114 flowChartDocument,115 flowChartMultidocument,116 flowChartTerminator,' +
  '117 flowChartPreparation,118 flowChartManualInput,119 flowChartManualOperation,120 flowChartConnector,' +
  '121 flowChartPunchedCard,122 flowChartPunchedTape,123 flowChartSummingJunction,124 flowChartOr,125 flowChartCollate,' +
  '126 flowChartSort,127 flowChartExtract,128 flowChartMerge,130 flowChartOnlineStorage,131 flowChartMagneticTape,' +
  '132 flowChartMagneticDisk,133 flowChartMagneticDrum,134 flowChartDisplay,135 flowChartDelay,' +
  '176 flowChartAlternateProcess,177 flowChartOffpageConnector,182 leftRightUpArrow,183 sun,184 moon,185 bracketPair,' +
  '186 bracePair,187 star4,188 doubleWave,202 rect'

/**
 * Keys are plain decimal strings. An entry must hold exactly one space, and none may follow a
 * comma.
 */
const NAMES: ReadonlyMap<string, string> = new Map(
  SHAPES.split(',').map((entry) => entry.split(' ') as [string, string]),
)

const ELEMENTS: Readonly<Record<string, string>> = {
  'v:rect': 'rect',
  'v:roundrect': 'roundRect',
  'v:oval': 'ellipse',
  'v:line': 'line',
  'v:arc': 'arc',
}

/** The preset that a shape is an instance of; nothing for outlines of its own. */
export function vmlPreset({ name, attributes }: XmlElement): string | undefined {
  // The number in `o:spt` goes before the one that ends the type reference, where "#_x0000_t32"
  // gives 32 and so straightConnector1. `Number` drops leading zeros to match the keys, and a
  // number that the table lacks, such as 75, gives undefined.
  const number = attributes['o:spt'] ?? /_t(\d+)$/.exec(attributes.type ?? '')?.[1]
  return ELEMENTS[name] ?? (number === undefined ? undefined : NAMES.get(String(Number(number))))
}

interface Command {
  readonly name: PathCommand[0]
  /** How many numbers one takes. Longer lists repeat it. */
  readonly size: number
  readonly isRelative?: boolean
}

const COMMANDS: Readonly<Record<string, Command>> = {
  m: { name: 'move', size: 2 },
  l: { name: 'line', size: 2 },
  c: { name: 'cubic', size: 6 },
  t: { name: 'move', size: 2, isRelative: true },
  r: { name: 'line', size: 2, isRelative: true },
  v: { name: 'cubic', size: 6, isRelative: true },
  x: { name: 'close', size: 0 },
}

/** An outline of lines and curves; nothing when its points are worked out by formulas or it has arcs. */
export function readVmlPath(path: string | undefined, size: readonly number[]): CustomGeometry | undefined {
  if (!path || path.includes('@')) return undefined
  const commands: PathCommand[] = []
  let x = 0
  let y = 0
  // Letters in one run share the numbers after them: in "l5,5xm0,0" the run "xm" closes the
  // outline and then moves to 0,0.
  for (const [, letters, list = ''] of path.matchAll(/([a-z]+)([^a-z]*)/gi)) {
    // "nf" and "ns" say what isn't painted, "e" ends a part of the outline.
    for (const letter of letters!.toLowerCase().replace(/n[fs]|e/g, '')) {
      const command = COMMANDS[letter]
      if (!command) return undefined
      // Must come before the padding below: a remainder by 0 is NaN, which never equals 0, so that
      // loop wouldn't end.
      if (command.size === 0) {
        commands.push(['close'])
        continue
      }
      // A minus sign may stand as the separator, so "10-20" becomes 10 and -20. Missing numbers
      // count as 0, as in "l100", which is padded to 100,0.
      const numbers = list.replace(/(\d)-/g, '$1,-').trim().split(/[\s,]/).map(Number)
      while (numbers.length % command.size !== 0) numbers.push(0)
      if (numbers.some(Number.isNaN)) return undefined
      for (let at = 0; at < numbers.length; at += command.size) {
        // All pairs of a relative command count from where the pen stood before it, so x and y may
        // change only after the whole group is mapped. From 100,100, "v0,50,50,100,100,100" gives
        // 100,150, 150,200 and 200,200, where the pen then rests.
        const points = numbers
          .slice(at, at + command.size)
          .map((value, index) => (command.isRelative ? value + (index % 2 === 0 ? x : y) : value))
        ;[x, y] = points.slice(-2) as [number, number]
        commands.push([command.name, ...points])
      }
    }
  }
  // Only missing sizes become 1000; zero, negative or NaN sizes fail the comparison and discard
  // the outline.
  const [width = 1000, height = 1000] = size
  return commands.length > 0 && width > 0 && height > 0 ? { width, height, paths: [{ commands }] } : undefined
}

/*
 * Pins the exact text that runningText makes of placed lines, and the HTML that copyRunningText
 * hands over with it. Whole lines get their boxes straight from copied, while lineOf builds a line
 * from separate pieces through lineWith, so that the room between them can part columns. Expected
 * strings show paragraphs as line feeds and cells as tabs. Positions are chosen against the line
 * height of 10, so a changed number can move a case across a limit.
 */
import { expect, test } from 'vitest'
import { type CopiedLine, lineWith } from './copied-line'
import { copyRunningText, runningText } from './running-text'

/** Lines of letters that are 5 wide and 10 high, 12 apart or farther. */
const copied = (...lines: readonly (readonly [text: string, left?: number, lower?: number])[]) =>
  runningText(
    lines.map(([text, left = 0, lower = 0], index) => ({
      text,
      box: { left, right: left + 5 * text.length, top: 12 * index + lower, height: 10 },
    })),
  )

// In the first case the lines end at 220 and 230, and "pile" would take 20 more: 240 is beyond
// 225, the longest end less half a height, so the text runs on. In the second, "column." ends at
// 195 and "A" needs only 5, far short of 230, so a paragraph ends there.
test.each([
  [
    'words that were cut are whole',
    [['Dynamic languages are more difficult to com-'], ['pile than others. Since no type information is']],
    'Dynamic languages are more difficult to compile than others. Since no type information is',
  ],
  [
    'a paragraph ends where the next word would have found room, and before an indent',
    [
      ['The first paragraph fills one whole line and'],
      ['ends here, in the middle of the column.'],
      ['A second one comes, which has a whole line, too'],
      ['The third one', 10],
    ],
    'The first paragraph fills one whole line and ends here, in the middle of the column.\nA second one comes, which has a whole line, too\nThe third one',
  ],
  [
    'a paragraph begins below more room',
    [
      ['Terms: the words that are used for all of the'],
      ['balloons and their baskets, and for the burners.'],
      ['Keywords of the text are such as', 0, 5],
    ],
    'Terms: the words that are used for all of the balloons and their baskets, and for the burners.\nKeywords of the text are such as',
  ],
  [
    'half as many Han characters make a line',
    [['该同志由于家庭籍贯等原因至今未到单位'], ['上班期间院方曾多次与其联系均被拒绝']],
    '该同志由于家庭籍贯等原因至今未到单位上班期间院方曾多次与其联系均被拒绝',
  ],
  [
    'no blank stands beside a Han comma',
    [['该同志由于家庭籍贯等原因至今未到单位，'], ['上班期间院方曾多次与其联系均被拒绝']],
    '该同志由于家庭籍贯等原因至今未到单位，上班期间院方曾多次与其联系均被拒绝',
  ],
  [
    'names below one another',
    [['Kiel Street'], ['Harbour Way'], ['Old Ropery']],
    'Kiel Street\nHarbour Way\nOld Ropery',
  ],
  [
    'lines of a contents list',
    [['1 Where the river comes from . . . . . . . 12'], ['2 Who has a mill on it, and . . . . . . . . 14']],
    '1 Where the river comes from . . . . . . . 12\n2 Who has a mill on it, and . . . . . . . . 14',
  ],
  [
    'items of a list keep apart, their lines don’t',
    [['• Bring back what you have borrowed before'], ['the summer', 10], ['• Renew your card']],
    '• Bring back what you have borrowed before the summer\n• Renew your card',
  ],
] as const)('%s', (_, lines, text) => {
  expect(copied(...lines)).toBe(text)
})

/**
 * Pieces go in one after another, each call taking the line made so far. At least one is needed,
 * or the result is undefined in spite of the assertion.
 */
const lineOf = (top: number, ...pieces: readonly (readonly [left: number, text: string])[]) =>
  pieces.reduce<CopiedLine | undefined>((line, [left, text]) => {
    // The box leaves out blanks at the ends while the text keeps them: "Hive " ends at 20, not 25.
    // A piece that is only a blank has no width.
    return lineWith(line, { text, box: { left, right: left + 5 * text.trim().length, top, height: 10 } })
  }, undefined)!

test('rows of a table keep apart, items whose mark stands far off don’t', () => {
  const rows = [
    lineOf(0, [0, 'Hive '], [60, 'yellow with a blue lid '], [200, 'sold in Osted']),
    lineOf(12, [0, 'Swarm '], [60, 'white and new in spring '], [200, 'left on May 12']),
  ]
  expect(runningText(rows)).toBe(
    'Hive\tyellow with a blue lid\tsold in Osted\nSwarm\twhite and new in spring\tleft on May 12',
  )
  // The middle cell is empty but must still get its tab, or "asked for" would slip into the second
  // column.
  const withGap = [...rows, lineOf(24, [0, 'Queen '], [200, 'asked for'])]
  expect(runningText(withGap)).toMatch(/\nQueen\t\tasked for$/)
  // Figures share their right edges, not their left ones: "1,640.00" and "64.00" both end at 170.
  // The next column begins as little as 6 farther on.
  const figures = [
    lineOf(0, [0, 'Dock Road '], [130, '1,640.00'], [176, '19.5 %']),
    lineOf(12, [0, 'Old Street '], [145, '64.00'], [181, '4.0 %']),
  ]
  expect(runningText(figures)).toBe('Dock Road\t1,640.00\t19.5 %\nOld Street\t64.00\t4.0 %')
  const item = [lineOf(0, [0, '1. '], [40, 'Bring back what you have borrowed before']), lineOf(12, [40, 'the summer'])]
  expect(runningText(item)).toBe('1. Bring back what you have borrowed before the summer')
  // The number ends at 15, so the words begin at 19 or 55, and the second line begins right below
  // them. That is more than 0.7 of the height to the right of the number, an indent that would
  // begin a new paragraph if the line above had no such mark.
  const clause = (gap: number) => [
    lineOf(0, [0, '2.1 '], [15 + gap, 'Somebody answers for what was borrowed']),
    lineOf(12, [15 + gap, 'before the summer.']),
  ]
  for (const gap of [4, 40]) {
    expect(runningText(clause(gap))).toBe('2.1 Somebody answers for what was borrowed before the summer.')
  }
})

// Lines don't come strictly from top to bottom: the figures at 24 follow the name's second line at
// 30. Where cells have several lines, these are 12 apart and rows 18.
test.each([
  [
    'figures stand in the middle of names with two lines',
    [
      lineOf(0, [0, 'Lower Quay'], [130, '41'], [180, '33']),
      lineOf(18, [0, 'Saturday Market and']),
      lineOf(30, [0, 'its side streets']),
      lineOf(24, [130, '68'], [180, '64']),
      lineOf(48, [0, 'Others'], [130, '46'], [180, '43']),
      lineOf(66, [0, 'Whoever is refused can show the scale again within a month.']),
    ],
    'Lower Quay\t41\t33\nSaturday Market and its side streets\t68\t64\nOthers\t46\t43\nWhoever is refused can show the scale again within a month.',
  ],
  [
    'cells begin at the top of their row',
    [
      lineOf(0, [0, 'Plate'], [80, 'It was frozen to the'], [200, 'no']),
      lineOf(12, [80, 'ice below, and weigh-']),
      lineOf(24, [80, 'ed too much.']),
      lineOf(42, [0, 'Seal'], [80, 'It is broken.'], [200, 'yes']),
    ],
    'Plate\tIt was frozen to the ice below, and weighed too much.\tno\nSeal\tIt is broken.\tyes',
  ],
  [
    'figures stand beside the last line of a name',
    [
      lineOf(0, [0, 'Where'], [130, 'Crates']),
      lineOf(18, [0, 'Saturday Market and']),
      lineOf(30, [0, 'its side streets'], [130, '68']),
      lineOf(48, [0, 'Lower Quay'], [130, '41']),
    ],
    'Where\tCrates\nSaturday Market and its side streets\t68\nLower Quay\t41',
  ],
  [
    'headings stand on the left of their columns, figures on the right',
    [
      lineOf(0, [0, 'Measure'], [100, 'Cost'], [200, 'Saved']),
      lineOf(18, [0, 'Heat pump'], [150, '61,900'], [260, '9,480']),
      lineOf(36, [0, 'Roof'], [150, '23,000'], [260, '4,120']),
    ],
    'Measure\tCost\tSaved\nHeat pump\t61,900\t9,480\nRoof\t23,000\t4,120',
  ],
  [
    'a label beside several rows leaves them apart',
    [lineOf(6, [0, 'Fees']), lineOf(0, [60, 'Scales'], [150, '40']), lineOf(12, [60, 'Weights'], [150, '3'])],
    'Fees\tScales\t40\n\tWeights\t3',
  ],
])('a table: %s', (_, lines, text) => {
  expect(runningText(lines)).toBe(text)
})

test('blanks between pieces of a cell stay', () => {
  // "3" begins 3 after "EASY:" ends, which is no new column; the 57 before "SEVERE:" are.
  const row = (top: number) => lineOf(top, [0, 'EASY:'], [25, ' '], [28, '3'], [90, 'SEVERE:'], [125, ' '], [128, '2'])
  expect(runningText([row(0), row(12)])).toBe('EASY: 3\tSEVERE: 2\nEASY: 3\tSEVERE: 2')
})

test('several paragraphs stay apart where lines would run on, and rows are a table', () => {
  const copy = new Map<string, string>()
  copyRunningText({ setData: (type: string, text: string) => void copy.set(type, text) } as DataTransfer, 'a < b\nc')
  expect(copy.get('text/html')).toBe('<p>a &lt; b</p><p>c</p>')
  // The same map is used again, so this call replaces the HTML of the first. The tab after "3" has
  // to give an empty second cell, and both rows go into one table.
  copyRunningText(
    { setData: (type: string, text: string) => void copy.set(type, text) } as DataTransfer,
    'a\n1\t2\n3\t',
  )
  expect(copy.get('text/html')).toBe('<p>a</p><table><tr><td>1</td><td>2</td></tr><tr><td>3</td><td></td></tr></table>')
})

/*
 * Pins down the parts of rendering that can be worked out without a page: text metrics, numbering,
 * links, the order of a show, fonts, colours and geometry. Mostly a table of cases feeds one
 * function and compares its plain result, so a new case is usually just another row.
 */
import { describe, expect, test } from 'vitest'
import { cutPath } from '@/graphics/shapes'
import type { PptxDocument, PptxParagraph } from '../model'
import { baselineShift } from './text/baseline'
import { parseCssColor } from './paint/colors'
import { resolveFieldText } from './text/fields'
import { cssFontWeightOf, fontStack, kanaSpacing, wholeFamilyOf, withSharedCut } from './text/fonts'
import { gradientFillCss } from './paint/gradients'
import { resolveLinkTarget, slideShowSlides } from './links'
import { autoNumberLabels, formatAutoNumber } from './text/numbering'
import { outlineOf } from './paint/outline'
import { bevelShadowList } from './paint/relief'
import { dotsPerInch } from './paint/picture-density'
import { croppedBox } from './paint/picture-fill'
import { percentTrackSizes } from './elements/table'
import { resolveTabStop } from './text/tabs'

// A precision of 0 digits lets the result be off by less than half a pixel.
test.each([
  // Pixels from the top of the line to the baseline on the expected papers, less those of the browser.
  ['"Exo 2", Calibri', 58.667, 70.4, 54.9 - 55],
  ['Arial', 12, 12.96, 10.3 - 10],
  ['"Times New Roman"', 32, 57.6, 43.2 - 39],
])('text in %s stands in its lines as on paper', (fontStack, fontSize, lineHeight, shift) =>
  expect(baselineShift({ fontStack, fontSize, lineHeight })).toBeCloseTo(shift, 0),
)

// In the second row the last two pieces are only 2 long together, so both go and the first loses
// the other 3. The curve is halved. Arcs and lines of several parts give nothing, and the caller
// has to make room in another way. Decimals are rounded, since cuts through curves needn't be
// exact.
test.each([
  ['M 0 0 L 10 0 L 20 0', 2, 4, 'M 2 0 L 10 0 L 16 0'],
  ['M 0 0 L 10 0 L 11 0 L 12 0', 0, 5, 'M 0 0 L 7 0'],
  ['M 0 0 C 10 0 20 0 30 0', 0, 15, 'M 0 0 C 5 0 10 0 15 0'],
  ['M 0 0 A 5 5 0 0 1 10 0', 1, 1, undefined],
  ['M 0 0 L 10 0 M 20 0 L 30 0', 1, 1, undefined],
])('the open line %s makes room for its ends', (d, atStart, atEnd, expected) =>
  expect(cutPath(d, atStart, atEnd)?.replace(/\d+\.\d+/g, (number) => `${Math.round(Number(number))}`)).toBe(expected),
)

// Numbers outside a scheme's range are drawn to its nearest end: 0 counts as 1, and 4000 in Roman
// numerals as 3999. The last two rows expect ordinary digits within the punctuation of the scheme.
test.each([
  [0, 'alphaUcPeriod', 'A.'],
  [27, 'alphaLcParenR', 'aa)'],
  [4000, 'romanUcPeriod', 'MMMCMXCIX.'],
  [7, 'thaiNumParenBoth', '(7)'],
  [12, 'hebrew2Minus', '12-'],
])('%i as %s is %s', (number, scheme, label) => expect(formatAutoNumber(number, scheme)).toBe(label))

const item = (level: number, start?: number, text = 'x'): PptxParagraph => ({
  level,
  bullet: true,
  autoNumber: 'arabicPeriod',
  ...(start !== undefined && { autoNumberStart: start }),
  runs: [{ text }],
})

// An item of a higher level starts the levels below it anew, hence the last "1." of the first row.
// A start that is repeated on each item counts once, and an empty paragraph uses up no number.
test.each<[string, PptxParagraph[], (string | undefined)[]]>([
  [
    'levels count by themselves',
    [item(0), item(0), item(1), item(1), item(0), item(1)],
    ['1.', '2.', '1.', '2.', '3.', '1.'],
  ],
  ['a start on every item counts on', [item(0, 5), item(0, 5), item(0, 5)], ['5.', '6.', '7.']],
  ['empty paragraphs have no number', [item(0), item(0, undefined, ''), item(0)], ['1.', undefined, '2.']],
  ['text between lists begins a new one', [item(0), { runs: [{ text: 'x' }] }, item(0)], ['1.', undefined, '1.']],
])('numbers: %s', (_, paragraphs, labels) => expect(autoNumberLabels(paragraphs)).toEqual(labels))

describe('links', () => {
  const slideTargets = ['a', 'b', 'c'].map((name, index) => ({ index, id: name, path: `ppt/slides/${name}.xml` }))
  // Jumps stop at the first and last slide instead of wrapping round. Browsers drop a tab inside
  // an address, so the spelling with a tab means the same as the one without. Addresses that begin
  // with two slashes or backslashes name a host and give no link either.
  test.each([
    [undefined, 'ppaction://hlinkshowjump?jump=nextslide', 1, '#c'],
    [undefined, 'ppaction://hlinkshowjump?jump=nextslide', 2, '#c'],
    [undefined, 'ppaction://hlinkshowjump?jump=PrevSlide', 0, '#a'],
    ['../slides/b.xml', 'ppaction://hlinksldjump', 0, '#b'],
    ['https://example.org/', undefined, 0, 'https://example.org/'],
    // oxlint-disable-next-line no-script-url -- that is what must not become a link
    ['javascript:alert(1)', undefined, 0, undefined],
    ['java\tscript:alert(1)', undefined, 0, undefined],
    ['//example.org/login', undefined, 0, undefined],
    ['\\\\example.org\\login', undefined, 0, undefined],
    ['Annual report.docx', undefined, 0, undefined],
  ])('%s with %s on slide %i leads to %s', (link, action, slideIndex, href) =>
    expect(resolveLinkTarget(link, action, { slideIndex, slideTargets }).href).toBe(href),
  )
})

// Ranges count from 1 and include both ends: 2 to 4 are the indexes 1 to 3, less the hidden 2. A
// range that lies wholly past the last slide falls back to the whole show, while a reversed one is
// empty.
test.each<[string, PptxDocument['slideShow'], number[]]>([
  ['everything but hidden slides', undefined, [0, 1, 3, 4]],
  ['a range', { showSlides: 'range', rangeStart: 2, rangeEnd: 4 }, [1, 3]],
  ['a range that ends before it begins', { showSlides: 'range', rangeStart: 4, rangeEnd: 2 }, []],
  ['a range of slides that are gone', { showSlides: 'range', rangeStart: 7, rangeEnd: 9 }, [0, 1, 3, 4]],
  ['a custom show in its own order', { showSlides: 'customShow', customShowName: 'Short' }, [3, 0]],
])('a show of %s', (_, slideShow, shown) => {
  const slides = Array.from({ length: 5 }, (_, i) => ({ id: `s${i}`, elements: [], hidden: i === 2 }))
  // The slide named twice is expected only once, at its first place.
  const customShows = [{ id: '1', name: 'Short', slideIds: ['s3', 's0', 's3'] }]
  expect(slideShowSlides({ slides, slideShow, customShows }).map(({ sourceIndex }) => sourceIndex)).toEqual(shown)
})

// Text 40 wide that is centred on 200 begins at 180, which is 80 from the pen at 100; aligned
// right it begins at 160. A pen standing exactly on a default stop moves on to the next, from 96
// to 192. Without stops or a default size there is no answer.
test.each([
  [{ tabStops: [{ position: 200, align: 'ctr' }] }, 100, 40, 80],
  [{ tabStops: [{ position: 200, align: 'r' }] }, 100, 40, 60],
  [{ tabStops: [{ position: 50 }], defaultTabSize: 96 }, 96, 0, 96],
  [{}, 10, 0, undefined],
])('a tab with %j at %i before %i pixels of text is %s wide', (tabs, pen, following, advance) =>
  expect(resolveTabStop(tabs, pen, following)?.advance).toBe(advance),
)

test.each([
  ['ＭＳ Ｐゴシック', 'かな', '"palt"', undefined],
  ['ＭＳ ゴシック', 'かな', undefined, undefined],
  ['HGP明朝EB', 'かな', '"palt"', '800'],
  // A heavy font stands in for it.
  ['HGP創英角ｺﾞｼｯｸUB', 'かな', '"palt"', '400'],
  ['HGP創英角ｺﾞｼｯｸUB', 'ABC', undefined, undefined],
])('in %s the text %s is spaced by %s and as heavy as %s', (eastAsianFontFamily, text, spacing, weight) => {
  const style = { fontFamily: 'Arial', eastAsianFontFamily }
  // Both are asked with the same style and text, so the last row shows that Latin letters get
  // neither spacing nor weight from the East Asian font.
  expect([kanaSpacing(style, text), cssFontWeightOf(style, text)]).toEqual([spacing, weight])
})

test.each([
  ['HGP創英角ｺﾞｼｯｸUB', 'Arial'],
  ['HG明朝B', 'Times New Roman'],
  ['Unheard Of', 'Calibri'],
  ['Segoe UI Semibold', 'Segoe UI'],
])('Latin letters of the missing font %s are those of %s', (fontFamily, standIn) =>
  expect(fontStack({ fontFamily }, 'a')).toContain(`"${fontFamily}", "${standIn}"`),
)

test('ideographs of a text that names no East Asian language are those of the deck', () => {
  const stack = (language?: string, ofDeck?: string) => fontStack({ ...(language && { language }) }, '会議', ofDeck)
  expect([stack('en-GB', 'ja'), stack('zh-CN', 'ja')]).toEqual([stack('ja-JP'), stack('zh-CN')])
  // Without this the comparison above would also pass if the language made no difference at all.
  expect(stack('ja-JP')).not.toBe(stack('zh-CN'))
})

test('a shape drawn by hand keeps its outline', () => {
  const commands = [{ type: 'move', x: 0, y: 0 }, { type: 'line', x: 10, y: 5 }, { type: 'close' }] as const
  // The geometry is half as large as the element, so the point 10, 5 lands on 20, 10.
  const { paths } = outlineOf({ width: 20, height: 10, customGeometry: { width: 10, height: 5, commands } })
  expect(paths.map(({ d }) => d)).toEqual(['M 0 0 L 20 10 Z'])
})

// A raised body has two shades, the light one moved down by the bevel's height and a dark one that
// isn't moved. The lower bevel counts only once the body is turned, and its offset is negative. A
// dark edge replaces the bevel's shades with a single one.
test.each([
  ['a raised body', { bevelTop: { width: 6, height: 3 } }, [3, 0]],
  ['the back of a body seen from the front', { bevelBottom: { width: 6 } }, []],
  ['a body seen from aside', { bevelBottom: { width: 6, height: 3 }, rotateX: 30 }, [-3]],
  ['a dark edge', { material: 'dkEdge', bevelTop: { width: 1 } }, [0]],
])('%s has shades from above and below', (_, threeD, offsets) =>
  expect(bevelShadowList(threeD).map(({ offsetY }) => offsetY)).toEqual(offsets),
)

test('a cropped picture is larger than its frame', () => {
  // Half of the width remains, so the picture is 1 / 0.5 = 2 frames wide and starts 0.25 * 2 = 0.5
  // frames to the left.
  expect(croppedBox({ left: 0.25, right: 0.25 })).toEqual({ left: -0.5, top: 0, width: 2, height: 1 })
})

// Sizes of zero or less get no share and don't lessen that of the others. The two huge sizes add
// up to infinity, so dividing by a plain sum would give 0% for both.
test.each([
  [
    [2, 1, 1],
    ['50%', '25%', '25%'],
  ],
  [
    [2, 0, -1],
    ['100%', undefined, undefined],
  ],
  [
    [1e308, 1e308],
    ['50%', '50%'],
  ],
])('columns of %j share the width', (sizes, shares) => expect(percentTrackSizes(sizes)).toEqual(shares))

// Short notation doubles each digit, so a becomes aa, which is 170. Channels and alpha beyond
// their range are cut to it, and what isn't a single colour gives undefined.
test.each([
  ['#abc', { r: 170, g: 187, b: 204, a: 1 }],
  ['#11223380', { r: 17, g: 34, b: 51, a: 128 / 255 }],
  ['rgba(300, 0, 0, 2)', { r: 255, g: 0, b: 0, a: 1 }],
  ['linear-gradient(red, blue)', undefined],
])('the colour %s', (text, color) => expect(parseCssColor(text)).toEqual(color))

test('gradients follow the proportions of their box when they are scaled', () => {
  const stops = [
    { position: 0, color: 'red' },
    { position: 100, color: 'blue' },
  ]
  const box = { width: 200, height: 100 }
  // The angle follows the box's height over its width: the arc tangent of 100 / 200 is 26.565
  // degrees.
  expect(gradientFillCss({ type: 'linear', angle: 45, scaled: true, stops }, box)).toMatch(
    /^linear-gradient\(26\.565deg/,
  )
  expect(gradientFillCss({ type: 'linear', angle: 45, stops }, box)).toMatch(/^linear-gradient\(45deg/)
})

test.each([
  [{ text: '‹#›', fieldType: 'slidenum' }, '7'],
  [{ text: 'then', fieldType: 'datetime3' }, 'March 4, 2026'],
  [{ text: 'then', fieldType: 'footer' }, 'then'],
])('the field %j shows %s', (run, text) => {
  // Months count from 0, so 2 is March. The date is made and shown in UTC, which keeps the result
  // the same in whatever time zone the test runs.
  const context = { slideNumber: 7, fieldDate: new Date(Date.UTC(2026, 2, 4)), fieldDateTimeZone: 'UTC' }
  expect(resolveFieldText(run, context)).toBe(text)
})

test.each([
  [
    'a PNG',
    [
      0x89, 0x50, 0x4e, 0x47, 13, 10, 26, 10, 0, 0, 0, 9, 0x70, 0x48, 0x59, 0x73, 0, 0, 0x2e, 0x23, 0, 0, 0x2e, 0x23, 1,
      0, 0, 0, 0,
    ],
    300,
  ],
  [
    'a JPEG',
    [0xff, 0xd8, 0xff, 0xe0, 0, 16, 0x4a, 0x46, 0x49, 0x46, 0, 1, 1, 1, 0, 150, 0, 150, 0, 0, 0, 0, 0, 0],
    150,
  ],
  ['a file that says nothing', Array.from({ length: 40 }, () => 0), 96],
])('%s has its density', (_, bytes, dots) => {
  // Dots per metre times 0.0254 needn't give a whole number, hence the rounding. The file of zeros
  // is long enough to be looked into, so its 96 comes from the missing signature and not from its
  // length.
  expect(Math.round(dotsPerInch(new DataView(Uint8Array.from(bytes).buffer)))).toBe(dots)
})

test('a cut that nobody has is drawn by its family', () => {
  // A name that ends in "Bold" isn't enough: the cut has to be a known one.
  expect(['Segoe UI Semibold', 'Segoe UI', 'Foo Bold'].map(wholeFamilyOf)).toEqual([
    { family: 'Segoe UI', bold: true },
    undefined,
    undefined,
  ])
})

test('other documents get the family of a bold cut in bold', () => {
  // Only the bold cut is renamed, and the rest of its style, such as the colour, stays. A light
  // cut keeps its own name.
  const styles = [{ fontFamily: 'Segoe UI Semibold', color: '#112233' }, { fontFamily: 'Segoe UI Light' }, {}]
  expect(styles.map(withSharedCut)).toEqual([
    { fontFamily: 'Segoe UI', bold: true, color: '#112233' },
    styles[1],
    styles[2],
  ])
})
